#pragma once

#include <cstdint>
#include <expected>
#include <optional>
#include <string>
#include <string_view>

namespace quorvant_intents
{

// The name of an account on NEAR, such as "alice.near", or the digits of the key that it belongs to.
struct AccountId {
    std::string text;

    // Refuses with the reason.
    static std::expected<AccountId, std::string> parse(std::string_view text);

    auto operator<=>(const AccountId&) const = default;
};

// The contract that runs the intents, on either network.
bool is_verifier(const AccountId& account);

namespace network
{

enum class SettlementNetwork : std::uint8_t { Mainnet, Testnet };

std::string_view name(SettlementNetwork network);

// Whether an account's name ends in the suffix of the other network. Names without a suffix live on both.
bool is_foreign(std::string_view account, SettlementNetwork network);

// What to say about an account of the other network; nothing when it may live on this one.
std::optional<std::string> account_network_mismatch(std::string_view role, std::string_view account,
                                                    SettlementNetwork network);

} // namespace network

using network::SettlementNetwork;

} // namespace quorvant_intents
