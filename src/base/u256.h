#pragma once

#include "base/bytes.h"

#include <optional>
#include <string>
#include <string_view>

#include <boost/multiprecision/cpp_int.hpp>

namespace base
{

// An unsigned 256-bit number; arithmetic wraps, as the chains' own does.
using U256 = boost::multiprecision::uint256_t;

// Reads at most 32 big-endian bytes.
U256 u256_from_big_endian(ByteView bytes);
ByteArray<32> big_endian(const U256& value);

std::string decimal(const U256& value);

// Reads decimal digits alone; nothing when there are none, or when they mean more than 256 bits hold.
std::optional<U256> u256_from_decimal(std::string_view digits);

} // namespace base
