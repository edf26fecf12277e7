/*
 * Turns one JSON value of an elementary type into the 32-byte word that EIP-712 hashes and the
 * text that is shown for it. encode picks the path by the kind of type: strings and byte strings
 * are hashed, while flags, numbers, addresses and fixed bytes are checked and placed into a word.
 * For the latter group the text is made from the finished word and not from the JSON, so it shows
 * what is hashed. A value that doesn't fit its type is refused and never cut short.
 */
#include "keldo_decode/eip712/value.h"

#include "base/eip55.h"
#include "base/hex.h"
#include "base/u256.h"
#include "quorvant/encodings.h"

#include <algorithm>
#include <limits>
#include <optional>

#include <fmt/format.h>
#include <nlohmann/json.hpp>

namespace keldo_decode::eip712
{
namespace
{

using base::U256;
using base::json::Value;
using quorvant_ethereum::abi::Type;
using Kind = Type::Kind;

struct Integer {
    bool is_negative;
    U256 magnitude;
};

std::optional<U256> read_magnitude(std::string_view text)
{
    const auto digits = quorvant::encodings::split_hex_prefix(text);
    if (!digits)
        return base::u256_from_decimal(text);
    // A bare "0x" is refused and isn't read as zero.
    if (digits->empty() || std::ranges::any_of(*digits, [](char c) { return base::hex_digit(c) < 0; }))
        return std::nullopt;
    // Leading zeros don't count towards the limit of 64 digits. If there are only zeros, the
    // search finds nothing and the minimum leaves an empty text, which is padded to zero below.
    const auto significant = digits->substr(std::min(digits->find_first_not_of('0'), digits->size()));
    if (significant.size() > 64)
        return std::nullopt;
    return base::u256_from_big_endian(*base::unhex(std::string(64 - significant.size(), '0').append(significant)));
}

std::optional<Integer> integer(const Value& value)
{
    // This has to come before the next test, because the JSON library counts unsigned numbers as
    // integers too.
    if (value.is_number_unsigned())
        return Integer{false, value.get<std::uint64_t>()};
    // Negating in unsigned arithmetic gives the magnitude even for the lowest int64, whose signed
    // negation would overflow. For -5 the result is 5.
    if (value.is_number_integer())
        return Integer{true, ~static_cast<std::uint64_t>(value.get<std::int64_t>()) + 1};
    const auto* text = value.get_ptr<const std::string*>();
    if (text == nullptr)
        return std::nullopt;
    const bool is_negative = text->starts_with('-');
    const auto magnitude = read_magnitude(std::string_view(*text).substr(is_negative ? 1 : 0));
    // The sign stands before any prefix, as in "-0x5". The text "-0" counts as plain zero and so
    // fits unsigned types.
    return magnitude ? std::optional(Integer{is_negative && *magnitude != 0, *magnitude}) : std::nullopt;
}

// Whether a number is one of so many bits. A signed type has one more value below zero than above.
bool fits(const Integer& number, const Type& type)
{
    // Shifting by one bit less than the size keeps the shift below 256 for uint256. For uint8, 255
    // >> 7 is 1 and fits, while 256 >> 7 is 2 and doesn't.
    if (type.kind == Kind::Uint)
        return !number.is_negative && (number.magnitude >> static_cast<unsigned>(type.size - 1)) <= 1;
    // For int8 the half is 128, so -128 fits and 128 doesn't.
    const U256 half = U256(1) << static_cast<unsigned>(type.size - 1);
    return number.is_negative ? number.magnitude <= half : number.magnitude < half;
}

Result<base::Digest> integer_word(const Type& type, std::string_view type_name, const Value& value,
                                  std::string_view label)
{
    // The JSON library stores whole numbers beyond 64 bits as floats, which may already have lost
    // digits, so they are refused and not rounded.
    if (value.is_number_float())
        return malformed(
            fmt::format("{} is a JSON number that is not an exact 64-bit integer; send integers as decimal "
                        "or 0x strings",
                        label));
    // This holds for the wider signed types too: 2^63 as a JSON number is refused for int256,
    // while the text "9223372036854775808" is accepted.
    if (type.kind == Kind::Int && value.is_number_unsigned() &&
        value.get<std::uint64_t>() > std::numeric_limits<std::int64_t>::max())
        return malformed(fmt::format(
            "{} is a JSON number above the int64 range; send {} values as decimal or 0x strings", label, type_name));
    const auto number = integer(value);
    if (!number || !fits(*number, type))
        return malformed(fmt::format("{} does not fit {}", label, type_name));
    // A negative number is stored as its two's complement over all 256 bits, so -1 becomes 32
    // bytes of 0xff.
    return base::big_endian(number->is_negative ? U256(~number->magnitude + 1) : number->magnitude);
}

// Whatever isn't a number is written as a text, or as a flag.
Result<void> check_json_type(const Value& value, std::string_view label)
{
    if (!value.is_string() && !value.is_boolean())
        return malformed(fmt::format("{} has wrong JSON type", label));
    return {};
}

Result<base::Digest> flag_word(std::string_view type_name, const Value& value, std::string_view label)
{
    // The texts "true" and "false" are accepted besides the JSON flags, but 1 and 0 are not.
    if (!value.is_boolean() && value != "true" && value != "false")
        return malformed(fmt::format("{} does not fit {}", label, type_name));
    base::Digest word{};
    word.back() = value == true || value == "true" ? 1 : 0;
    return word;
}

// An address stands at the end of its word, fixed bytes at its beginning.
Result<base::Digest> bytes_word(const Type& type, std::string_view type_name, const Value& value,
                                std::string_view label)
{
    const auto bytes = read_bytes(value, label);
    const bool is_address = type.kind == Kind::Address;
    // The length has to match exactly: three bytes for a bytes4 are refused, not padded. Text that
    // isn't hex, and a JSON flag, which check_json_type lets through, end here as well.
    if (!bytes || bytes->size() != (is_address ? 20 : type.size))
        return malformed(fmt::format("{} does not fit {}", label, type_name));
    base::Digest word{};
    // An address of 20 bytes follows 12 zero bytes, while fixed bytes start at the front and leave
    // the zeros behind them.
    std::ranges::copy(*bytes, word.begin() + (is_address ? 12 : 0));
    return word;
}

std::string text_of(const Type& type, const base::Digest& word)
{
    switch (type.kind) {
    case Kind::Address:
        return base::checksummed(base::to_array<20>(base::ByteView(word).last(20)));
    case Kind::FixedBytes:
        return base::prefixed_hex(base::ByteView(word).first(type.size));
    default:
        return quorvant_ethereum::abi::format_word(type, word);
    }
}

} // namespace

Result<base::Bytes> read_bytes(const Value& value, std::string_view label)
{
    const auto* text = value.get_ptr<const std::string*>();
    // The 0x prefix is optional; without one the whole text is taken as hex.
    auto bytes =
        text != nullptr ? base::unhex(quorvant::encodings::split_hex_prefix(*text).value_or(*text)) : std::nullopt;
    if (!bytes)
        return malformed(fmt::format("{} not hex", label));
    return *std::move(bytes);
}

Result<Encoded> encode(const Type& type, std::string_view type_name, const Value& value, std::string_view label)
{
    base::Digest word;
    switch (type.kind) {
    case Kind::String: {
        const auto* text = value.get_ptr<const std::string*>();
        if (text == nullptr)
            return malformed(fmt::format("{} not a string", label));
        // The word is only a hash, from which no text could be made, so the text comes from the
        // value itself. The same goes for byte strings below.
        return Encoded{base::keccak256(base::bytes_of(*text)), *text};
    }
    case Kind::Bytes: {
        const auto bytes = TRY(read_bytes(value, label));
        return Encoded{base::keccak256(bytes), base::prefixed_hex(bytes)};
    }
    case Kind::Bool:
        TRY(check_json_type(value, label));
        word = TRY(flag_word(type_name, value, label));
        break;
    case Kind::Int:
    case Kind::Uint:
        word = TRY(integer_word(type, type_name, value, label));
        break;
    case Kind::Address:
    case Kind::FixedBytes:
        TRY(check_json_type(value, label));
        word = TRY(bytes_word(type, type_name, value, label));
        break;
    // Kinds without a case of their own are refused, so the word is always set when the switch is
    // left.
    default:
        return malformed(fmt::format("unsupported type {}", type_name));
    }
    return Encoded{word, text_of(type, word)};
}

} // namespace keldo_decode::eip712
