/*
 * Turns a prefix and a list of five-bit words into checksummed text and back, and regroups bytes
 * into such words. Writing and reading share one checksum routine: the reader runs it over the
 * words with their checksum included, and the state it ends in tells which variant the text uses.
 * Callers that hold bytes go through `to_five_bits` before writing and `from_five_bits` after
 * reading.
 */
#include "base/bech32.h"

#include "base/text.h"

#include <algorithm>
#include <array>

namespace base
{
namespace
{

constexpr std::string_view alphabet = "qpzry9x8gf2tvdw0s3jn54khce6mua7l";

// One step of a polynomial division: the state holds six words of five bits, the top one falls
// out, and each bit set in it mixes in one constant.
std::uint32_t step(std::uint32_t sum, std::uint8_t word)
{
    constexpr std::array<std::uint32_t, 5> generator = {0x3b6a57b2, 0x26508e6d, 0x1ea119fa, 0x3d4233dd, 0x2a1462b3};
    const auto top = sum >> 25;
    sum = ((sum & 0x1ffffff) << 5) ^ word;
    for (std::size_t i = 0; i < generator.size(); ++i)
        if ((top >> i) & 1)
            sum ^= generator[i];
    return sum;
}

// The prefix goes in as the high bits of its characters, a zero, then their low five bits: 'b'
// (98) gives 3 first and 2 later.
std::uint32_t checksum_state(std::string_view prefix, ByteView words)
{
    std::uint32_t sum = 1;
    for (const char c : prefix)
        sum = step(sum, static_cast<std::uint8_t>(c) >> 5);
    sum = step(sum, 0);
    for (const char c : prefix)
        sum = step(sum, static_cast<std::uint8_t>(c) & 31);
    for (const auto word : words)
        sum = step(sum, word);
    return sum;
}

bool is_mixed_case(std::string_view text)
{
    return text != lowercase(text) && text != uppercase(text);
}

} // namespace

std::optional<Bech32> unbech32(std::string_view text)
{
    // The last '1' separates, because a prefix may hold a '1' too, while the alphabet has none.
    const auto separator = text.rfind('1');
    const bool printable = std::ranges::all_of(text, [](char c) { return c > 32 && c < 127; });
    // Seven is the separator and the six words of the checksum.
    if (separator == std::string_view::npos || separator == 0 || text.size() - separator < 7 || !printable ||
        is_mixed_case(text))
        return std::nullopt;

    Bech32 value;
    value.prefix = lowercase(text.substr(0, separator));
    for (const char c : lowercase(text.substr(separator + 1))) {
        const auto word = alphabet.find(c);
        if (word == std::string_view::npos)
            return std::nullopt;
        value.words.push_back(static_cast<std::uint8_t>(word));
    }
    value.checksum = Bech32Checksum{checksum_state(value.prefix, value.words)};
    if (value.checksum != Bech32Checksum::Bech32 && value.checksum != Bech32Checksum::Bech32m)
        return std::nullopt;
    value.words.resize(value.words.size() - 6);
    return value;
}

std::string bech32(const Bech32& value)
{
    // Six zero words hold the checksum's place. The state after them, XORed with the variant's
    // constant, is the checksum, written from its highest five bits down. Each word must be below
    // 32, as it indexes the alphabet.
    Bytes words = value.words;
    words.resize(words.size() + 6);
    const auto sum = checksum_state(value.prefix, words) ^ static_cast<std::uint32_t>(value.checksum);
    for (std::size_t i = 0; i < 6; ++i)
        words[value.words.size() + i] = (sum >> (5 * (5 - i))) & 31;

    std::string out = value.prefix + '1';
    for (const auto word : words)
        out += alphabet[word];
    return out;
}

Bytes to_five_bits(ByteView bytes)
{
    Bytes words;
    words.reserve((bytes.size() * 8 + 4) / 5);
    std::uint32_t bits = 0;
    int held = 0;
    for (const auto byte : bytes) {
        bits = (bits << 8) | byte;
        for (held += 8; held >= 5; held -= 5)
            words.push_back((bits >> (held - 5)) & 31);
    }
    // A lone byte 0xff gives the word 31 and three spare bits, which move up to make 28.
    if (held > 0)
        words.push_back((bits << (5 - held)) & 31);
    return words;
}

std::optional<Bytes> from_five_bits(ByteView words)
{
    Bytes bytes;
    bytes.reserve(words.size() * 5 / 8);
    std::uint32_t bits = 0;
    int held = 0;
    for (const auto word : words) {
        bits = (bits << 5) | word;
        held += 5;
        if (held >= 8) {
            held -= 8;
            bytes.push_back(static_cast<std::uint8_t>(bits >> held));
        }
    }
    // The words 31 and 28 have ten bits: eight make 0xff, and the two left over are zero, so they
    // pass.
    if (held >= 5 || (bits & ((1U << held) - 1)) != 0)
        return std::nullopt;
    return bytes;
}

} // namespace base
