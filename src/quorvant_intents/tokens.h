#pragma once

#include "base/bytes.h"
#include "quorvant/registry.h"

#include <cstdint>
#include <map>
#include <optional>
#include <string>

// What the tokens of the verifier are called, and in which units people count them.
namespace quorvant_intents::tokens
{

enum class Provenance : std::uint8_t {
    Curated,            // known to this program
    Signed,             // sent along, signed by a key that this program trusts
    UnrecognizedSigner, // sent along, signed by another key
    Unsigned,           // sent along
};

struct TokenMeta {
    std::string symbol;
    Provenance provenance = Provenance::Curated;
    std::uint8_t decimals = 0;
};

inline constexpr std::uint8_t max_decimals = 38; // 10^38 is the highest power of ten in 128 bits

using NearTokenRegistry = std::map<std::string, TokenMeta>; // by token id
using Registry = quorvant::registry::LayeredRegistry<NearTokenRegistry>;

std::optional<TokenMeta> resolve(const std::string& token_id, const Registry& registry);

// The decimals of a token that this program knows itself.
std::optional<std::uint8_t> seeded_decimals(std::string_view token_id);

// The verifier has multi-tokens of its own for the fungible tokens that it holds. Gives the fungible token behind one.
std::optional<std::string> mt_underlying_nep141(std::string_view token_id);

std::string format_units(base::U128 amount, unsigned decimals);

} // namespace quorvant_intents::tokens
