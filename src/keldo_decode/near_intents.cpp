/*
 * Holds the rules for NEAR Intents that the NEP-413 and transaction decoders rely on. One part
 * compares the raw JSON of a message with the intents parsed from it and refuses what the parsed
 * form would leave out. Another judges parsed intents: analyze collects rows and flags for them,
 * and concern tells how far an intent can be understood. Small helpers put networks, nonces,
 * durations and foreign text into words for rows and refusals.
 */
#include "keldo_decode/near_intents.h"

#include "base/decimal.h"
#include "base/hex.h"
#include "base/text.h"
#include "quorvant_intents/tokens.h"

#include <algorithm>

#include <fmt/format.h>
#include <fmt/ranges.h>
#include <nlohmann/json.hpp>

namespace keldo_decode::near_intents
{
namespace
{

using base::U128;
using base::json::Value;
using quorvant_intents::AccountId;
using quorvant_intents::IntentKind;
using quorvant_intents::Need;
using quorvant_intents::PublicKey;
using quorvant_intents::StateInit;
using review::Completeness;
using review::FlagLevel;

std::string_view network_name(SettlementNetwork network)
{
    return network == SettlementNetwork::Mainnet ? "NEAR Mainnet" : "NEAR Testnet";
}

Result<void> only_keys(const Value& object, const std::vector<std::string_view>& declared, std::string_view name)
{
    // Collects the undeclared keys first, so that one refusal names them together.
    std::vector<std::string> others;
    for (const auto& [key, content] : object.items())
        if (std::ranges::find(declared, key) == declared.end())
            others.push_back(key);
    if (!others.empty())
        return malformed(fmt::format("{} carries fields it does not declare: {}", name, fmt::join(others, ", ")));
    return {};
}

// An explicit null counts as absent: {"msg": null} holds no msg.
bool holds(const Value& object, std::string_view key)
{
    const auto found = object.find(key);
    return found != object.end() && !found->is_null();
}

// Nothing for the verifier's newest intents ("imt_…"), which people don't sign yet.
const IntentKind* find_kind(std::string_view name)
{
    const auto kinds = quorvant_intents::intent_kinds();
    const auto kind = std::ranges::find(kinds, name, &IntentKind::name);
    // Null for an unknown name as well as for the "imt_" ones; check_intent turns both into a
    // refusal.
    return kind == kinds.end() || name.starts_with("imt_") ? nullptr : &*kind;
}

// Refuses a notification that the verifier would drop in silence, and a state that says more than is understood.
Result<void> check_notification(const Value& given, const Intent& intent, std::string_view name)
{
    const auto keys = intent.kind->used_keys();
    // Only kinds with a key marked Need::Notification are held to this. With them, a min_gas or
    // state_init without a msg is refused, while one that is null passes.
    const bool may_notify = std::ranges::find(keys, Need::Notification, &quorvant_intents::Key::need) != keys.end();
    if (may_notify && intent.find<std::string>("msg") == nullptr &&
        (holds(given, "msg") || holds(given, "min_gas") || holds(given, "state_init")))
        return malformed(fmt::format("{}: notification fields without a notification", name));
    const auto* state = intent.find<StateInit>("state_init");
    // The JSON and the parsed intent must agree on whether there is a state at all.
    if ((state != nullptr) != holds(given, "state_init"))
        return malformed(fmt::format("{}: state_init mismatch", name));
    // Compared as whole JSON values, so an added field or another spelling of the same content is
    // enough to refuse.
    if (state != nullptr && !(state->json == given.at("state_init")))
        return malformed(fmt::format("{}: state_init carries undeclared fields or a non-canonical encoding", name));
    return {};
}

// The order of the checks matters. The kind can be looked up only in an object, the declared keys
// come from the kind, and check_notification counts on both having been settled.
Result<void> check_intent(const Value& given, const Intent& intent, std::string_view name)
{
    if (!given.is_object())
        return malformed(fmt::format("{} is not an object", name));
    const auto kind_name = given.find("intent");
    if (kind_name == given.end() || !kind_name->is_string())
        return malformed(fmt::format("{} has no kind", name));
    const auto* kind = find_kind(kind_name->get_ref<const std::string&>());
    if (kind == nullptr)
        return unsupported("intent kind " + base::quote(kind_name->get_ref<const std::string&>()));
    // "intent" itself is added by hand to the keys that the kind uses.
    std::vector<std::string_view> declared{"intent"};
    std::ranges::transform(kind->used_keys(), std::back_inserter(declared), &quorvant_intents::Key::name);
    TRY(only_keys(given, declared, name));
    return check_notification(given, intent, name);
}

// For a named account this is false even when the keys are equal, so the removal of its signing
// key is a warning and not a danger.
bool is_signing_key(const PublicKey& key, const Signer& signer)
{
    return signer.is_implicit && key.text() == signer.key;
}

// What is worth saying about one intent.
void analyze_intent(const Intent& intent, std::string_view prefix, const Signer& signer, Analysis& analysis)
{
    const auto row = [&](std::string_view label, std::string_view value) {
        analysis.rows.local(review::join(prefix, label), value);
    };
    const auto kind = intent.kind->name;
    const auto* key = intent.find<PublicKey>("public_key");
    // The order decides: adding is caught first, so the two branches after it get intents that
    // have a key but don't add one, and they are worded as removals. A new kind with a public_key
    // would need its own branch before them.
    if (kind == "add_public_key")
        analysis.danger(
            fmt::format("Adds key {}: permanent control of the whole intents balance until removed.", key->text()));
    else if (key != nullptr && is_signing_key(*key, signer))
        analysis.danger(fmt::format(
            "Removes {}, the signing key, from its own implicit account. Can lock the account out.", key->text()));
    else if (key != nullptr)
        analysis.warning(fmt::format("Removes key {}. Removing the last key locks the account out.", key->text()));
    if (const auto* enabled = intent.find<bool>("enabled"))
        analysis.warning(
            fmt::format("{} predecessor-id auth on the verifier, apart from keys.", *enabled ? "Enables" : "Disables"));
    if (kind == "auth_call")
        analysis.warning(fmt::format("auth_call to {} as this account. Effect not decoded. Deposit ({} yoctoNEAR) not "
                                     "refunded on failure.",
                                     intent.find<AccountId>("contract_id")->text,
                                     base::decimal(*intent.find<U128>("attached_deposit"))));

    // Only token_diff has two directions. One that gives 5 of a token and gets 7 of another makes
    // a "You send" and a "You receive" row, where other kinds say "Amount".
    const bool is_change = kind == "token_diff";
    for (const auto& [token, amount, is_given] : intent.token_amounts())
        row(!is_change ? "Amount"
            : is_given ? "You send"
                       : "You receive",
            fmt::format("{} base units of {}", base::decimal(amount), escaped(token.text())));
    // One Tgas is 10^12 gas, so 30,000,000,000,000 gas is 30 Tgas.
    if (const auto* gas = intent.find<U128>("min_gas"))
        row("Min gas",
            fmt::format("{} gas ({} Tgas)", base::decimal(*gas), quorvant_intents::tokens::format_units(*gas, 12)));
    analysis.rows.lower_to(concern(intent, signer));
}

} // namespace

// Hides the function of the same name in keldo_decode, so plain calls in this namespace get the
// "NEAR Intents message: " beginning. The outer one has to be named in full, or this would call
// itself.
std::unexpected<DecodeError> malformed(std::string_view text)
{
    return keldo_decode::malformed(fmt::format("NEAR Intents message: {}", text));
}

// The match is exact, so "Intents.near" is refused. The recipient is foreign text and is escaped
// before it goes into the refusal.
Result<SettlementNetwork> network_for(std::string_view recipient)
{
    if (recipient == "intents.near")
        return SettlementNetwork::Mainnet;
    if (recipient == "intents.testnet")
        return SettlementNetwork::Testnet;
    return unsupported(
        fmt::format("NEP-413 recipient \"{}\" is not intents.near or intents.testnet", escaped(recipient)));
}

Result<void> check_network(std::string_view role, std::string_view account, SettlementNetwork network)
{
    if (quorvant_intents::network::is_foreign(account, network))
        return refuse(DecodeError::Kind::WrongNetwork,
                      fmt::format("{} account {} is not on {}", role, account, network_name(network)));
    return {};
}

Result<void> check_declared_keys(const Value& message, const std::vector<Intent>& intents)
{
    if (!message.is_object())
        return malformed("not a JSON object");
    TRY(only_keys(message, {"signer_id", "deadline", "intents"}, "the message"));
    const auto given = message.find("intents");
    // Without the key there is nothing to compare. A null is not the same: it is refused below as
    // not a list.
    if (given == message.end())
        return {};
    if (!given->is_array())
        return malformed("intents is not a list");
    // The raw and the parsed intents are matched by position, so their counts must agree first.
    // Otherwise an intent that the parser dropped would go unseen.
    if (given->size() != intents.size())
        return malformed("intent count mismatch");
    for (std::size_t i = 0; i < intents.size(); ++i)
        TRY(check_intent(given->at(i), intents[i], fmt::format("intent {}", i + 1)));
    return {};
}

void Analysis::danger(std::string text)
{
    // The row comes first because the text is moved into the flag after it; the other way round,
    // the row could be empty.
    rows.gap("Danger", text);
    flags.push_back({std::move(text), FlagLevel::Danger});
}

// Makes a flag alone, without the row that danger adds.
void Analysis::warning(std::string text)
{
    flags.push_back({std::move(text), FlagLevel::Warning});
}

Completeness concern(const Intent& intent, const Signer& signer)
{
    // Key changes are looked at before the msg, so Undecoded wins over Partial. Removing some
    // other key stays Complete, though analyze_intent warns of it.
    const auto* key = intent.find<PublicKey>("public_key");
    if (key != nullptr && (intent.kind->name == "add_public_key" || is_signing_key(*key, signer)))
        return Completeness::Undecoded;
    // With a message, the receiver is called, and what that does isn't known here.
    return intent.find<std::string>("msg") != nullptr ? Completeness::Partial : Completeness::Complete;
}

Analysis analyze(const std::vector<Intent>& intents, const Signer& signer)
{
    Analysis analysis;
    // Counts from 1, as the refusals of check_declared_keys do, so both mean the same intent by a
    // number.
    for (std::size_t i = 0; i < intents.size(); ++i)
        analyze_intent(intents[i], fmt::format("Intent {}", i + 1), signer, analysis);
    return analysis;
}

Result<std::string> nonce_row(const base::ByteArray<32>& nonce, const Timestamp& deadline, std::int64_t now)
{
    constexpr base::ByteArray<5> prefix{0x56, 0x28, 0xf6, 0xc6, 0}; // and the first version
    const base::ByteView bytes(nonce);
    // In a versioned nonce, bytes 0 to 4 are this prefix, 5 to 8 the salt and 9 to 16 the
    // deadline. A nonce that begins otherwise has no deadline to check and is "legacy".
    if (!base::equal(bytes.first(prefix.size()), prefix))
        return "legacy";
    // Nanoseconds, little-endian: 00 ca 9a 3b 00 00 00 00 is 1,000,000,000, one second.
    const auto end = Timestamp::from_nanoseconds(
        static_cast<std::int64_t>(base::read_little_endian<std::uint64_t>(bytes.subspan(9, 8))));
    // The nonce must last at least as long as the intent; equal deadlines pass.
    if (end < deadline)
        return unsupported("the intent deadline is after the versioned nonce's deadline");
    // An end within the current second still passes.
    if (end.seconds < now)
        return unsupported("the versioned nonce has expired");
    return fmt::format("v1, salt {}, valid until {}", base::hex(bytes.subspan(5, 4)), end.text());
}

std::string escaped(std::string_view text)
{
    std::string out;
    while (!text.empty()) {
        // Also shortens `text` by what it takes, which is what ends the loop.
        const auto character = base::take_character(text);
        if (character == '\\')
            out += "\\\\";
        else if (character >= ' ' && character <= '~')
            out += static_cast<char>(character);
        else
            out += fmt::format("\\u{{{:x}}}", static_cast<std::uint32_t>(character));
    }
    return out;
}

// Leftover seconds are dropped: 95,459 gives "26 hours 30 minutes", and 7,200 just "2 hours".
std::string duration(std::int64_t seconds)
{
    const auto hours = fmt::format("{} hours", seconds / 3600);
    const auto minutes = seconds % 3600 / 60;
    return minutes == 0 ? hours : fmt::format("{} {} minutes", hours, minutes);
}

} // namespace keldo_decode::near_intents
