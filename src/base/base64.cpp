/*
 * Converts between bytes and Base64, in the standard alphabet and the one for URLs. All variants
 * rest on one encoder and one lenient decoder: the strict form encodes the result again and
 * compares, and the URL forms swap two characters and leave out the padding. Decoders return
 * nothing for text they refuse, and empty text gives empty bytes.
 */
#include "base/base64.h"

#include <algorithm>
#include <array>
#include <utility>

namespace base
{
namespace
{

constexpr std::string_view alphabet = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";

// Built at compile time. Characters outside the alphabet keep -1, which the decoder takes as a
// refusal.
constexpr auto values = [] {
    std::array<std::int8_t, 256> table{};
    table.fill(-1);
    for (std::size_t i = 0; i < alphabet.size(); ++i)
        table[static_cast<unsigned char>(alphabet[i])] = static_cast<std::int8_t>(i);
    return table;
}();

} // namespace

std::string base64(ByteView bytes, std::string text)
{
    const auto start = text.size();
    // Makes room behind the text already there: 5 bytes need 8 characters. Filling with "=" means
    // that the padding is never written separately.
    text.resize(start + (bytes.size() + 2) / 3 * 4, '=');
    auto* to = text.data() + start;
    const auto put = [&](std::uint32_t group, std::size_t characters) {
        for (std::size_t k = 0; k < characters; ++k)
            *to++ = alphabet[(group >> (18 - 6 * k)) & 63];
    };
    for (; bytes.size() >= 3; bytes = bytes.subspan(3))
        put(std::uint32_t{bytes[0]} << 16 | std::uint32_t{bytes[1]} << 8 | bytes[2], 4);
    // One byte left gives two characters and two bytes give three: the byte 77 becomes "TQ" before
    // its padding.
    if (!bytes.empty())
        put(std::uint32_t{bytes[0]} << 16 | (bytes.size() == 2 ? std::uint32_t{bytes[1]} << 8 : 0), bytes.size() + 1);
    return text;
}

std::optional<Bytes> unbase64(std::string_view text)
{
    const auto last = text.find_last_not_of('=');
    text = text.substr(0, last == std::string_view::npos ? 0 : last + 1);
    // A single character left over holds 6 bits, too few for a byte.
    if (text.size() % 4 == 1)
        return std::nullopt;
    Bytes out;
    out.reserve(text.size() * 3 / 4);
    std::uint32_t bits = 0;
    int held = 0;
    for (const char c : text) {
        const int value = values[static_cast<unsigned char>(c)];
        if (value < 0)
            return std::nullopt;
        // Old bits stay above the held ones, and the cast to a byte cuts them off. Bits left at
        // the end are ignored, so "TR" decodes to 77 just as "TQ" does.
        bits = (bits << 6) | static_cast<std::uint32_t>(value);
        held += 6;
        if (held >= 8) {
            held -= 8;
            out.push_back(static_cast<std::uint8_t>(bits >> held));
        }
    }
    return out;
}

std::optional<Bytes> unbase64_strict(std::string_view text)
{
    auto bytes = unbase64(text);
    // Only the encoder's own spelling passes, so "TQ" without padding and "TR==" are both refused.
    return bytes && base64(*bytes) == text ? std::move(bytes) : std::nullopt;
}

std::string base64url(ByteView bytes)
{
    auto text = base64(bytes);
    // For empty text the search gives npos, and adding 1 wraps to 0, so nothing is erased.
    text.erase(text.find_last_not_of('=') + 1);
    std::ranges::replace(text, '+', '-');
    std::ranges::replace(text, '/', '_');
    return text;
}

std::optional<Bytes> unbase64url(std::string_view text)
{
    std::string standard(text);
    std::ranges::replace(standard, '-', '+');
    std::ranges::replace(standard, '_', '/');
    return unbase64(standard);
}

} // namespace base
