#pragma once

#include <cstddef>

// What browsers take from the programs that they start.
namespace keldo_cli::browser
{

inline constexpr std::size_t max_message = 1 << 20; // they close the connection at the first byte beyond it

// From here on, a result doesn't fit with what stands around it.
inline constexpr std::size_t result_limit = max_message - 1024;

} // namespace keldo_cli::browser
