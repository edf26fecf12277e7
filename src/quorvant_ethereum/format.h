#pragma once

#include "base/u256.h"

#include <cstdint>
#include <string>

// Numbers and times as people read them.
namespace quorvant_ethereum
{

// Converts smallest units to the unit that is 10^decimals times as large, and writes all decimals: one million with six
// decimals is "1.000000", and 42 with none is "42.0".
std::string format_units(const base::U256& amount, unsigned decimals);

// Wei in ether and in gwei, trimmed.
std::string format_ether(const base::U256& wei);
std::string format_gwei(const base::U256& wei);

// A UTC date with its time, to the minute and with its zone; "unix:" and the number where there is no date, and "never"
// for 2^64 - 1.
std::string format_unix_timestamp_seconds_u64(std::uint64_t unix_seconds);

} // namespace quorvant_ethereum
