#pragma once

#include <cstddef>

// How much browsers accept from the programs that they start.
namespace keldo_cli::browser
{

inline constexpr std::size_t max_message = 1 << 20; // they close the connection at the first byte beyond it

// A result of this size or more leaves too little room for the rest of its message.
inline constexpr std::size_t result_limit = max_message - 1024;

} // namespace keldo_cli::browser
