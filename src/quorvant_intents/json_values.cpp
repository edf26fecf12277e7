/*
 * Reads JSON values of the intents into typed values and refuses with a reason what doesn't fit.
 * For an intent, its `read_json` picks the kind, `read_key` finds each key that the kind uses, and
 * `read_value` chooses a reader by the key's form. Most readers of texts go through
 * `read_text_as`, which joins reading a string with a parser. Values are moved out of the JSON on
 * the way, so a member shouldn't be read again after its reader has run.
 */
#include "quorvant_intents/json_values.h"

#include "base/base64.h"
#include "base/decimal.h"

#include <algorithm>
#include <limits>

#include <fmt/format.h>

namespace quorvant_intents
{
namespace
{

using namespace base::json;
using base::U128;

// Reads a text that `parse` takes or refuses with a reason.
auto read_text_as(Value&& value, auto&& parse) -> Result<typename decltype(parse(""))::value_type>
{
    // The result type comes from the type that `parse` returns, so a new parser fits if it gives a
    // std::expected with a text as its error.
    auto parsed = parse(TRY(read_text(std::move(value))));
    if (!parsed)
        return refuse(std::move(parsed).error());
    return *std::move(parsed);
}

std::expected<U128, std::string> parse_amount(std::string_view text)
{
    // Only one plus is dropped: "+5" is read as 5, while "++5" still has a sign when the digits
    // are read.
    if (text.starts_with('+'))
        text.remove_prefix(1);
    const auto amount = base::u128_from_decimal(text);
    if (!amount)
        return std::unexpected("expected an amount in decimal digits, below 2^128");
    return *amount;
}

std::expected<U128, std::string> parse_gas(std::string_view text)
{
    const auto gas = parse_amount(text);
    // Gas stays a U128 although it must fit 64 bits, so 18446744073709551615 is the largest that
    // passes. The test for a failed parse has to come first, as `*gas` is read after it.
    if (!gas || *gas > std::numeric_limits<std::uint64_t>::max())
        return std::unexpected("expected gas in decimal digits, below 2^64");
    return *gas;
}

// The size and the sign of a change are kept apart, because U128 has no sign.
struct Change {
    U128 amount;
    bool is_negative;
};

// A negative change can be larger by one than a positive one, as in any signed number.
std::expected<Change, std::string> parse_change(std::string_view text)
{
    const bool is_negative = text.starts_with('-');
    // Skips one sign of either sort: "-5" gives the digits "5" with `is_negative` set, "+5" the
    // same digits without it.
    const auto amount = base::u128_from_decimal(text.substr(is_negative || text.starts_with('+') ? 1 : 0));
    // 2^127 for a negative change and 2^127 - 1 for a positive one.
    const auto largest = (U128{1} << 127) - (is_negative ? 0 : 1);
    if (!amount || *amount > largest)
        return std::unexpected("expected a signed amount in decimal digits, within 128 bits");
    return Change{*amount, is_negative};
}

// Wraps the result of a typed reader in the variant that `Intent` stores, and hands an error on
// unchanged.
Result<Intent::Value> as_value(auto&& result)
{
    if (!result)
        return std::unexpected(std::move(result).error());
    return Intent::Value(*std::forward<decltype(result)>(result));
}

// Amounts by token, in the order of the tokens.
Result<std::vector<TokenAmount>> read_tokens(Value&& value, auto&& parse_token, auto&& read_amount)
{
    std::vector<TokenAmount> out;
    std::size_t position = 0;
    for (auto& [name, amount] : TRY(read_map(std::move(value)))) {
        // `parse_token` decides what a member's name means: a whole token id, or only the item of
        // a token that is being minted.
        auto token = parse_token(name);
        if (!token)
            return within<std::vector<TokenAmount>>(position, refuse(std::move(token).error()));
        auto entry = TRY(within(position, read_amount(std::move(amount))));
        // The amount readers leave the token blank, since they see only the member's value; it is
        // filled in here.
        entry.token = *std::move(token);
        out.push_back(std::move(entry));
        ++position;
    }
    // The order in which the JSON lists the tokens doesn't carry over to what is shown.
    std::ranges::sort(out, {}, &TokenAmount::token);
    return out;
}

Result<TokenAmount> read_amount(Value&& value)
{
    return TokenAmount{{}, TRY(read_text_as(std::move(value), parse_amount))};
}

Result<TokenAmount> read_change(Value&& value)
{
    const auto change = TRY(read_text_as(std::move(value), parse_change));
    // The sign travels as the flag beside the amount: "-5" becomes an amount of 5 with the flag
    // set.
    return TokenAmount{{}, change.amount, change.is_negative};
}

// The minter is still missing; `Intent::name_minter` adds it.
std::expected<TokenId, std::string> minted_token(const std::string& item)
{
    // Cannot fail; it returns an expected only to fit the `parse_token` of `read_tokens`.
    return TokenId{TokenStandard::Imt, {}, item};
}

Result<std::vector<U128>> read_amounts(Value&& value)
{
    std::vector<U128> amounts;
    // One amount is added per item, so the size so far is also the index of the item being read.
    for (auto& item : TRY(read_list(std::move(value))))
        amounts.push_back(TRY(within(amounts.size(), read_text_as(std::move(item), parse_amount))));
    return amounts;
}

// Decodes and encodes again, so that different spellings of the same bytes end up as one text.
std::expected<std::string, std::string> normalize_base64(std::string_view text)
{
    const auto bytes = base::unbase64(text);
    if (!bytes)
        return std::unexpected("expected base64");
    return base::base64(*bytes);
}

// The code and the data of the account, without what the verifier passes over.
Result<Value> read_state(Value&& value)
{
    constexpr std::string_view code_kinds[] = {"hash", "account_id"};
    auto members = TRY(read_map(std::move(value)));
    const auto code = members.find("code");
    const auto data = members.find("data");
    // Both members are required; when both are missing, the error names `code`.
    if (code == members.end() || data == members.end())
        return refuse(fmt::format("missing field `{}`", code == members.end() ? "code" : "data"));
    // The result is an index into `code_kinds`. Only "account_id", at index 1, must parse as an
    // account; a hash is kept as the text it came as.
    const auto kind = TRY(read_choice(code->second, {{}, code_kinds}));
    auto& identifier = *code->second.begin();
    const auto named = kind == 1 ? TRY(read_text_as(std::move(identifier), AccountId::parse)).text
                                 : TRY(read_text(std::move(identifier)));
    auto entries = Value::object();
    for (auto& [name, content] : TRY(read_map(std::move(data->second)))) {
        const auto normalized = normalize_base64(name);
        if (!normalized)
            return refuse(normalized.error());
        // Keys are stored in normalized form, so a later key that decodes to the same bytes
        // replaces the earlier one.
        entries[*normalized] = TRY(read_text_as(std::move(content), normalize_base64));
    }
    return Value{{"code", {{code_kinds[kind], named}}}, {"data", std::move(entries)}};
}

// The released verifier writes {"version": "v1", …}, newer ones {"V1": {…}}.
Result<StateInit> read_state_init(Value&& value)
{
    if (value.is_object() && value.contains("V1"))
        return StateInit{Value{{"V1", TRY(read_state(std::move(value["V1"])))}}};
    constexpr std::string_view versions[] = {"v1"};
    // Only looks at the value and doesn't move it, because `read_state` still needs its members
    // below.
    TRY(read_choice(value, {"version", versions}));
    Value out{{"version", "v1"}};
    // `read_state` returns just `code` and `data`, which is why the version was put into `out`
    // beforehand.
    out.update(TRY(read_state(std::move(value))));
    return StateInit{std::move(out)};
}

// Several forms share one type, such as Near, Amount and Gas, so later code must look at the key's
// form to tell them apart.
Result<Intent::Value> read_value(Form form, Value&& value)
{
    switch (form) {
    case Form::PublicKey:
        return as_value(read_text_as(std::move(value), [](std::string_view text) { return PublicKey::parse(text); }));
    case Form::Account:
        return as_value(read_text_as(std::move(value), AccountId::parse));
    case Form::Text:
    case Form::Memo:
    case Form::Message:
        return as_value(read_text(std::move(value)));
    case Form::Enabled:
        return as_value(read_boolean(value));
    case Form::Near:
    case Form::Amount:
        return as_value(read_text_as(std::move(value), parse_amount));
    case Form::Gas:
        return as_value(read_text_as(std::move(value), parse_gas));
    case Form::TokenIds:
        return as_value(read<std::vector<std::string>>(std::move(value)));
    case Form::Amounts:
        return as_value(read_amounts(std::move(value)));
    case Form::Tokens:
        return as_value(read_tokens(std::move(value), TokenId::parse, read_amount));
    case Form::Minted:
        return as_value(read_tokens(std::move(value), minted_token, read_amount));
    case Form::Changes:
        return as_value(read_tokens(std::move(value), TokenId::parse, read_change));
    case Form::StateInit:
        return as_value(read_state_init(std::move(value)));
    }
    // The switch has no default, which lets compilers warn when a new form lacks a case.
    return refuse("unknown form");
}

// Where a key stands among the members; at their end when it is absent.
Result<std::size_t> find_key(const Value::object_t& members, const Key& key)
{
    const auto place = [&](std::string_view name) {
        return static_cast<std::size_t>(std::ranges::find(members, name, &Value::object_t::value_type::first) -
                                        members.begin());
    };
    const auto found = place(key.name);
    const auto other = key.alias.empty() ? members.size() : place(key.alias);
    // A key given under both its name and its alias counts as repeated, and the error is placed at
    // the alias.
    if (found != members.size() && other != members.size())
        return within<std::size_t>(other, refuse(fmt::format("duplicate field `{}`", key.name)));
    // An absent name has the place `members.size()`, so the smaller place is the one that exists.
    // With 5 members, no name and the alias at 2, min(5, 2) gives 2; with neither it gives 5.
    return std::min(found, other);
}

Result<Intent::Value> read_key(Value::object_t& members, const Key& key)
{
    const auto place = TRY(find_key(members, key));
    if (place == members.size()) {
        if (key.need == Need::Required)
            return refuse(fmt::format("missing field `{}`", key.name));
        // An absent key that isn't required gives zero for OrZero, and otherwise the empty value,
        // for which no row is shown.
        return key.need == Need::OrZero ? Intent::Value(U128{0}) : Intent::Value();
    }
    auto& value = members.data()[place].second;
    // Null counts as absent for these two needs only; for the others it goes to the reader of the
    // form like any other value.
    if (value.is_null() && (key.need == Need::Optional || key.need == Need::Notification))
        return Intent::Value();
    return within(place, read_value(key.form, std::move(value)));
}

} // namespace

Result<void> read_json(Value&& value, AccountId& out)
{
    out = TRY(read_text_as(std::move(value), AccountId::parse));
    return {};
}

Result<void> read_json(Value&& value, Timestamp& out)
{
    const auto moment = Timestamp::parse(TRY(read_text(std::move(value))));
    if (!moment)
        return refuse("expected a time such as 2030-01-01T00:00:00Z");
    out = *moment;
    return {};
}

Result<void> read_json(Value&& value, Nonce& out)
{
    const auto bytes = base::unbase64(TRY(read_text(std::move(value))));
    // Both bad base64 and a wrong length end up as nullopt, so they share one error.
    const auto nonce = bytes ? base::exact<32>(*bytes) : std::nullopt;
    if (!nonce)
        return refuse("expected 32 bytes in base64");
    out.bytes = *nonce;
    return {};
}

Result<void> read_json(Value&& value, Intent& out)
{
    // Built once, in the order of `intent_kinds()`, so that the index from `read_choice` fits both
    // lists. `out.kind` points into that table and stays valid only as long as the table does.
    static const auto names = [] {
        std::vector<std::string_view> all;
        for (const auto& kind : intent_kinds())
            all.push_back(kind.name);
        return all;
    }();
    out.kind = &intent_kinds()[TRY(read_choice(value, {"intent", names}))];
    auto& members = value.get_ref<Value::object_t&>();
    const auto keys = out.kind->used_keys();
    // The Notification keys stand or fall together. Should one of them be unreadable, the intent
    // is still accepted, but the values of all of them are cleared, even those that were read
    // well.
    bool notifies = true;
    for (std::size_t i = 0; i < keys.size(); ++i) {
        auto read = read_key(members, keys[i]);
        const bool may_fail = keys[i].need == Need::Notification;
        notifies &= !may_fail || read.has_value();
        // `values[i]` belongs to `keys[i]`; rendering relies on the same pairing.
        if (read)
            out.values[i] = *std::move(read);
        else if (!may_fail)
            return std::unexpected(std::move(read).error());
    }
    // Has to wait until the loop has filled the values. Without a "msg" there is nothing to notify
    // with, so the other Notification values go too.
    notifies &= out.find<std::string>("msg") != nullptr;
    for (std::size_t i = 0; i < keys.size() && !notifies; ++i)
        if (keys[i].need == Need::Notification)
            out.values[i] = std::monostate();
    return {};
}

} // namespace quorvant_intents
