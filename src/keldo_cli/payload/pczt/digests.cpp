/*
 * Computes the tree of BLAKE2b hashes that stands for a Zcash transaction, and the digest that the
 * signature of a transparent input covers. The constructor hashes once what all inputs share: the
 * header, the outputs, the inputs and the shielded pools. A signature's digest then adds the part
 * that depends on its input and its sighash type. Fields that a document leaves out are hashed as
 * zeros, so two documents with the same gaps can still be compared, while completeness is tracked
 * apart, to tell whether signatures can be verified.
 */
#include "keldo_cli/payload/pczt/digests.h"

#include "keldo_cli/payload/compact_size.h"
#include "keldo_cli/payload/lock_time.h"

#include <algorithm>
#include <span>

namespace keldo_cli::payload::pczt
{
namespace
{

using base::ByteView;
using base::Digest;

// Set in the version that is hashed: 5 becomes 0x80000005.
constexpr std::uint32_t overwintered = std::uint32_t{1} << 31;
constexpr std::uint32_t last_sequence = 0xffffffff;
// The first two are values of a sighash type's low five bits; the last is a flag beside them. So
// 0x83 is a single output with anyone_can_pay.
constexpr std::uint8_t none = 2, single = 3, anyone_can_pay = 0x80;

// Where the parts of a note's ciphertext end that are hashed separately.
constexpr std::size_t compact_part = 52, memo_end = 564;

Digest hash(std::string_view personalisation, ByteView input = {})
{
    // The personalisation separates the hashes: the same bytes under two names give unrelated
    // results. BLAKE2b has room for 16 bytes of it, which the names here fill.
    return base::to_array<32>(base::blake2b(32, base::bytes_of(personalisation), input));
}

// Bytes that are written one after the other and hashed in the end.
struct Hashed {
    Bytes bytes;

