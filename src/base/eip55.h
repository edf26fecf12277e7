#pragma once

#include "base/bytes.h"
#include "base/hex.h"

#include <string>
#include <string_view>

namespace base
{

// An Ethereum address as text. Which of its letters are capitals is its checksum.
std::string checksummed(const ByteArray<20>& address);

// Reads an Ethereum address while compiling; a wrong one doesn't compile.
consteval ByteArray<20> address(std::string_view text)
{
    if (text.size() != 42 || !text.starts_with("0x"))
        throw "an address has 40 digits behind 0x";
    ByteArray<20> bytes{};
    for (std::size_t i = 0; i < 40; ++i) {
        const int digit = hex_digit(text[i + 2]);
        if (digit < 0)
            throw "an address has hexadecimal digits alone";
        bytes[i / 2] = static_cast<std::uint8_t>(bytes[i / 2] * 16 + digit);
    }
    return bytes;
}

} // namespace base
