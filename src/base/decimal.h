#pragma once

#include "base/bytes.h"

#include <optional>
#include <string>
#include <string_view>

// Numbers as people read them. Amounts never pass through a floating-point number.
namespace base
{

std::string decimal(U128 number);

// Reads decimal digits alone; nothing when there are none, or when they mean more than 128 bits hold.
std::optional<U128> u128_from_decimal(std::string_view digits);

// Converts a whole number of smallest units to the unit that is 10^decimals times as large, and writes all decimals:
// "1000000" with six decimals becomes "1.000000". With no decimals the digits stay as they are.
std::string fixed_point(std::string digits, unsigned decimals);

// "1.50" becomes "1.5" and "1.00" becomes "1"; a text without a point stays.
std::string trim_zeros(std::string text);

} // namespace base
