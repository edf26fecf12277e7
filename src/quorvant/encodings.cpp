/*
 * Turns text into bytes, choosing hex or base64 by the characters alone. `decode` asks `detect`
 * for the encoding, and hex then goes through `decode_hex`, on which `decode_hex_array` also
 * builds before it checks the size. `detect` and `decode_hex` drop the same optional prefix first,
 * so they judge the same digits. Failures are returned as values, and `message` puts them into
 * words.
 */
#include "quorvant/encodings.h"

#include "base/base64.h"
#include "base/hex.h"
#include "base/text.h"

#include <algorithm>

#include <fmt/format.h>

namespace quorvant::encodings
{
namespace
{

std::string_view without_prefix(std::string_view text)
{
    return split_hex_prefix(text).value_or(text);
}

bool is_digit(char c)
{
    return base::hex_digit(c) >= 0;
}

HexError invalid_character(std::string_view digits)
{
    // Places count from behind the prefix: for "0x1g" the digits are "1g" and the place is 1.
    const auto place = static_cast<std::size_t>(std::ranges::find_if_not(digits, is_digit) - digits.begin());
    auto rest = digits.substr(place);
    const auto start = rest;
    base::take_character(rest);
    // The character is as long as what `rest` lost, so it needn't be a single byte.
    return {HexError::Kind::InvalidCharacter, base::neutralize(start.substr(0, start.size() - rest.size())), place};
}

} // namespace

SupportedEncodings detect(std::string_view text)
{
    // Text that fits both encodings counts as hex: "abcd" becomes two bytes, not the three that
    // base64 would give. "abc" is hex too, and `decode_hex` then refuses it for its odd length.
    return std::ranges::all_of(without_prefix(text), is_digit) ? SupportedEncodings::Hex : SupportedEncodings::Base64;
}

std::string HexError::message() const
{
    switch (kind) {
    case Kind::OddLength:
        return "Odd number of digits";
    case Kind::InvalidCharacter:
        return fmt::format("Invalid character '{}' at position {}", character, position);
    case Kind::InvalidLength:
        return "Invalid string length";
    }
    return {};
}

std::string DecodeHexArrayError::message() const
{
    if (const auto* length = std::get_if<WrongLength>(&reason))
        return fmt::format("length: expected {} bytes, got {}", length->expected, length->actual);
    return "hex: " + std::get<HexError>(reason).message();
}

std::optional<std::string_view> split_hex_prefix(std::string_view text)
{
    if (!text.starts_with("0x") && !text.starts_with("0X"))
        return std::nullopt;
    return text.substr(2);
}

std::expected<base::Bytes, HexError> decode_hex(std::string_view text)
{
    const auto digits = without_prefix(text);
    // Comes before the look at the digits, so "0xg" is reported as an odd length and not as an
    // invalid character.
    if (digits.size() % 2 != 0)
        return std::unexpected(HexError{HexError::Kind::OddLength});
    auto bytes = base::unhex(digits);
    if (!bytes)
        return std::unexpected(invalid_character(digits));
    return *std::move(bytes);
}

template<std::size_t N>
std::expected<base::ByteArray<N>, DecodeHexArrayError> decode_hex_array(std::string_view text)
{
    const auto bytes = decode_hex(text);
    if (!bytes)
        return std::unexpected(DecodeHexArrayError{bytes.error()});
    const auto array = base::exact<N>(*bytes);
    // Reached only with valid hex: 62 digits for an N of 32 give "length: expected 32 bytes, got
    // 31".
    if (!array)
        return std::unexpected(DecodeHexArrayError{WrongLength{N, bytes->size()}});
    return *array;
}

// The template's body stands in this source file, so other sources can link only to the sizes
// instantiated here. A new N needs its own line.
template std::expected<base::ByteArray<32>, DecodeHexArrayError> decode_hex_array(std::string_view text);
template std::expected<base::ByteArray<64>, DecodeHexArrayError> decode_hex_array(std::string_view text);

std::expected<base::Bytes, std::string> decode(std::string_view text)
{
    if (detect(text) == SupportedEncodings::Hex) {
        auto bytes = decode_hex(text);
        return bytes ? std::expected<base::Bytes, std::string>(*std::move(bytes))
                     : std::unexpected(bytes.error().message());
    }
    // Gets the whole text, a leading "0x" included, since both are base64 characters as well.
    auto bytes = base::unbase64_strict(text);
    if (!bytes)
        return std::unexpected("Failed to decode base64: not in the standard padded form");
    return *std::move(bytes);
}

} // namespace quorvant::encodings
