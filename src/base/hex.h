#pragma once

#include "base/bytes.h"

#include <optional>
#include <string>
#include <string_view>

namespace base
{

// Two lowercase digits a byte.
std::string hex(ByteView bytes);

// The same behind "0x".
std::string prefixed_hex(ByteView bytes);

// The bytes of an even number of digits in either case, and of nothing else: no prefix, no white space.
std::optional<Bytes> unhex(std::string_view digits);

// The value of one digit in either case, or -1.
constexpr int hex_digit(char c)
{
    if (c >= '0' && c <= '9')
        return c - '0';
    if (c >= 'a' && c <= 'f')
        return c - 'a' + 10;
    if (c >= 'A' && c <= 'F')
        return c - 'A' + 10;
    return -1;
}

// Whether a text consists of lowercase digits alone: the one form in which digests and identifiers are accepted.
bool is_lowercase_hex(std::string_view text);

} // namespace base
