/*
 * Turns the JSON argument of an `execute_intents` call into signed payloads. The table of
 * standards steers the reading: `read_json` looks up the row that the object's `standard` names,
 * and that row decides how signature and key are checked and where the text and its extra data are
 * found. Values are moved out of the parsed object as they are read, so a member can be taken only
 * once.
 */
#include "quorvant_intents/signed_payload.h"

#include "base/base64.h"
#include "quorvant_intents/json_values.h"

#include <algorithm>
#include <charconv>

#include <fmt/format.h>

namespace quorvant_intents
{
namespace
{

using namespace base::json;
using Content = Standard::Content;
using Hash = Standard::Hash;

// The `\x19` stands in a literal of its own because a hex escape runs on while hex digits follow,
// and the `E` of `Ethereum` is one. The curve is binding except for `webauthn`, where it is a
// default.
constexpr Standard standards[] = {
    {"nep413", Curve::Ed25519, Hash::Sha256, Content::Nep413},
    {"erc191", Curve::Secp256k1, Hash::Keccak256, Content::Text,
     "\x19"
     "Ethereum Signed Message:\n",
     true},
    {"tip191", Curve::Secp256k1, Hash::Keccak256, Content::Text,
     "\x19"
     "TRON Signed Message:\n",
     true},
    {"raw_ed25519", Curve::Ed25519, Hash::None},
    {"webauthn", Curve::Ed25519, Hash::None, Content::WebAuthn},
    {"ton_connect", Curve::Ed25519, Hash::Sha256, Content::TonConnect},
    {"sep53", Curve::Ed25519, Hash::Sha256, Content::Text, "Stellar Signed Message:\n"},
};

// The value under one of a key's two names.
template<class T = std::string>
Result<T> member(Value& object, std::string_view name, std::string_view other = {})
{
    auto& members = object.get_ref<Value::object_t&>();
    // If an object has both names, the entry that comes first wins. An empty `other` is left out
    // of the comparison, or an empty key would match it.
    const auto found = std::ranges::find_if(
        members, [&](const auto& entry) { return entry.first == name || (!other.empty() && entry.first == other); });
    if (found == members.end())
        return refuse(fmt::format("missing field `{}`", name));
    return within(static_cast<std::size_t>(found - members.begin()), read<T>(std::move(found->second)));
}

// A key or a signature. Only passkeys may be of another curve than their standard's usual one.
template<class T>
Result<T> keyed_member(Value& object, std::string_view name, const Standard& standard)
{
    auto parsed = T::parse(TRY(member(object, name)), standard.curve);
    if (!parsed)
        return refuse(fmt::format("{}: {}", name, parsed.error()));
    // An `erc191` object whose signature parses as Ed25519, for instance, is refused here.
    if (parsed->curve != standard.curve && standard.content != Content::WebAuthn)
        return refuse(fmt::format("{}: {} has another curve", name, standard.name));
    return *std::move(parsed);
}

Result<WebAuthnAssertion> read_assertion(Value& object)
{
    auto encoded = TRY(member(object, "authenticator_data", "authenticatorData"));
    auto authenticator_data = base::unbase64url(encoded);
    if (!authenticator_data)
        return refuse("authenticator_data: expected base64url");
    return WebAuthnAssertion{*std::move(authenticator_data), TRY(member(object, "client_data_json", "clientDataJSON"))};
}

// A time in RFC 3339, or its seconds as a number or in digits.
Result<std::int64_t> read_timestamp(Value&& value)
{
    if (value.is_number_integer())
        return value.get<std::int64_t>();
    const auto text = TRY(read_text(std::move(value)));
    if (const auto moment = Timestamp::parse(text))
        return moment->seconds;
    std::int64_t seconds = 0;
    const auto* const end = text.data() + text.size();
    // The pointer has to be at the end, which rules out `12x`, and the error code has to be empty,
    // which rules out an empty text and a number too large for 64 bits.
    if (std::from_chars(text.data(), end, seconds) != std::from_chars_result{end, std::errc{}})
        return refuse("expected a time such as 2030-01-01T00:00:00Z, or in seconds");
    return seconds;
}

Result<void> read_ton_connect(Value& object, SignedPayload& out)
{
    constexpr std::string_view types[] = {"text", "binary"};
    auto payload = TRY(member<Value>(object, "payload"));
    // `read_choice` gives the index in `types`, so 0 means `text`. The order of that array decides
    // which key is read next and what `is_text` records.
    const bool is_text = TRY(read_choice(payload, {"type", types})) == 0;
    out.text = TRY(member(payload, is_text ? "text" : "bytes"));
    TonConnectData data{TRY(member(object, "address")), TRY(member(object, "domain")), 0, is_text};
    data.timestamp = TRY(read_timestamp(TRY(member<Value>(object, "timestamp"))));
    out.more = std::move(data);
    return {};
}

Result<void> read_content(Value& object, SignedPayload& out)
{
    switch (out.standard->content) {
    case Content::Nep413: {
        auto payload = TRY(member<Nep413Payload>(object, "payload"));
        // Copied and not moved, since `more` keeps the whole payload with its message. The early
        // return is needed too: `payload` has already been moved out of the object.
        out.text = payload.message;
        out.more = std::move(payload);
        return {};
    }
    case Content::TonConnect:
        return read_ton_connect(object, out);
    case Content::WebAuthn:
        out.more = TRY(read_assertion(object));
        break;
    case Content::Text:
        break;
    }
    out.text = TRY(member(object, "payload"));
    return {};
}

constexpr Field args_fields[] = {readable<&args::ExecuteIntentsArgs::signed_payloads>("signed")};

} // namespace

Result<void> read_json(Value&& value, SignedPayload& out)
{
    // Built once, in the order of the table, so that the index from `read_choice` is also the row
    // in `standards`.
    static const auto names = [] {
        std::vector<std::string_view> all;
        std::ranges::transform(standards, std::back_inserter(all), &Standard::name);
        return all;
    }();
    out.standard = &standards[TRY(read_choice(value, {"standard", names}))];
    out.signature = TRY(keyed_member<Signature>(value, "signature", *out.standard));
    // For a secp256k1 standard a `public_key` in the object is not read, and the optional stays
    // empty.
    if (out.standard->curve != Curve::Secp256k1)
        out.public_key = TRY(keyed_member<PublicKey>(value, "public_key", *out.standard));
    return read_content(value, out);
}

namespace args
{

constinit const Record ExecuteIntentsArgs::record{"ExecuteIntentsArgs", args_fields};

std::expected<ExecuteIntentsArgs, std::string> decode_args(base::ByteView json)
{
    return from_text<ExecuteIntentsArgs>(base::text_of(json));
}

} // namespace args
} // namespace quorvant_intents
