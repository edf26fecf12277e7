#pragma once

#include "base/bytes.h"

#include <cstdint>
#include <expected>
#include <optional>
#include <string>
#include <string_view>
#include <variant>

// How the callers' texts carry bytes: hexadecimal with or without "0x", or base64. White space is never skipped.
namespace quorvant::encodings
{

enum class SupportedEncodings : std::uint8_t { Base64, Hex };

// Hex when only hex digits, or nothing at all, follow an optional "0x"; else base64, without checking it.
SupportedEncodings detect(std::string_view text);

struct HexError {
    enum class Kind : std::uint8_t { OddLength, InvalidCharacter, InvalidLength };

    Kind kind;
    std::string character = {}; // the invalid one, and its place among the digits
    std::size_t position = 0;

    std::string message() const;
    bool operator==(const HexError&) const = default;
};

struct WrongLength {
    std::size_t expected;
    std::size_t actual;
    bool operator==(const WrongLength&) const = default;
};

struct DecodeHexArrayError {
    std::variant<HexError, WrongLength> reason;

    std::string message() const;
    bool operator==(const DecodeHexArrayError&) const = default;
};

// What follows a leading "0x" or "0X".
std::optional<std::string_view> split_hex_prefix(std::string_view text);

std::expected<base::Bytes, HexError> decode_hex(std::string_view text);

// Takes 32 bytes or 64.
template<std::size_t N = 32>
std::expected<base::ByteArray<N>, DecodeHexArrayError> decode_hex_array(std::string_view text);

// Reads bytes in the encoding that `detect` finds. The error says why the text holds none.
std::expected<base::Bytes, std::string> decode(std::string_view text);

} // namespace quorvant::encodings
