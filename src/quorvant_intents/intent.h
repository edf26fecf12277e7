#pragma once

#include "base/bytes.h"
#include "base/json.h"
#include "quorvant_intents/account.h"
#include "quorvant_intents/curve.h"
#include "quorvant_intents/token_id.h"

#include <array>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

// The intents: what an account may ask the verifier to do with the balance that it holds there.
namespace quorvant_intents
{

// What stands under a key of an intent, and how it is shown.
enum class Form : std::uint8_t {
    PublicKey,
    Account,
    Text,
    Memo,      // a text that isn't shown when it is empty
    Message,   // a text that the receiver is called with, even when it is empty
    Enabled,   // a boolean
    Near,      // an amount of NEAR
    Gas,       // not shown
    Amount,    // of the token whose contract stands under "token"
    TokenIds,  // within that contract, each with one of the amounts
    Amounts,   // shown with the tokens
    Tokens,    // amounts by token
    Minted,    // amounts by the text that tells the tokens of one minter apart
    Changes,   // amounts by token, negative for those that are given away
    StateInit, // the first state of an account that may have to be created
};

enum class Need : std::uint8_t {
    Required,
    Optional,
    OrZero,       // may be left out, but not be null
    Notification, // the verifier drops all of these in silence when one of them is unreadable or "msg" is missing
};

struct Key {
    std::string_view name;
    Form form = Form::Text;
    std::string_view label = {};
    std::string_view role = {}; // what the account under this key is to the intent
    Need need = Need::Required;
    std::string_view alias = {};
};

struct IntentKind {
    std::string_view name;    // in JSON
    std::string_view title;   // for people
    std::string_view warning; // why it needs a second look
    std::array<Key, 8> keys;  // in the order in which they are shown; unused places have no name

    std::span<const Key> used_keys() const;

    // Whether it moves tokens, whose symbols and decimals are needed to show the amounts.
    bool moves_tokens() const;
};

std::span<const IntentKind> intent_kinds();

struct TokenAmount {
    TokenId token;
    base::U128 amount = 0;
    bool is_given = false; // in a change: whether the signer pays it
    auto operator<=>(const TokenAmount&) const = default;
};

// As the verifier would write it, in whichever of the verifier's two forms it was given.
struct StateInit {
    base::json::Boxed json;
};

struct Intent {
    using Value = std::variant<std::monostate, bool, base::U128, std::string, AccountId, PublicKey, StateInit,
                               std::vector<std::string>, std::vector<base::U128>, std::vector<TokenAmount>>;

    const IntentKind* kind = nullptr;
    std::array<Value, 8> values = {}; // one for each of the kind's keys

    template<class T>
    const T* find(std::string_view key) const
    {
        for (std::size_t i = 0; i < values.size(); ++i)
            if (kind->keys[i].name == key)
                return std::get_if<T>(&values[i]);
        return nullptr;
    }

    // Adds the minter to the ids of tokens that are minted or burned: the one that the intent names, or else the
    // signer.
    void name_minter(const AccountId& signer);

    // The tokens that it moves, with their whole ids.
    std::vector<TokenAmount> token_amounts() const;

    // All accounts that the intent names, each with its role.
    struct Party {
        std::string_view role;
        AccountId account;
    };
    std::vector<Party> parties() const;
};

} // namespace quorvant_intents
