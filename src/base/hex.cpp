/*
 * Converts bytes to lowercase hexadecimal and back. Reading takes both cases and stops at the
 * first character that isn't a digit, while `is_lowercase_hex` tells whether a text is in the form
 * that `hex` writes its digits in.
 */
#include "base/hex.h"

#include <algorithm>

namespace base
{

std::string hex(ByteView bytes)
{
    constexpr std::string_view digits = "0123456789abcdef";
    std::string out(2 * bytes.size(), '\0');
    for (std::size_t i = 0; i < bytes.size(); ++i) {
        // The high half of the byte comes first: 31 gives '1' and 'f'.
        out[2 * i] = digits[bytes[i] >> 4];
        out[2 * i + 1] = digits[bytes[i] & 15];
    }
    return out;
}

std::string prefixed_hex(ByteView bytes)
{
    return "0x" + hex(bytes);
}

// An empty text gives empty bytes, not a refusal.
std::optional<Bytes> unhex(std::string_view digits)
{
    if (digits.size() % 2 != 0)
        return std::nullopt;
    Bytes out(digits.size() / 2);
    for (std::size_t i = 0; i < out.size(); ++i) {
        const int high = hex_digit(digits[2 * i]);
        const int low = hex_digit(digits[2 * i + 1]);
        // `hex_digit` marks a bad character with -1, which has to be caught before the two values
        // are combined.
        if (high < 0 || low < 0)
            return std::nullopt;
        out[i] = static_cast<std::uint8_t>(high * 16 + low);
    }
    return out;
}

// Looks at the characters alone: an empty text or an odd number of digits passes.
bool is_lowercase_hex(std::string_view text)
{
    return std::ranges::all_of(text, [](char c) { return (c >= '0' && c <= '9') || (c >= 'a' && c <= 'f'); });
}

} // namespace base
