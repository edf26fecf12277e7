/*
 * Reads and writes token names of the form `standard:contract` or `standard:contract:item`, and
 * picks out the transfers that withdraw through the bridge. `parse` turns a position in the table
 * into the enum value and `text` goes the other way, so table and enum must change together.
 */
#include "quorvant_intents/token_id.h"

#include "base/result.h"
#include "base/text.h"

#include <algorithm>
#include <iterator>

#include <fmt/format.h>

namespace quorvant_intents
{
namespace
{

// In the order of `TokenStandard`.
constexpr std::string_view standards[] = {"nep141", "nep171", "nep245", "imt"};

} // namespace

std::expected<TokenId, std::string> TokenId::parse(std::string_view text)
{
    const auto colon = text.find(':');
    const auto* const standard = std::ranges::find(standards, text.substr(0, colon));
    // Without a colon the whole text is looked up, so a bare `nep141` finds its row and is refused
    // by the second test.
    if (standard == std::end(standards) || colon == text.npos)
        return std::unexpected("unknown kind of token " + base::quote(text.substr(0, 64)));
    TokenId id{static_cast<TokenStandard>(standard - standards), {}, {}};
    auto rest = text.substr(colon + 1);
    if (id.standard != TokenStandard::Nep141) {
        const auto end = rest.find(':');
        if (end == rest.npos)
            return std::unexpected("a token id names no token of its contract");
        // The item may hold colons itself: `nep245:a.near:x:y` has the item `x:y`.
        id.item = rest.substr(end + 1);
        rest = rest.substr(0, end);
    }
    id.contract = TRY(AccountId::parse(rest));
    return id;
}

std::string TokenId::text() const
{
    const auto name = standards[static_cast<std::size_t>(standard)];
    if (standard == TokenStandard::Nep141)
        return fmt::format("{}:{}", name, contract.text);
    return fmt::format("{}:{}:{}", name, contract.text, item);
}

std::optional<std::string_view> withdrawal_address(const AccountId& token, const AccountId& receiver,
                                                   std::string_view memo, bool has_message)
{
    constexpr std::string_view prefix = "WITHDRAW_TO:";
    if (has_message || !memo.starts_with(prefix) || receiver != token || !token.text.ends_with(".omft.near"))
        return std::nullopt;
    // A view into `memo`, so it is valid only as long as the caller's text.
    return memo.substr(prefix.size());
}

} // namespace quorvant_intents
