/*
 * Checks the form of account ids one character at a time, and compares an account's ending with
 * the network that it is used on, taking plain text there, so that a name can be compared without
 * being parsed.
 */
#include "quorvant_intents/account.h"

#include <fmt/format.h>

namespace quorvant_intents
{
namespace
{

constexpr std::size_t min_length = 2;
// The 64 hex digits that name the account of an Ed25519 key just fit.
constexpr std::size_t max_length = 64;

constexpr bool is_separator(char c)
{
    return c == '.' || c == '-' || c == '_';
}

constexpr bool is_letter_or_digit(char c)
{
    // Capitals aren't folded: "Alice.near" is refused.
    return (c >= 'a' && c <= 'z') || (c >= '0' && c <= '9');
}

} // namespace

std::expected<AccountId, std::string> AccountId::parse(std::string_view text)
{
    if (text.size() < min_length)
        return std::unexpected("the account id is too short");
    if (text.size() > max_length)
        return std::unexpected("the account id is too long");
    // Begins as true so that a separator in front is refused like a doubled one: ".ab" fails at
    // its first character, "a..b" at its third.
    bool after_separator = true;
    for (const char c : text) {
        if (!is_separator(c) && !is_letter_or_digit(c))
            return std::unexpected("the account id contains an invalid character");
        if (is_separator(c) && after_separator)
            return std::unexpected("the account id has a redundant separator");
        after_separator = is_separator(c);
    }
    // No character follows the last one to trip the check in the loop, so "ab-" is refused here.
    if (after_separator)
        return std::unexpected("the account id has a redundant separator");
    return AccountId{std::string(text)};
}

bool is_verifier(const AccountId& account)
{
    return account.text == "intents.near" || account.text == "intents.testnet";
}

namespace network
{

std::string_view name(SettlementNetwork network)
{
    return network == SettlementNetwork::Mainnet ? "Mainnet" : "Testnet";
}

bool is_foreign(std::string_view account, SettlementNetwork network)
{
    // The dot is part of the suffix, so a plain "near" isn't foreign to Testnet.
    return account.ends_with(network == SettlementNetwork::Mainnet ? ".testnet" : ".near");
}

std::optional<std::string> account_network_mismatch(std::string_view role, std::string_view account,
                                                    SettlementNetwork network)
{
    if (!is_foreign(account, network))
        return std::nullopt;
    return fmt::format("{} account '{}' does not match resolved network {}", role, account, name(network));
}

} // namespace network
} // namespace quorvant_intents