    Hashed& put(ByteView more)
    {
        base::append(bytes, more);
        return *this;
    }
    // The width of the type decides how many bytes are hashed: a 32-bit 1 gives 01 00 00 00. That
    // is why callers spell out the type of the fields they pass.
    template<std::unsigned_integral Int>
    Hashed& put(Int number)
    {
        return put(base::little_endian(number));
    }
    Digest as(std::string_view personalisation) const { return hash(personalisation, bytes); }
};

// Without items, this is the hash of no bytes under the given name, which is what stands for an
// empty list.
template<class Items, class Put>
Digest hash_of(std::string_view personalisation, const Items& items, Put put)
{
    Hashed all;
    for (const auto& item : items)
        put(all, item);
    return all.as(personalisation);
}

void put_outpoint(Hashed& out, const TransparentInput& input)
{
    out.put(input.prevout_txid).put(std::uint32_t{input.prevout_index});
}
void put_value(Hashed& out, const TransparentInput& input)
{
    out.put(std::uint64_t{input.value});
}
void put_script(Hashed& out, const TransparentInput& input)
{
    compact_size::put_sized(out.bytes, input.script_pubkey);
}
void put_sequence(Hashed& out, const TransparentInput& input)
{
    // An input that names no sequence is hashed as having the final one.
    out.put(std::uint32_t{input.sequence.value_or(last_sequence)});
}
void put_output(Hashed& out, const TransparentOutput& output)
{
    out.put(std::uint64_t{output.value});
    compact_size::put_sized(out.bytes, output.script_pubkey);
}

// Four hashes in a row, 128 bytes, and not yet a hash of their own. Their order is part of the
// format.
Bytes hashes_of_inputs(std::span<const TransparentInput> inputs)
{
    Hashed all;
    all.put(hash_of("ZTxIdPrevoutHash", inputs, put_outpoint));
    all.put(hash_of("ZTxTrAmountsHash", inputs, put_value));
    all.put(hash_of("ZTxTrScriptsHash", inputs, put_script));
    all.put(hash_of("ZTxIdSequencHash", inputs, put_sequence));
    return all.bytes;
}

Digest hash_of_outputs(std::span<const TransparentOutput> outputs)
{
    return hash_of("ZTxIdOutputsHash", outputs, put_output);
}

// The bundle's sum in two's complement, as it is hashed.
std::uint64_t amount(const Orchard& bundle)
{
    // A negative sum of 5 becomes 0xfffffffffffffffb.
    const std::uint64_t sum = bundle.value_sum;
    return bundle.value_sum_is_negative ? ~sum + 1 : sum;
}

Hash hash_or_zeros(const Leavable<Hash>& field)
{
    return field.value.value_or(Hash());
}

// A part of a ciphertext, as far as it goes: a document may hold the memo instead, which is shorter.
ByteView part(ByteView ciphertext, std::size_t from, std::size_t to = std::dynamic_extent)
{
    // Both ends are clamped, because a span may not be cut beyond its end. A memo of 512 bytes
    // gives 52 bytes up to compact_part, then the other 460, then nothing.
    const auto rest = ciphertext.subspan(std::min(from, ciphertext.size()));
    return rest.first(std::min(to - from, rest.size()));
}

// The names of a bundle's hashes, and whether its anchor is hashed too, as in transactions of version 5.
struct Names {
    std::string_view bundle, compact, memos, rest;
    bool anchor = false;
};
constexpr Names orchard_in_5 = {"ZTxIdOrchardHash", "ZTxIdOrcActCHash", "ZTxIdOrcActMHash", "ZTxIdOrcActNHash", true};
constexpr Names orchard_in_6 = {"ZTxIdOrchardH_v6", "ZTxIdOrcActCHash", "ZTxIdOrcActMHash", "ZTxIdOrcActNHash"};
constexpr Names ironwood_in_6 = {"ZTxIdIronwd_H_v6", "ZTxIdIrnActCH_v6", "ZTxIdIrnActMH_v6", "ZTxIdIrnActNH_v6"};

Digest orchard(const Orchard& bundle, const Names& names)
{
    // An empty bundle is only its name's hash, without flags, sum or anchor.
    if (bundle.actions.empty())
        return hash(names.bundle);
    // The three parts are gathered over all actions and hashed once each, so the bounds between
    // actions don't show in them.
    Hashed compact, memos, rest;
    for (const auto& [cv_net, spend, output, rcv] : bundle.actions) {
        const auto& text = output.enc_ciphertext.bytes;
        compact.put(hash_or_zeros(spend.nullifier)).put(hash_or_zeros(output.cmx)).put(output.ephemeral_key);
        compact.put(part(text, 0, compact_part));
        memos.put(part(text, compact_part, memo_end));
        rest.put(hash_or_zeros(cv_net))
            .put(hash_or_zeros(spend.rk))
            .put(part(text, memo_end))
            .put(output.out_ciphertext);
    }
    Hashed all;
    all.put(compact.as(names.compact)).put(memos.as(names.memos)).put(rest.as(names.rest));
    all.put(bundle.flags).put(amount(bundle));
    // The anchor comes last, and only if the names call for it.
    if (names.anchor)
        all.put(hash_or_zeros(bundle.anchor));
    return all.as(names.bundle);
}

Digest sapling_spends(const Sapling& bundle, bool is_version_5)
{
    if (bundle.spends.empty())
        return hash("ZTxIdSSpendsHash");
    Hashed compact, rest, all;
    for (const auto& spend : bundle.spends) {
        compact.put(spend.nullifier);
        rest.put(spend.cv);
        // In version 5 the bundle's one anchor is repeated for each spend. Otherwise it is left
        // out, and the hash gets another name.
        if (is_version_5)
            rest.put(hash_or_zeros(bundle.anchor));
        rest.put(spend.rk);
    }
    all.put(compact.as("ZTxIdSSpendCHash")).put(rest.as(is_version_5 ? "ZTxIdSSpendNHash" : "ZTxIdSSpendNH_v6"));
    return all.as("ZTxIdSSpendsHash");
}

Digest sapling_outputs(const Sapling& bundle)
{
    if (bundle.outputs.empty())
        return hash("ZTxIdSOutputHash");
    Hashed compact, memos, rest, all;
    for (const auto& output : bundle.outputs) {
        const auto& text = output.enc_ciphertext;
        compact.put(output.cmu).put(output.ephemeral_key).put(part(text, 0, compact_part));
        memos.put(part(text, compact_part, memo_end));
        rest.put(output.cv).put(part(text, memo_end)).put(output.out_ciphertext);
    }
    all.put(compact.as("ZTxIdSOutC__Hash")).put(memos.as("ZTxIdSOutM__Hash")).put(rest.as("ZTxIdSOutN__Hash"));
    return all.as("ZTxIdSOutputHash");
}

Digest sapling(const Sapling& bundle, bool is_version_5)
{
    if (bundle.spends.empty() && bundle.outputs.empty())
        return hash("ZTxIdSaplingHash");
    Hashed all;
    all.put(sapling_spends(bundle, is_version_5)).put(sapling_outputs(bundle));
    // The cast keeps the low 64 bits in two's complement, so a sum of -1 is hashed as eight ff
    // bytes.
    return all.put(static_cast<std::uint64_t>(Signed128{bundle.value_sum})).as("ZTxIdSaplingHash");
}

// True if nothing that the action's hashes need is missing. A memo in place of the ciphertext
// doesn't do, nor does a ciphertext that ends before memo_end.
bool is_complete(const Action& action)
{
    const auto& [cv_net, spend, output, rcv] = action;
    return cv_net.value && spend.nullifier.value && spend.rk.value && output.cmx.value &&
           !output.enc_ciphertext.is_memo && output.enc_ciphertext.bytes.size() >= memo_end;
}

bool is_complete(const Orchard& bundle, bool needs_anchor)
{
    return std::ranges::all_of(bundle.actions, [](const Action& action) { return is_complete(action); }) &&
           (bundle.actions.empty() || !needs_anchor || bundle.anchor.value);
}

bool is_complete(const Sapling& bundle, bool needs_anchor)
{
    // Sapling ciphertexts have no mark for a memo, so their length alone decides. The anchor
    // matters only with spends, since no other hash takes it.
    return std::ranges::all_of(bundle.outputs,
                               [](const auto& output) { return output.enc_ciphertext.size() >= memo_end; }) &&
           (bundle.spends.empty() || !needs_anchor || bundle.anchor.value);
}

bool is_complete(const Document& document)
{
    const bool is_version_5 = document.global.tx_version == 5;
    // Version 5 has no place for Ironwood actions, and versions other than 5 and 6 never count as
    // complete. Ironwood needs no anchor, because its names leave it out.
    return (is_version_5 ? document.ironwood.actions.empty() : document.global.tx_version == 6) &&
           is_complete(document.sapling, is_version_5) && is_complete(document.orchard, is_version_5) &&
           is_complete(document.ironwood, false);
}

Digest header(const Document& document)
{
    const auto& global = document.global;
    Hashed header;
    header.put(global.tx_version | overwintered).put(std::uint32_t{global.version_group_id});
    header.put(std::uint32_t{global.consensus_branch_id}).put(lock_time_of(document).value_or(0));
    return header.put(std::uint32_t{global.expiry_height}).as("ZTxIdHeadersHash");
}

Bytes shielded(const Document& document)
{
    const bool is_version_5 = document.global.tx_version == 5;
    Hashed pools;
    pools.put(sapling(document.sapling, is_version_5));
    pools.put(orchard(document.orchard, is_version_5 ? orchard_in_5 : orchard_in_6));
    // Version 5 has no Ironwood hash. If such a document holds Ironwood actions all the same, they
    // are hashed, so that they still tell two documents apart.
    if (!is_version_5 || !document.ironwood.actions.empty())
        pools.put(orchard(document.ironwood, ironwood_in_6));
    return std::move(pools.bytes);
}

} // namespace

// Nothing if the inputs contradict each other. Without any locks it is the document's fallback, or
// 0.
std::optional<std::uint32_t> lock_time_of(const Document& document)
{
    std::vector<RequiredLock> locks;
    for (const auto& input : document.transparent.inputs)
        locks.push_back({input.required_time_lock_time, input.required_height_lock_time});
    return lock_time(locks, document.global.fallback_lock_time);
}

// Keeps the address of the document and reads it again for each signature, so the document must
// outlive this object and stay as it is. The qualified call is needed because the member
// is_complete hides the function of that name.
Digests::Digests(const Document& document)
    : document_(&document),
      is_complete_(pczt::is_complete(document)),
      header_(header(document)),
      all_outputs_(hash_of_outputs(document.transparent.outputs)),
      inputs_(hashes_of_inputs(document.transparent.inputs)),
      shielded_(shielded(document))
{
}

// The transparent part as one input's signature covers it. The number has to be that of an
// existing input; a number beyond the outputs is allowed.
Digest Digests::transparent(std::size_t number) const
{
    const auto& [inputs, outputs] = document_->transparent;
    const auto& input = inputs[number];
    const auto type = input.sighash_type;
    const auto covered = type & 0x1f;
    Hashed own, all;
    put_outpoint(own, input);
    put_value(own, input);
    put_script(own, input);
    put_sequence(own, input);

    // With anyone_can_pay, the hashes of an empty list replace those of the inputs, so others may
    // be added later. The signed input itself is still covered by its own hash at the end.
    all.put(type).put((type & anyone_can_pay) != 0 ? hashes_of_inputs({}) : inputs_);
    // Type 0x03 on input 1 covers output 1 alone. If there is no output 1, it is hashed like none,
    // with an empty list. Types such as 0x01 and 0x81 take all outputs.
    if (covered == single && number < outputs.size())
        all.put(hash_of_outputs({&outputs[number], 1}));
    else
        all.put(covered == none || covered == single ? hash_of_outputs({}) : all_outputs_);
    return all.put(own.as("Zcash___TxInHash")).as("ZTxIdTranspaHash");
}

Digest Digests::signed_by(std::size_t input) const
{
    // Twelve characters and the four bytes of the branch id fill the 16 of the personalisation. So
    // a signature made for one consensus branch doesn't verify under another.
    auto personalisation = base::copy(base::bytes_of("ZcashTxHash_"));
    base::append(personalisation, base::little_endian(std::uint32_t{document_->global.consensus_branch_id}));
    Hashed all;
    return all.put(header_).put(transparent(input)).put(shielded_).as(base::text_of(personalisation));
}

} // namespace keldo_cli::payload::pczt
