/*
 * Holds the program's version text as a constant known at compile time.
 */
#pragma once

#include <string_view>

namespace keldo_cli
{

inline constexpr std::string_view version = "0.1.0";

} // namespace keldo_cli
