/*
 * Decodes a NEP-413 message that carries NEAR Intents, for signing with an Ed25519 key. read turns
 * the JSON payload into a Document and does most of the refusing: size, network, undeclared
 * fields, signer, deadline and nonce. sign and show then work from that Document, so what is
 * hashed and what is shown come from the same parsed payload. The clock travels inside Asked,
 * since read and show both measure the deadline against it.
 */
#include "base/hash.h"
#include "base/hex.h"
#include "keldo_decode/addresses.h"
#include "keldo_decode/near/fields.h"
#include "keldo_decode/near_intents.h"
#include "keldo_decode/review/store.h"
#include "quorvant_intents/curve.h"
#include "quorvant_near/converter.h"

#include <fmt/format.h>
#include <nlohmann/json.hpp>

namespace keldo_decode::near
{
namespace
{

using namespace review;
using near_intents::check_network;
using quorvant_intents::DefusePayload;
using quorvant_intents::Nep413Payload;
using quorvant_intents::SettlementNetwork;

constexpr std::size_t longest_message = 65'536;
constexpr std::size_t most_intents = 32;
constexpr std::int64_t day = 86'400;

struct Asked : Request {
    // In seconds, and signed so that it can be subtracted from a deadline; read refuses a negative
    // one.
    std::int64_t now;
};

// What read has checked. The signer and the parties of the intents belong to `network`, and
// `nonce` is already the text of its row.
struct Document {
    Nep413Payload payload;
    DefusePayload intents;
    SettlementNetwork network;
    bool is_implicit; // the signer's name is made of the key
    std::string nonce;
};

std::unexpected<DecodeError> no_request(std::string_view reason)
{
    return unsupported(fmt::format("NEP-413 message is not a NEAR Intents request: {}", reason));
}

// Reads the intents in the message, and refuses a message that says anything else.
Result<DefusePayload> read_intents(const Nep413Payload& payload)
{
    using namespace base::json;
    // Parsed twice to tell two refusals apart. If only the parse that lets repeats replace each
    // other succeeds, the text is JSON with a repeated key, and it is malformed. If both fail, it
    // is no request for NEAR Intents, and it is unsupported. So {"intents":[],"intents":[]} goes
    // the first way and a plain greeting the second.
    const auto message = parse(payload.message, Numbers::Any, Repeats::RefusedKey);
    if (!message && parse(payload.message, Numbers::Any, Repeats::Replace))
        return near_intents::malformed(message.error());
    if (!message)
        return no_request(message.error());
    auto intents = payload.intents();
    if (!intents)
        return no_request(intents.error());
    const auto& all = intents->content.intents;
    // The typed intents don't show what their parser passed over, so the raw JSON is compared with
    // them.
    TRY(near_intents::check_declared_keys(*message, all));
    if (all.size() > most_intents)
        return unsupported(fmt::format("{} intents (at most {})", all.size(), most_intents));
    return *std::move(intents);
}

// Takes the signer first and then the parties of each intent; the first account of another network
// ends it.
Result<void> check_networks(const DefusePayload& message, SettlementNetwork network)
{
    TRY(check_network("signer", message.content.signer_id.text, network));
    for (const auto& intent : message.content.intents)
        for (const auto& [role, account] : intent.parties())
            TRY(check_network(role, account.text, network));
    return {};
}

// Whether the signer's name is made of the account's key. Refuses names that are made of another one.
Result<bool> is_implicit(std::string_view signer, const Request& request)
{
    if (signer != request.near_account_id)
        return unsupported_account(fmt::format("signer_id {} is not the requested account {}", signer,
                                               near_intents::escaped(request.near_account_id)));
    // Such a name is "0x" and 40 lowercase hex digits, 42 characters in all.
    if (signer.size() == 42 && signer.starts_with("0x") && base::is_lowercase_hex(signer.substr(2)))
        return unsupported(fmt::format("signer_id {} is an EVM address; this key cannot sign for it", signer));
    // An implicit account is the 32-byte key in lowercase hex, 64 characters. Another name, such
    // as alice.near, says nothing about its key, so the answer is false and not a refusal.
    if (signer.size() != 64 || !base::is_lowercase_hex(signer))
        return false;
    if (signer != base::hex(request.account.public_key))
        return refuse(DecodeError::Kind::BadDerivation,
                      fmt::format("signer_id {} is the implicit account of another key", signer));
    return true;
}

Result<Document> read(const Asked& request)
{
    auto payload = Nep413Payload::parse(base::text_of(request.payload));
    if (!payload)
        return malformed("NEP-413 payload must be JSON {message, nonce, recipient, callbackUrl?}: " + payload.error());
    // Checked before the message itself is parsed. Exactly 65,536 bytes still pass.
    if (payload->message.size() > longest_message)
        return refuse(DecodeError::Kind::TooLarge);
    const auto network = TRY(near_intents::network_for(payload->recipient));
    // The time was cast from an unsigned one, so a value of 2^63 or more arrives here negative.
    if (request.now < 0)
        return near_intents::malformed("clock out of range");
    auto intents = TRY(read_intents(*payload));
    TRY(check_networks(intents, network));
    const bool implicit = TRY(is_implicit(intents.content.signer_id.text, request));
    const auto& deadline = intents.content.deadline;
    // A deadline within the current second still passes.
    if (deadline.seconds < request.now)
        return unsupported("the intent deadline has passed");
    auto nonce = TRY(near_intents::nonce_row(payload->nonce.bytes, deadline, request.now));
    // The payload and the intents are moved away here, so whatever reads them has to come before,
    // and so does `deadline`, which refers into the intents.
    return Document{*std::move(payload), std::move(intents), network, implicit, std::move(nonce)};
}

Result<SignPayload> sign(const Document& document, const Asked& request)
{
    const auto key = TRY(addresses::ed25519(request.account.public_key));
    return Nep413{base::sha256(document.payload.signed_bytes()), key};
}

// An empty list of intents still uses up the nonce, which is what can stop another order that
// carries the same one.
void show_cancelling(Review& review)
{
    review.rows.local("Cancel NEAR Intents order",
                      "Uses up this nonce only. Cancels that order only if sent before it runs.");
    review.notice = "Cancel NEAR Intents order: works only if sent before that order runs";
    review.flags.push_back({*review.notice, FlagLevel::Warning});
}

Result<void> show(const Document& document, const Asked& request, Review& review)
{
    const quorvant_near::NearQuorvantConverter converter{.network = document.network};
    const auto shown = converter.to_quorvant_payload({document.payload}, {.decode_transfers = true});
    if (!shown)
        return malformed(shown.error().message());
    review.title = shown->payload.title;
    add_fields(shown->payload.fields, review);

    const auto& [signer, deadline, intents] = document.intents.content;
    if (intents.empty())
        show_cancelling(review);
    const auto key = quorvant_intents::key_text("ed25519", request.account.public_key);
    // `is_implicit` decides how the removal of this very key is judged: a danger for its own
    // implicit account, otherwise a warning.
    const auto analysis = near_intents::analyze(intents, {key, document.is_implicit});
    review.rows.copy(analysis.rows);
    review.flags.insert(review.flags.end(), analysis.flags.begin(), analysis.flags.end());
    // Exactly a day gives no warning. With 95,400 seconds left, the text begins "Valid for 26
    // hours 30 minutes".
    if (const auto remaining = deadline.seconds - request.now; remaining > day)
        review.flags.push_back(
            {fmt::format("Valid for {} (until {})", near_intents::duration(remaining), deadline.text()),
             FlagLevel::Warning});

    review.rows.local("Nonce type", document.nonce);
    // An implicit name proves its key by itself, and read has compared the two. For a named
    // account the link is kept on chain.
    review.rows.local("Signer binding", document.is_implicit ? "signer_id is this key's implicit account"
                                                             : "intents.near key registration: can't check offline");
    review.rows.local("Signing key", key);
    review.rows.local("Account path", request.account.path);
    review.rows.local("NEP-413 hash", base::prefixed_hex(review.digest()));
    return {};
}

constexpr Entry<Document, Asked> nep413_entry{
    .chain = ChainKind::Near,
    .accounts = {"near", "ed25519", nullptr, ": NEP-413 intents are signed by Ed25519 keys only"},
    .read = read,
    .sign = sign,
    .show = show,
};

} // namespace
} // namespace keldo_decode::near

namespace keldo_decode::review
{

Result<std::uint64_t> ReviewStore::decode_near_nep413(const Request& request, std::uint64_t now)
{
    // Asked holds a copy of the request and adds the clock to it; insert gets the time as well,
    // still unsigned.
    return insert(near::nep413_entry, near::Asked{request, static_cast<std::int64_t>(now)}, now);
}

} // namespace keldo_decode::review
