/*
 * Turns bytes into Base58 text and back by treating them as one large number. A single routine
 * changes the base in both directions but drops leading zeros, so both callers count these first
 * and put them in front again. The checksummed form only extends the payload before it is encoded.
 */
#include "base/base58.h"

#include "base/hash.h"

#include <algorithm>

namespace base
{
namespace
{

constexpr std::string_view alphabet = "123456789ABCDEFGHJKLMNPQRSTUVWXYZabcdefghijkmnopqrstuvwxyz";

// Rewrites digits of one base, most significant first, as digits of another, without leading zeros.
Bytes convert(ByteView digits, std::uint32_t from, std::uint32_t to)
{
    Bytes out;
    out.reserve(digits.size() * 3 / 2 + 1);
    // Multiplies the number so far by the old base and adds the next digit, with the least
    // significant digit first in out. Bytes 1, 0 give {1}, then 256 = 4 * 58 + 24 gives {24, 4},
    // which is reversed to 4, 24: "5R".
    for (std::uint32_t carry : digits) {
        for (auto& digit : out) {
            carry += digit * from;
            digit = static_cast<std::uint8_t>(carry % to);
            carry /= to;
        }
        for (; carry > 0; carry /= to)
            out.push_back(static_cast<std::uint8_t>(carry % to));
    }
    std::ranges::reverse(out);
    return out;
}

std::size_t leading_zeros(ByteView digits)
{
    return static_cast<std::size_t>(std::ranges::find_if(digits, [](auto d) { return d != 0; }) - digits.begin());
}

} // namespace

std::string base58(ByteView bytes)
{
    // Each leading zero byte becomes a "1": bytes 0, 0, 1 give "112".
    std::string out(leading_zeros(bytes), alphabet[0]);
    for (const auto digit : convert(bytes, 256, 58))
        out += alphabet[digit];
    return out;
}

std::optional<Bytes> unbase58(std::string_view text)
{
    Bytes digits;
    digits.reserve(text.size());
    for (const char c : text) {
        const auto digit = alphabet.find(c);
        if (digit == std::string_view::npos)
            return std::nullopt;
        digits.push_back(static_cast<std::uint8_t>(digit));
    }
    Bytes out(leading_zeros(digits), 0);
    append(out, convert(digits, 58, 256));
    return out;
}

std::string base58check(ByteView payload)
{
    Bytes bytes = copy(payload);
    append(bytes, ByteView(double_sha256(payload)).first(4));
    return base58(bytes);
}

} // namespace base
