#pragma once

#include "base/bytes.h"
#include "base/u256.h"
#include "quorvant_ethereum/address.h"

#include <cstdint>
#include <expected>
#include <map>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <utility>

namespace quorvant_ethereum
{

enum class TokenStandard : std::uint8_t { Erc20, Other, Erc1155 };

struct TokenMetadata {
    std::string symbol;
    std::string name;
    std::string contract_address;
    TokenStandard standard = TokenStandard::Erc20;
    std::uint8_t decimals = 0;
};

// What is known of the contracts on each chain: which kind they are of, and which are tokens.
class ContractRegistry
{
public:
    // Later entries replace earlier ones at the same place.
    void register_contract(std::string_view type, std::uint64_t chain_id, std::span<const Address> addresses);
    std::expected<void, std::string> register_token(std::uint64_t chain_id, TokenMetadata token);

    std::optional<std::string_view> contract_type(std::uint64_t chain_id, const Address& address) const;
    const TokenMetadata* token(std::uint64_t chain_id, const Address& address) const;

    // Without a chain, the first token that has the address on any of them.
    std::optional<TokenStandard> get_token_erc_standard(std::optional<std::uint64_t> chain_id,
                                                        const Address& address) const;

private:
    using Place = std::pair<std::uint64_t, Address>;

    std::map<Place, std::string> types_;
    std::map<Place, TokenMetadata> tokens_;
};

// Puts the tokens and amounts of one chain into words. An amount of an unknown token is given in "base units", because
// nobody here knows how many of them are one token.
class Tokens
{
public:
    Tokens(std::uint64_t chain_id, const ContractRegistry& registry) : chain_id_(chain_id), registry_(&registry) {}

    std::uint64_t chain_id() const { return chain_id_; }

    bool knows(const Address& token) const { return registry_->token(chain_id_, token) != nullptr; }

    // The symbol, or the address in lowercase.
    std::string name(const Address& token) const;

    // "1.000000", or nothing for an unknown token.
    std::optional<std::string> format_token_amount_u256(const Address& token, const base::U256& amount) const;

    // "1000000 base units".
    static std::string base_units(const base::U256& amount);

    // "1.000000", or the base units of an unknown token.
    std::string amount(const Address& token, const base::U256& amount) const;

    // "1.000000 USDC", or "1000000 base units of 0x…".
    std::string amount_and_name(const Address& token, const base::U256& amount) const;

private:
    std::uint64_t chain_id_;
    const ContractRegistry* registry_;
};

} // namespace quorvant_ethereum
