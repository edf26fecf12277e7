/*
 * Converts unsigned 256-bit numbers to and from 32 big-endian bytes and decimal text, on top of
 * Boost's integers.
 */
#include "base/u256.h"

#include "base/text.h"

#include <algorithm>

namespace base
{

U256 u256_from_big_endian(ByteView bytes)
{
    U256 value;
    if (!bytes.empty()) // import_bits makes an invalid number from an empty range
        boost::multiprecision::import_bits(value, bytes.begin(), bytes.end());
    return value;
}

ByteArray<32> big_endian(const U256& value)
{
    // export_bits leaves out leading zero bytes, so what it wrote is moved to the right end: 258
    // becomes 30 zeros, then 1 and 2.
    ByteArray<32> out{};
    ByteArray<32> significant{};
    const auto end = boost::multiprecision::export_bits(value, significant.begin(), 8);
    std::copy_backward(significant.begin(), end, out.end());
    return out;
}

std::string decimal(const U256& value)
{
    return value.str();
}

std::optional<U256> u256_from_decimal(std::string_view digits)
{
    if (!is_digits(digits))
        return std::nullopt;
    // For zeros alone the search finds nothing and `min` takes the whole text away, which yields
    // 0.
    digits.remove_prefix(std::min(digits.find_first_not_of('0'), digits.size()));
    // 2^256 has 78 digits, so a longer number can't fit, and 78 digits can't overflow `wide`.
    if (digits.size() > 78)
        return std::nullopt;
    boost::multiprecision::uint512_t wide = 0;
    for (const char c : digits)
        wide = wide * 10 + static_cast<unsigned>(c - '0');
    if ((wide >> 256) != 0)
        return std::nullopt;
    return static_cast<U256>(wide);
}

} // namespace base
