#pragma once

#include "base/bytes.h"

#include <optional>
#include <string_view>

namespace trenvik
{

// The 32 bytes of an account's, a program's or a token's address, or of a block's hash.
using Address = base::ByteArray<32>;

// A base58 text of exactly 32 bytes.
std::optional<Address> parse_address(std::string_view text);

// The same for an address in the source; a wrong one doesn't compile.
consteval Address address(std::string_view text)
{
    // Words instead of bytes, because compilers bound the steps that they take for a table of addresses.
    constexpr std::string_view alphabet = "123456789ABCDEFGHJKLMNPQRSTUVWXYZabcdefghijkmnopqrstuvwxyz";
    std::uint32_t words[8] = {};
    for (const char c : text) {
        std::uint64_t carry = alphabet.find(c);
        for (int i = 7; i >= 0; --i, carry >>= 32) {
            carry += 58 * std::uint64_t{words[i]};
            words[i] = static_cast<std::uint32_t>(carry);
        }
        if (carry != 0)
            throw "not the base58 text of 32 bytes";
    }
    Address out{};
    for (std::size_t i = 0; i < out.size(); ++i)
        out[i] = static_cast<std::uint8_t>(words[i / 4] >> (24 - 8 * (i % 4)));
    const auto leading = std::ranges::find_if(out, [](std::uint8_t byte) { return byte != 0; }) - out.begin();
    if (std::min(text.find_first_not_of('1'), text.size()) != static_cast<std::size_t>(leading))
        throw "not the base58 text of 32 bytes";
    return out;
}

} // namespace trenvik
