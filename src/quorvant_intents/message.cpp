/*
 * Describes how the signed messages look in JSON and brings them to one shape, the DefusePayload.
 * That message has the signer, the intents, the verifier and the nonce in a single object, whereas
 * a NEP-413 envelope holds the content as text in `message` and names the verifier as `recipient`.
 * `Nep413Payload::parse` reads the envelope alone; `intents` then parses the text inside it.
 */
#include "quorvant_intents/message.h"

#include "base/packed.h"
#include "quorvant_intents/json_values.h"

#include <fmt/format.h>

namespace quorvant_intents
{
namespace
{

namespace json = base::json;

constexpr json::Field content_fields[] = {
    json::readable<&IntentsContent::signer_id>("signer_id"),
    json::readable<&IntentsContent::deadline>("deadline"),
    json::readable<&IntentsContent::intents>("intents", false),
};

constexpr json::Field payload_fields[] = {
    json::flattened<&DefusePayload::content>(),
    json::readable<&DefusePayload::verifying_contract>("verifying_contract"),
    json::readable<&DefusePayload::nonce>("nonce"),
};

constexpr json::Field nep413_fields[] = {
    json::readable<&Nep413Payload::message>("message"),
    json::readable<&Nep413Payload::nonce>("nonce"),
    json::readable<&Nep413Payload::recipient>("recipient"),
    json::readable<&Nep413Payload::callback_url>("callbackUrl"),
};

// Tokens that are minted belong to the signer, who is named outside of the intent.
DefusePayload with_minter(DefusePayload payload)
{
    for (auto& intent : payload.content.intents)
        intent.name_minter(payload.content.signer_id);
    return payload;
}

} // namespace

// constinit has the records ready before any code runs, so no static initializer can meet them
// unfinished.
constinit const json::Record IntentsContent::record{"IntentsContent", content_fields, true};
constinit const json::Record DefusePayload::record{"DefusePayload", payload_fields, true};
constinit const json::Record Nep413Payload::record{"Nep413Payload", nep413_fields, true};

std::expected<DefusePayload, std::string> DefusePayload::parse(std::string_view text, json::Repeats repeats)
{
    return with_minter(TRY(json::from_text<DefusePayload>(text, repeats)));
}

std::expected<Nep413Payload, std::string> Nep413Payload::parse(std::string_view text)
{
    return json::from_text<Nep413Payload>(text);
}

std::expected<DefusePayload, std::string> Nep413Payload::intents(json::Repeats repeats) const
{
    auto content = TRY(json::from_text<IntentsContent>(message, repeats));
    auto verifier = AccountId::parse(recipient);
    if (!verifier)
        return std::unexpected(fmt::format("invalid value: the recipient is no AccountId: {}", verifier.error()));
    // The nonce comes from the envelope, since the content has none of its own.
    return with_minter({std::move(content), *std::move(verifier), nonce});
}

base::Bytes Nep413Payload::signed_bytes() const
{
    // 2^31 + 413 = 2147484061, the prefix by which NEP-413 keeps a signed message from passing for
    // a transaction.
    constexpr std::uint32_t tag = (1U << 31) + 413;
    base::packed::Writer writer(base::packed::borsh);
    // Borsh writes no field names, so the order here is part of what is signed; another order
    // gives other bytes and no signature would match.
    writer.put(tag).put(message).put(nonce.bytes).put(recipient).put(callback_url);
    return writer.take();
}

} // namespace quorvant_intents
