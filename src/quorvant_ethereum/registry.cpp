/*
 * Stores contract kinds and token metadata under the pair of chain and address, and words token
 * amounts from them. Tokens binds one chain to a registry that it doesn't own, so the registry
 * must outlive it. Its lookups go to the registry at each call, and so see tokens that were
 * registered later.
 */
#include "quorvant_ethereum/registry.h"

#include "base/hex.h"
#include "quorvant_ethereum/format.h"

#include <algorithm>

namespace quorvant_ethereum
{
namespace
{

// 2^256 - 1 has 78 digits, so 10^77 is the largest power of ten that fits in an amount.
constexpr std::uint8_t most_decimals = 77; // of the largest number that an amount can be

} // namespace

void ContractRegistry::register_contract(std::string_view type, std::uint64_t chain_id,
                                         std::span<const Address> addresses)
{
    for (const auto& address : addresses)
        types_.insert_or_assign({chain_id, address}, std::string(type));
}

std::expected<void, std::string> ContractRegistry::register_token(std::uint64_t chain_id, TokenMetadata token)
{
    const auto address = parse_address(token.contract_address);
    if (!address)
        return std::unexpected("Invalid contract address: " + token.contract_address);
    // The key comes from the parsed address, while the entry keeps the address text as it was
    // given.
    tokens_.insert_or_assign({chain_id, *address}, std::move(token));
    return {};
}

std::optional<std::string_view> ContractRegistry::contract_type(std::uint64_t chain_id, const Address& address) const
{
    const auto entry = types_.find({chain_id, address});
    if (entry == types_.end())
        return std::nullopt;
    // The view points into the map's own string, so it must not be used after the same place is
    // registered again.
    return entry->second;
}

const TokenMetadata* ContractRegistry::token(std::uint64_t chain_id, const Address& address) const
{
    const auto entry = tokens_.find({chain_id, address});
    return entry == tokens_.end() ? nullptr : &entry->second;
}

std::optional<TokenStandard> ContractRegistry::get_token_erc_standard(std::optional<std::uint64_t> chain_id,
                                                                      const Address& address) const
{
    // The map is ordered by chain id first, so without a chain the lowest one wins: an address
    // registered on 1 and 10 gives the standard from 1.
    const auto entry =
        chain_id ? tokens_.find({*chain_id, address})
                 : std::ranges::find_if(tokens_, [&](const auto& token) { return token.first.second == address; });
    if (entry == tokens_.end())
        return std::nullopt;
    return entry->second.standard;
}

std::string Tokens::name(const Address& token) const
{
    const auto* known = registry_->token(chain_id_, token);
    return known != nullptr && !known->symbol.empty() ? known->symbol : base::prefixed_hex(token);
}

std::optional<std::string> Tokens::format_token_amount_u256(const Address& token, const base::U256& amount) const
{
    const auto* known = registry_->token(chain_id_, token);
    // Decimals above the limit are handled like an unknown token, and the callers below then fall
    // back to base units.
    if (known == nullptr || known->decimals > most_decimals)
        return std::nullopt;
    return format_units(amount, known->decimals);
}

std::string Tokens::base_units(const base::U256& amount)
{
    return base::decimal(amount) + " base units";
}

std::string Tokens::amount(const Address& token, const base::U256& amount) const
{
    auto formatted = format_token_amount_u256(token, amount);
    return formatted ? *std::move(formatted) : base_units(amount);
}

std::string Tokens::amount_and_name(const Address& token, const base::U256& amount) const
{
    const auto formatted = format_token_amount_u256(token, amount);
    // A known token with an empty symbol still gets its decimals, followed by its address instead
    // of a symbol.
    return formatted ? *formatted + " " + name(token) : base_units(amount) + " of " + name(token);
}

} // namespace quorvant_ethereum
