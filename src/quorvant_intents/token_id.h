#pragma once

#include "quorvant_intents/account.h"

#include <cstdint>
#include <expected>
#include <optional>
#include <string>
#include <string_view>

namespace quorvant_intents
{

enum class TokenStandard : std::uint8_t { Nep141, Nep171, Nep245, Imt };

// A token as the verifier names it: its standard, the account that issues it, and which of that account's tokens it is.
// A "nep141" account issues only one.
struct TokenId {
    TokenStandard standard = TokenStandard::Nep141;
    AccountId contract;
    std::string item;

    static std::expected<TokenId, std::string> parse(std::string_view text);

    std::string text() const;

    auto operator<=>(const TokenId&) const = default;
};

// Tokens of the bridge behind ".omft.near" leave NEAR when a plain transfer sends them to their own contract with the
// address on the other chain in its memo. Nothing for every other transfer.
std::optional<std::string_view> withdrawal_address(const AccountId& token, const AccountId& receiver,
                                                   std::string_view memo, bool has_message);

} // namespace quorvant_intents
