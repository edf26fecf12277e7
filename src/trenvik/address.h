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
    constexpr std::string_view alphabet = "123456789ABCDEFGHJKLMNPQRSTUVWXYZabcdefghijkmnopqrstuvwxyz";
    Address out{};
    for (const char c : text) {
        auto carry = alphabet.find(c);
        for (std::size_t i = out.size(); i-- > 0; carry >>= 8) {
            carry += 58 * std::size_t{out[i]};
            out[i] = static_cast<std::uint8_t>(carry);
        }
        if (carry != 0)
            throw "not the base58 text of 32 bytes";
    }
    const auto leading = std::ranges::find_if(out, [](std::uint8_t byte) { return byte != 0; }) - out.begin();
    if (std::min(text.find_first_not_of('1'), text.size()) != static_cast<std::size_t>(leading))
        throw "not the base58 text of 32 bytes";
    return out;
}

} // namespace trenvik
