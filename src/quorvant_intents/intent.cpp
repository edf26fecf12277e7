/*
 * Describes each kind of intent as a row of keys, and answers questions about an intent by walking
 * its values beside that row. The value at a place belongs to the key at the same place, so `kind`
 * must be set before any method of `Intent` is called. `name_minter` changes the values, and
 * `token_amounts` and `parties` read what it wrote; for minted or burned tokens it has to run
 * before them.
 */
#include "quorvant_intents/intent.h"

#include <algorithm>

namespace quorvant_intents
{
namespace
{

// Accounts get a role because `parties` hands it out with the account.
constexpr Key account(std::string_view name, std::string_view label, std::string_view role, Need need = Need::Required,
                      std::string_view alias = {})
{
    return {name, Form::Account, label, role, need, alias};
}

constexpr Key key(std::string_view name, Form form, std::string_view label = {}, Need need = Need::Required)
{
    return {.name = name, .form = form, .label = label, .need = need};
}

constexpr Key receiver = account("receiver_id", "To", "receiver");
constexpr Key token = account("token", "Token", "token");
constexpr Key contract = account("contract_id", "Contract", "contract");
constexpr Key tokens = key("tokens", Form::Tokens, "Amount");
// Has the same name in JSON as `tokens`, but another form: these ids lack their contract until
// `name_minter` fills it in.
constexpr Key minted = key("tokens", Form::Minted, "Amount");
constexpr Key near = key("amount", Form::Near, "Amount");
constexpr Key memo = key("memo", Form::Memo, "Memo", Need::Optional);
constexpr Key message = key("msg", Form::Message, "Message", Need::Optional);
constexpr Key storage = key("storage_deposit", Form::Near, "Storage Deposit", Need::Optional);
constexpr Key gas = key("min_gas", Form::Gas, {}, Need::Optional);
// These three share a need because they are kept or dropped together. `message` and `gas` read the
// same names for the withdrawals, where each is optional by itself.
constexpr Key notice = key("msg", Form::Message, "Message", Need::Notification);
constexpr Key notice_state = key("state_init", Form::StateInit, "State Init", Need::Notification);
constexpr Key notice_gas = key("min_gas", Form::Gas, {}, Need::Notification);

// In the order of the verifier's own list.
constexpr IntentKind kinds[] = {
    {"add_public_key",
     "Add Public Key",
     "this key gains permanent authority over the account's entire intents balance, until it is explicitly removed",
     {key("public_key", Form::PublicKey, "Add Public Key")}},
    {"remove_public_key",
     "Remove Public Key",
     "removing a key revokes its authority over the account; removing the only remaining key can lock the account out",
     {key("public_key", Form::PublicKey, "Remove Public Key")}},
    {"transfer", "Transfer", {}, {receiver, tokens, memo, notice, notice_state, notice_gas}},
    {"ft_withdraw",
     "FT Withdraw",
     {},
     {token, receiver, key("amount", Form::Amount, "Amount"), memo, message, storage, gas}},
    {"nft_withdraw",
     "NFT Withdraw",
     {},
     {token, receiver, key("token_id", Form::Text, "NFT Token Id"), memo, message, storage, gas}},
    {"mt_withdraw",
     "MT Withdraw",
     {},
     {token, receiver, key("token_ids", Form::TokenIds, "MT Token"), key("amounts", Form::Amounts, "Amount"), memo,
      message, storage, gas}},
    {"native_withdraw", "Native Withdraw", {}, {receiver, near}},
    {"storage_deposit",
     "Storage Deposit",
     {},
     {contract, account("deposit_for_account_id", "For Account", "deposit-for", Need::Required, "account_id"), near}},
    {"token_diff",
     "Token Diff",
     {},
     {key("diff", Form::Changes), memo, account("referral", "Referral", "referral", Need::Optional)}},
    {"set_auth_by_predecessor_id",
     "Set Auth By Predecessor Id",
     "this changes which callers the account authorizes, independently of its keys",
     {key("enabled", Form::Enabled, "Auth By Predecessor")}},
    {"auth_call",
     "Auth Call",
     "this calls the named contract with the signer's own authority, and the attached deposit is not refunded on "
     "failure",
     {contract, key("msg", Form::Text, "Message"),
      key("attached_deposit", Form::Near, "Attached Deposit", Need::OrZero),
      key("state_init", Form::StateInit, "State Init", Need::Optional), gas}},
    {"imt_mint", "IMT Mint", {}, {receiver, minted, memo, notice, notice_state, notice_gas}},
    {"imt_burn", "IMT Burn", {}, {account("minter_id", "Minter", "minter"), minted, memo}},
};

} // namespace

std::span<const IntentKind> intent_kinds()
{
    // The table lives as long as the program, so an intent may keep a pointer to its kind.
    return kinds;
}

std::span<const Key> IntentKind::used_keys() const
{
    // The first place without a name ends the list, so a gap would hide the keys behind it.
    // "transfer" uses six of the eight places; "mt_withdraw" fills them all, and the search then
    // stops at the end of the array.
    const auto end = std::ranges::find_if(keys, &std::string_view::empty, &Key::name);
    return {keys.begin(), end};
}

bool IntentKind::moves_tokens() const
{
    // Relies on the order of `Form`: the forms from `Amount` to `Changes` must stay together, and
    // a form added between them counts as tokens. `Near` stands before them, so "native_withdraw"
    // gives false.
    return std::ranges::any_of(used_keys(),
                               [](const Key& key) { return key.form >= Form::Amount && key.form <= Form::Changes; });
}

// Overwrites the contract in place, so a second call with the same signer changes nothing. The
// value under a `Minted` key must already be a list of amounts, or `std::get` throws.
void Intent::name_minter(const AccountId& signer)
{
    // "imt_burn" has this key; "imt_mint" doesn't, so there the signer is the minter.
    const auto* minter = find<AccountId>("minter_id");
    // Unused places have the default form `Text` and are passed over.
    for (std::size_t i = 0; i < values.size(); ++i)
        if (kind->keys[i].form == Form::Minted)
            for (auto& minted_amount : std::get<std::vector<TokenAmount>>(values[i]))
                minted_amount.token.contract = minter != nullptr ? *minter : signer;
}

std::vector<TokenAmount> Intent::token_amounts() const
{
    // No kind has more than one key for such a list, so the first one found is the whole answer.
    for (const auto& value : values)
        if (const auto* amounts = std::get_if<std::vector<TokenAmount>>(&value))
            return *amounts;

    const auto* contract_id = find<AccountId>("token");
    // Both are needed: "native_withdraw" and "storage_deposit" have an "amount" too, but no
    // "token", and add nothing here.
    if (const auto* amount = find<base::U128>("amount"); amount != nullptr && contract_id != nullptr)
        return {{{TokenStandard::Nep141, *contract_id, {}}, *amount}};
    std::vector<TokenAmount> out;
    const auto* ids = find<std::vector<std::string>>("token_ids");
    const auto* amounts = find<std::vector<base::U128>>("amounts");
    // Only "mt_withdraw" has "token_ids", and it requires "token" and "amounts" as well, which is
    // why those are used without a check of their own. Ids and amounts pair up by place: "a", "b"
    // with 5, 7 gives 5 of "a" and 7 of "b".
    for (std::size_t i = 0; ids != nullptr && i < std::min(ids->size(), amounts->size()); ++i)
        out.push_back({{TokenStandard::Nep245, *contract_id, (*ids)[i]}, (*amounts)[i]});
    return out;
}

// Follows the order of the kind's keys and keeps repeats: a transfer of two tokens of one contract
// gives the receiver, then that contract twice.
std::vector<Intent::Party> Intent::parties() const
{
    std::vector<Party> out;
    for (std::size_t i = 0; i < values.size(); ++i) {
        if (const auto* named = std::get_if<AccountId>(&values[i]))
            out.push_back({kind->keys[i].role, *named});
        // These contracts stand inside the amounts and not under a key of their own, so their role
        // is given here, the same as that of the key "token".
        if (const auto* amounts = std::get_if<std::vector<TokenAmount>>(&values[i]))
            for (const auto& amount : *amounts)
                out.push_back({"token", amount.token.contract});
    }
    return out;
}

} // namespace quorvant_intents
