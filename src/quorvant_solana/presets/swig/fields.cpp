/*
 * Prints the members of fixed-layout records as text. A Place gives an offset and a form, and the
 * form decides how many bytes are read and how they are worded. Numbers are read as little-endian,
 * and codes become names through small tables in which the position is the code.
 */
#include "quorvant_solana/presets/swig/fields.h"

#include "base/base58.h"
#include "base/decimal.h"
#include "base/hex.h"
#include "quorvant_solana/tokens.h"

#include <algorithm>

#include <fmt/format.h>

namespace quorvant_solana::presets::swig
{
namespace
{

// The position is the type number that authority.cpp matches as well: 3 gives "Secp256k1". A name
// put in the middle would shift those after it.
constexpr std::string_view authority_types[] = {"Unknown",           "Ed25519",   "Ed25519 Session",  "Secp256k1",
                                                "Secp256k1 Session", "Secp256r1", "Secp256r1 Session"};
constexpr std::string_view scope_types[] = {"basic", "fixed limit", "recurring limit"};
constexpr std::string_view numeric_types[] = {"u8", "u32", "u64", "u128"};

// Takes 64 bits so that a large code isn't cut down before the range check: 2^32 + 1 is unknown,
// not entry 1.
std::string name(std::span<const std::string_view> names, std::uint64_t number, std::string_view unknown)
{
    return std::string(number < names.size() ? names[number] : unknown);
}

} // namespace

std::string text_at(base::ByteView record, const Place& place)
{
    const auto bytes = record.subspan(place.offset);
    // Read on demand, since a narrow member may have fewer than 8 bytes left: a 16-bit length at
    // offset 2 of an 8-byte header has 6.
    const auto word64 = [&] { return base::read_little_endian<std::uint64_t>(bytes); };
    switch (place.form) {
    case Form::Byte:
        return std::to_string(bytes[0]);
    case Form::Word16:
        return std::to_string(base::read_little_endian<std::uint16_t>(bytes));
    case Form::Word32:
        return std::to_string(base::read_little_endian<std::uint32_t>(bytes));
    case Form::Word64:
        return std::to_string(word64());
    case Form::Word128:
        return base::decimal(base::read_little_endian<base::U128>(bytes));
    case Form::Flag:
        return bytes[0] != 0 ? "true" : "false";
    case Form::Bytes:
        return fmt::format("{} bytes", base::read_little_endian<std::uint16_t>(bytes));
    case Form::Slots:
        return fmt::format("{} slots", word64());
    case Form::Lamports:
        return format_lamports_with_sol(word64());
    case Form::KeyToCome:
        if (std::ranges::all_of(bytes.first(32), [](std::uint8_t byte) { return byte == 0; }))
            return "Uninitialized (assigned on creation)";
        [[fallthrough]];
    case Form::Key:
        return base::base58(bytes.first(32));
    case Form::Hex32:
        return base::hex(bytes.first(32));
    case Form::AuthorityType:
        return name(authority_types, base::read_little_endian<std::uint16_t>(bytes), "Unknown");
    case Form::ScopeType:
        return name(scope_types, word64(), "unknown");
    case Form::NumericType:
        return name(numeric_types, word64(), "unknown");
    case Form::None:
        break;
    }
    return {};
}

std::vector<std::string> texts_at(base::ByteView record, std::span<const Place> places)
{
    std::vector<std::string> texts;
    for (const auto& place : places) {
        // Places without a form are skipped, so the result can be shorter than the list of places.
        if (place.form != Form::None)
            texts.push_back(text_at(record, place));
    }
    return texts;
}

std::string format_lamports_with_sol(std::uint64_t lamports)
{
    // One SOL is 10^9 lamports, hence the 9 decimals.
    return fmt::format("{} lamports (~{} SOL)", lamports, format_token_amount(lamports, 9));
}

} // namespace quorvant_solana::presets::swig
