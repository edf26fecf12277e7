#pragma once

#include "base/u256.h"

#include <cstdint>
#include <string>

// Numbers and times as people read them.
namespace quorvant_ethereum
{

// A number of smallest units in the unit that is 10^decimals as large, with all its decimals: one million with six of
// them is "1.000000", and 42 with none "42.0".
std::string format_units(const base::U256& amount, unsigned decimals);

// Wei in ether and in gwei, trimmed.
std::string format_ether(const base::U256& wei);
std::string format_gwei(const base::U256& wei);

// A UTC date with its time, to the minute and with its zone; "unix:" and the number where there is no date, and "never"
// for 2^64 - 1.
std::string format_unix_timestamp_seconds_u64(std::uint64_t unix_seconds);

} // namespace quorvant_ethereum
