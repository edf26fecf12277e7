/*
 * Checks that a PCZT that comes back is the one that was sent, with signatures added. The sent
 * document is read once and its signatures are set aside; the function that is handed out then
 * runs the same comparison for each answer. There the answer loses its signatures too, and both
 * documents fill each other's gaps before their digests are made, since a field that only one of
 * them names would otherwise look like a change. New transparent signatures are checked last, when
 * the transaction and the old signatures are known to be unchanged.
 */
#include "keldo_cli/payload/pczt/binding.h"

#include "base/result.h"
#include "base/secp256k1.h"
#include "keldo_cli/payload/pczt/digests.h"
#include "keldo_cli/payload/pczt/document.h"
#include "keldo_cli/payload/script.h"

#include <algorithm>
#include <memory>
#include <optional>

#include <fmt/format.h>

namespace keldo_cli::payload::pczt
{
namespace
{

using base::ByteView;
using Checked = std::expected<void, std::string>;

std::expected<Document, std::string> read(ByteView bytes)
{
    auto document = Document::read(bytes);
    if (!document)
        return std::unexpected("invalid PCZT: " + document.error());
    // The header's digest would take such a conflict for a lock time of 0, so it has to be refused
    // before digests are made.
    if (!lock_time_of(*document))
        return std::unexpected("invalid PCZT: its inputs ask for a time and for a height");
    return *std::move(document);
}

std::unexpected<std::string> refuse_added(std::string_view why)
{
    return std::unexpected(fmt::format("invalid added transparent signature: Custom({})", why));
}

// The signatures that a document holds, taken out of it.
struct Signatures {
    // One entry for each input, in the order of the inputs, also if it is empty. So an index means
    // the same input here, in the document and in the digests.
    std::vector<Map<PublicKey, Bytes>> transparent;
    std::vector<std::optional<Bytes>> final_scripts; // of transparent inputs that are finished
    std::vector<Signature> shielded;                 // of Sapling, Orchard and Ironwood
};

// Leaves the document without signatures. The order of the pools in the shielded list is fixed,
// because the lists of two documents are later compared position by position.
Signatures take_signatures(Document& document)
{
    Signatures taken;
    for (auto& input : document.transparent.inputs) {
        taken.transparent.push_back(std::exchange(input.partial_signatures, {}));
        taken.final_scripts.push_back(std::exchange(input.script_sig, {}));
    }
    for (auto& spend : document.sapling.spends)
        taken.shielded.push_back(std::exchange(spend.spend_auth_sig, {}));
    for (auto* const bundle : {&document.orchard, &document.ironwood})
        for (auto& action : bundle->actions)
            taken.shielded.push_back(std::exchange(action.spend.spend_auth_sig, {}));
    return taken;
}

// The answer may hold more keys than were sent, but each key that was sent must still be there
// with the same signature.
bool keeps(const Map<PublicKey, Bytes>& asked, const Map<PublicKey, Bytes>& returned)
{
    return std::ranges::all_of(asked.entries, [&](const auto& entry) {
        const auto* const kept = returned.find(entry.first);
        return kept != nullptr && *kept == entry.second;
    });
}

// What was empty may be filled; what was filled must come back the same.
template<class T>
bool keeps(const std::optional<T>& asked, const std::optional<T>& returned)
{
    return !asked || asked == returned;
}

// A signer forbids changes to what its signatures cover: it may clear the three flags that allow changes, and set the
// one that tells of a signature over a single output.
bool may_become(std::uint8_t asked, std::uint8_t returned)
{
    constexpr unsigned open = 0x83, has_single = 4;
    // From 0x83, an answer may go to 0x00 or to 0x04. From 0x00 to 0x01 is refused, because a
    // permission is added, and so is 0x04 to 0x00. A bit outside these four is refused even if it
    // is unchanged.
    const unsigned cleared = asked & ~returned, set = returned & ~asked;
    return ((asked | returned) & ~(open | has_single)) == 0 && (cleared & ~open) == 0 && (set & ~has_single) == 0;
}

// Wallets leave out fields that signers can work out themselves, and signers leave out fields that they no longer need.
// So before the documents are compared, each takes from the other what it lacks.
template<class T>
void fill_gaps(std::optional<T>& one, std::optional<T>& other)
{
    // If both have a value, each keeps its own, so that a difference still shows. If neither has
    // one, both stay empty, and the digests are incomplete.
    one = one ? one : other;
    other = other ? other : one;
}

void fill_gaps(Leavable<Hash>& one, Leavable<Hash>& other)
{
    fill_gaps(one.value, other.value);
}

void fill_gaps(Ciphertext& one, Ciphertext& other)
{
    if (one.is_memo != other.is_memo)
        (one.is_memo ? one : other) = one.is_memo ? other : one;
}

void fill_gaps(Orchard& one, Orchard& other)
{
    fill_gaps(one.anchor, other.anchor);
    // The numbers of actions may still differ here. The shorter list bounds the loop, and the
    // comparison of outputs refuses the difference later.
    for (std::size_t i = 0; i < std::min(one.actions.size(), other.actions.size()); ++i) {
        auto &some = one.actions[i], &others = other.actions[i];
        fill_gaps(some.cv_net, others.cv_net);
        fill_gaps(some.spend.nullifier, others.spend.nullifier);
        fill_gaps(some.spend.rk, others.spend.rk);
        fill_gaps(some.output.cmx, others.output.cmx);
        fill_gaps(some.output.enc_ciphertext, others.output.enc_ciphertext);
    }
}

void fill_gaps(Document& one, Document& other)
{
    auto &some = one.transparent.inputs, &others = other.transparent.inputs;
    for (std::size_t i = 0; i < std::min(some.size(), others.size()); ++i)
        fill_gaps(some[i].redeem_script, others[i].redeem_script);
    fill_gaps(one.sapling.anchor, other.sapling.anchor);
    fill_gaps(one.orchard, other.orchard);
    fill_gaps(one.ironwood, other.ironwood);
}

// Compares what the digests leave open. They don't show where one ciphertext ends and the next begins. And if the hash
// of a note is left out, only the recipient and the value say what it pays.
template<class Output>
bool is_same_output(const Output& one, const Output& other)
{
    // A field that either side lacks passes; one that both name has to match.
    const auto agree = [](const auto& a, const auto& b) { return !a || !b || *a == *b; };
    return agree(one.recipient, other.recipient) && agree(one.value, other.value) &&
           one.enc_ciphertext == other.enc_ciphertext && one.out_ciphertext == other.out_ciphertext;
}

bool has_same_outputs(const Document& one, const Document& other)
{
    const auto same_action = [](const Action& a, const Action& b) { return is_same_output(a.output, b.output); };
    return std::ranges::equal(one.sapling.outputs, other.sapling.outputs, is_same_output<SaplingOutput>) &&
           std::ranges::equal(one.orchard.actions, other.orchard.actions, same_action) &&
           std::ranges::equal(one.ironwood.actions, other.ironwood.actions, same_action);
}

// Checks one new signature, from its form to what it signs. The number has to be that of an
// existing input, and the document has to be the one from which the digests were made, with its
// gaps filled.
Checked check_signature(const Document& document, const Digests& digests, std::size_t number, const PublicKey& key,
                        ByteView signature)
{
    constexpr std::uint8_t types[] = {0x01, 0x02, 0x03, 0x81, 0x82, 0x83};
    constexpr std::uint8_t single = 3;
    const auto& input = document.transparent.inputs[number];
    if (!base::secp256k1::parse_public_key(key))
        return refuse_added("transparent signature key must be compressed secp256k1");
    if (signature.empty())
        return refuse_added("empty transparent signature");
    // The last byte is the sighash type and the rest is the DER signature. The check for an empty
    // signature has to come first, because back() needs a byte.
    const auto type = signature.back();
    if (std::ranges::find(types, type) == std::end(types))
        return refuse_added("unrecognized transparent signature sighash");
    if (type != input.sighash_type)
        return refuse_added("transparent signature sighash differs from original input");
    const auto compact = base::secp256k1::parse_der_signature(signature.first(signature.size() - 1));
    if (!compact)
        return refuse_added("noncanonical transparent signature DER");
    const auto redeem = input.redeem_script ? std::optional<ByteView>(*input.redeem_script) : std::nullopt;
    if (!script::can_spend(key, script::behind_hash(input.script_pubkey, redeem)))
        return refuse_added("transparent signature key can't spend its input");
    // The low five bits tell which outputs are covered, so 0x83 gives 3, a single one. Input 2 of
    // a transaction with two outputs has no output of its own number, and such a signature is
    // refused even if the digests are incomplete.
    const bool has_no_output = (type & 0x1f) == single && number >= document.transparent.outputs.size();
    // Incomplete digests can't be what the signer hashed, so the signature isn't verified against
    // them. It then passes on its form, type and key alone, and the caller reports the answer as
    // unverified.
    const bool is_valid = !digests.is_complete() || base::secp256k1::verify(*compact, digests.signed_by(number), key);
    if (has_no_output || !is_valid)
        return refuse_added("transparent signature isn't for this transaction");
    return {};
}

// The transaction without the signatures that it had when it was sent.
struct Sent {
    Document document;
    Signatures signatures;
};

std::expected<bool, std::string> check_answer(const Sent& sent, ByteView answer)
{
    const auto& old = sent.signatures;
    // The sent document is copied, because filling the gaps changes it and a later answer must be
    // compared with it as it was sent.
    auto asked = sent.document, returned = TRY(read(answer));
    const auto now = take_signatures(returned);
    fill_gaps(asked, returned);
    // Digests point into these documents, which therefore have to be final by now and to outlive
    // them.
    const Digests digests(asked), returned_digests(returned);
    if (!digests.has_header_of(returned_digests))
        return std::unexpected("PCZT global transaction changed");
    if (!digests.is_transaction_of(returned_digests) || !has_same_outputs(asked, returned))
        return std::unexpected("PCZT transaction or review metadata changed");
    // The overloads of keeps can't be passed to an algorithm by name; the lambda picks one for
    // each element type.
    const auto kept = [](const auto& some, const auto& others) { return keeps(some, others); };
    if (!may_become(asked.global.tx_modifiable, returned.global.tx_modifiable) ||
        !std::ranges::equal(old.transparent, now.transparent, kept) ||
        !std::ranges::equal(old.final_scripts, now.final_scripts, kept) ||
        !std::ranges::equal(old.shielded, now.shielded, kept))
        return std::unexpected("PCZT response removed original fields or relaxed restrictions");
    // Nothing old is missing at this point, so lists that differ hold something new. A new final
    // script alone doesn't count as a signature.
    if (old.transparent == now.transparent && old.shielded == now.shielded)
        return std::unexpected("PCZT response contains no new signature");

    // Stays true if only shielded signatures are new.
    bool is_verified = true;
    // Both lists are equally long, as was compared above, so the index into the old one is in
    // range. Signatures that were already sent are passed over.
    for (std::size_t i = 0; i < now.transparent.size(); ++i)
        for (const auto& [key, signature] : now.transparent[i].entries)
            if (old.transparent[i].find(key) == nullptr) {
                TRY(check_signature(asked, digests, i, key, signature));
                is_verified = digests.is_complete();
            }
    return is_verified;
}

} // namespace

std::expected<CheckDocument, std::string> read_request(ByteView request)
{
    // The function that is returned may be copied; all its copies share this one document, which
    // stays unchanged once its signatures are out.
    const auto sent = std::make_shared<Sent>(TRY(read(request)));
    sent->signatures = take_signatures(sent->document);
    return [sent](ByteView answer, Arrival) { return check_answer(*sent, answer); };
}

} // namespace keldo_cli::payload::pczt
