/*
 * Turns the text that a wallet is asked to sign into a NearTransaction by trying three readings in
 * turn: an encoded borsh transaction, a DefusePayload envelope and a NEP-413 message. The first
 * that succeeds wins, and if none does, the error gives the reason of each. Both JSON readings
 * also fail on keys that aren't declared.
 */
#include "quorvant_near/transaction.h"

#include "base/log.h"
#include "base/result.h"
#include "base/text.h"
#include "quorvant/encodings.h"
#include "quorvant_intents/strict.h"

#include <fmt/format.h>

namespace quorvant_near
{
namespace
{

using quorvant_intents::DefusePayload;
using quorvant_intents::Nep413Payload;
using quorvant_intents::strict::require_declared_keys;

template<class T>
using Reading = std::expected<T, std::string>; // or why the text can't be read as one

Reading<primitives::Transaction> read_unsigned(base::ByteView bytes)
{
    auto transaction = TRY(base::packed::read<primitives::Transaction>(bytes, primitives::borsh));
    // The reader in primitives does know ML-DSA-65 keys. They are refused here instead, with the
    // words that it uses for a type number outside its table.
    if (has_ml_dsa_key(transaction))
        return std::unexpected("unknown key type '2'");
    return transaction;
}

Reading<primitives::Transaction> read_transaction(std::string_view text, const NearParseOptions& options)
{
    const auto bytes = quorvant::encodings::decode(text);
    if (!bytes)
        return std::unexpected("input is not hex or base64");
    auto transaction = read_unsigned(*bytes);
    // An unsigned reading must use up the input, so a signature at the end makes it fail. Only
    // then, and only if the option is set, are the same bytes read again as a signed transaction.
    if (transaction || !options.allow_signed_transactions)
        return transaction;
    auto with_signature = base::packed::read<primitives::SignedTransaction>(*bytes, primitives::borsh);
    if (!with_signature)
        return std::unexpected(fmt::format("unsigned={}, signed={}", transaction.error(), with_signature.error()));
    base::log::write(base::log::Level::Warn, "accepted a signed NEAR transaction and discarded its signature; "
                                             "allow_signed_transactions is a developer-only setting");
    return std::move(with_signature->transaction);
}

Reading<DefusePayload> read_envelope(std::string_view text)
{
    auto payload = TRY(DefusePayload::parse(text));
    TRY(require_declared_keys(text, quorvant_intents::defuse_payload_keys));
    return payload;
}

// Refuses a message that was meant to carry intents but can't be read as such, or says more than is shown of it.
Reading<void> check_nep413_intents(const Nep413Payload& payload)
{
    // Failing to parse as intents is no error by itself, since a NEP-413 message may hold ordinary
    // text. It becomes one only if the text looks like intents, which would otherwise pass for
    // such a message.
    if (const auto intents = payload.intents(); !intents) {
        if (quorvant_intents::strict::looks_like_intents(payload.message))
            return std::unexpected("malformed intents in NEP-413 message: " + intents.error());
        return {};
    }
    // Only a message whose intents could be read gets here; now its keys must all be declared,
    // too.
    if (const auto declared = require_declared_keys(payload.message, quorvant_intents::intents_content_keys); !declared)
        return std::unexpected("the intents in this NEP-413 message carry " + declared.error());
    return {};
}

Reading<Nep413Payload> read_nep413(std::string_view text)
{
    auto payload = TRY(Nep413Payload::parse(text));
    TRY(require_declared_keys(text, quorvant_intents::nep413_keys));
    // The keys checked above are those of the outer JSON. The message within it is a text of its
    // own and needs its own check.
    TRY(check_nep413_intents(payload));
    return payload;
}

} // namespace

std::expected<NearTransaction, quorvant::TransactionParseError> NearTransaction::from_string(std::string_view text)
{
    // Empty options stand for the defaults, so signed transactions are refused.
    return from_string_with_options(text, {});
}

std::expected<NearTransaction, quorvant::TransactionParseError>
NearTransaction::from_string_with_options(std::string_view text, std::optional<NearParseOptions> options)
{
    text = base::trim(text);
    auto transaction = read_transaction(text, options.value_or(NearParseOptions()));
    if (transaction)
        return NearTransaction{*std::move(transaction)};
    // JSON begins with a brace, which belongs to neither the hex nor the base64 alphabet, so
    // trying the transaction first doesn't take an envelope for one.
    auto envelope = read_envelope(text);
    if (envelope)
        return NearTransaction{*std::move(envelope)};
    auto nep413 = read_nep413(text);
    if (nep413)
        return NearTransaction{*std::move(nep413)};
    // Each failed reading is still at hand, because the reason that matters depends on which form
    // the sender meant.
    return std::unexpected(quorvant::TransactionParseError{
        quorvant::TransactionParseError::Kind::DecodeError,
        fmt::format("input is neither a NEAR borsh transaction, a DefusePayload JSON envelope, nor a NEP-413 message "
                    "envelope: {}; nep413 decode: {}; near borsh decode: {}",
                    envelope.error(), nep413.error(), transaction.error())});
}

} // namespace quorvant_near
