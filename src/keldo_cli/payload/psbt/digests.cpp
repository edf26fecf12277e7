/*
 * Computes the hashes that the signatures of a Bitcoin transaction cover, in the three ways that
 * scripts use: legacy, witness and taproot. The constructor hashes once what inputs have in
 * common, and the witness and taproot methods build on those hashes, while the legacy one writes
 * the transaction out anew for each input. The type of a signature decides which inputs and
 * outputs are covered. What isn't covered is left out, blanked or replaced by zeros, depending on
 * the method.
 */
#include "keldo_cli/payload/psbt/digests.h"

#include "keldo_cli/payload/compact_size.h"

namespace keldo_cli::payload::psbt
{
namespace
{

using base::Bytes;
using base::Digest;

// The part of a type that says which outputs it covers.
std::uint8_t outputs_of(std::uint8_t type)
{
    // Drops the flag for a single input: 0x83 gives 3, and so does 0x03.
    return type & 0x1f;
}

bool covers_one_input(std::uint8_t type)
{
    return (type & sighash::anyone_can_pay) != 0;
}

void put_outpoint(Bytes& out, const Input& input)
{
    base::append(out, input.id);
    base::append(out, base::little_endian(input.index));
}

// The script has its length in front, so that where it ends is part of what is hashed.
void put_output(Bytes& out, const Output& output)
{
    base::append(out, base::little_endian(output.amount));
    compact_size::put_sized(out, output.script);
}

// The hash of what `put` writes of every item.
template<class Items, class Put>
Digest hash_of(const Items& items, Put put)
{
    Bytes out;
    for (const auto& item : items)
        put(out, item);
    // Hashed a single time, as taproot needs it. The witness digest needs a double hash and
    // applies SHA-256 once more to the stored result.
    return base::sha256(out);
}

void put_sequence(Bytes& out, const Input& input)
{
    base::append(out, base::little_endian(input.sequence));
}

} // namespace

// Spent outputs come from the document rather than the transaction and may be unknown. An unknown
// one is hashed as an empty output, so amounts_ and scripts_ count only if all_spent_known_ holds,
// which taproot checks before it uses them.
Digests::Digests(const Document& document) : transaction_(document.transaction)
{
    for (std::size_t i = 0; i < transaction_.inputs.size(); ++i) {
        spent_.push_back(document.spent(i));
        all_spent_known_ = all_spent_known_ && spent_.back();
    }
    outpoints_ = hash_of(transaction_.inputs, put_outpoint);
    sequences_ = hash_of(transaction_.inputs, put_sequence);
    outputs_ = hash_of(transaction_.outputs, put_output);
    const auto known = [](const std::optional<Output>& output) { return output.value_or(Output()); };
    amounts_ = hash_of(
        spent_, [&](Bytes& out, const auto& output) { base::append(out, base::little_endian(known(output).amount)); });
    scripts_ =
        hash_of(spent_, [&](Bytes& out, const auto& output) { compact_size::put_sized(out, known(output).script); });
}

// Rewrites the transaction as this type sees it: the script stands in input i, and the other
// inputs have none. A type that covers a single output needs an output with the index i.
Digest Digests::legacy(std::size_t i, ByteView script, std::uint8_t type) const
{
    const auto& [version, inputs, outputs, lock_time] = transaction_;
    // Types other than none and single count as all, so type 0 covers all outputs too.
    const bool all = outputs_of(type) != sighash::none && outputs_of(type) != sighash::single;
    auto out = base::copy(base::little_endian(version));
    compact_size::put(out, covers_one_input(type) ? 1 : inputs.size());
    for (std::size_t n = 0; n < inputs.size(); ++n) {
        if (n != i && covers_one_input(type))
            continue;
        put_outpoint(out, inputs[n]);
        compact_size::put_sized(out, n == i ? script : ByteView());
        // Unless all outputs are covered, the other inputs get the sequence 0, which leaves their
        // owners free to change it.
        base::append(out, base::little_endian(n == i || all ? inputs[n].sequence : 0));
    }
    // For a single output the list ends right after it. With i = 2 there are three: two blanks,
    // with the highest amount and no script, and then the output itself.
    const auto covered = all ? outputs.size() : outputs_of(type) == sighash::none ? 0 : i + 1;
    compact_size::put(out, covered);
    for (std::size_t n = 0; n < covered; ++n)
        put_output(out, all || n == i ? outputs.at(n) : Output{~std::uint64_t{0}, {}});
    base::append(out, base::little_endian(lock_time));
    base::append(out, base::little_endian(std::uint32_t{type}));
    return base::double_sha256(out);
}

// The output spent by input i has to be known, because its amount is hashed. Parts that the type
// doesn't cover become zeros of the same length, so the fields after them keep their places.
Digest Digests::witness(std::size_t i, ByteView script, std::uint8_t type) const
{
    const auto& input = transaction_.inputs[i];
    const bool all = outputs_of(type) != sighash::none && outputs_of(type) != sighash::single;
    auto out = base::copy(base::little_endian(transaction_.version));
    base::append(out, covers_one_input(type) ? Digest() : base::sha256(outpoints_));
    base::append(out, covers_one_input(type) || !all ? Digest() : base::sha256(sequences_));
    put_outpoint(out, input);
    compact_size::put_sized(out, script);
    base::append(out, base::little_endian(spent_[i]->amount));
    put_sequence(out, input);
    if (all)
        base::append(out, base::sha256(outputs_));
    else if (outputs_of(type) == sighash::single)
        base::append(out, base::sha256(hash_of(std::span(&transaction_.outputs.at(i), 1), put_output)));
    else
        base::append(out, Digest());
    base::append(out, base::little_endian(transaction_.lock_time));
    base::append(out, base::little_endian(std::uint32_t{type}));
    return base::double_sha256(out);
}

// Nothing if a spent output that the type covers is unknown: for a single input that is its own,
// otherwise those of all inputs. The leaf is given when a script is used and left out when the key
// signs alone.
std::optional<Digest> Digests::taproot(std::size_t i, std::uint8_t type, std::optional<Digest> leaf) const
{
    constexpr std::uint8_t first_key_version = 0;
    constexpr std::uint32_t no_code_separator = 0xffffffff;
    if (!(covers_one_input(type) ? spent_[i].has_value() : all_spent_known_))
        return std::nullopt;
    const auto& input = transaction_.inputs[i];
    // Type 0 is neither none nor single here, so it covers all outputs.
    const auto covered = type & 3;
    // The zero in front is the epoch of this hash, and the type follows in one byte, not in four
    // as in the older digests.
    Bytes out{0, type};
    base::append(out, base::little_endian(transaction_.version));
    base::append(out, base::little_endian(transaction_.lock_time));
    if (!covers_one_input(type))
        for (const auto& common : {outpoints_, amounts_, scripts_, sequences_})
            base::append(out, common);
    if (covered != sighash::none && covered != sighash::single)
        base::append(out, outputs_);
    // Twice one for a script, with the lowest bit clear because no annex is hashed.
    out.push_back(leaf ? 2 : 0);
    if (covers_one_input(type)) {
        put_outpoint(out, input);
        put_output(out, *spent_[i]);
        put_sequence(out, input);
    } else {
        // The hashes over all inputs already hold this input's data, so its index is enough to
        // tell which one is signed.
        base::append(out, base::little_endian(static_cast<std::uint32_t>(i)));
    }
    // A single output comes after the input's data, whereas the hash over all outputs came before
    // it.
    if (covered == sighash::single)
        base::append(out, hash_of(std::span(&transaction_.outputs.at(i), 1), put_output));
    if (leaf) {
        base::append(out, *leaf);
        out.push_back(first_key_version);
        base::append(out, base::little_endian(no_code_separator));
    }
    return tagged_hash("TapSighash", out);
}

// The tag's hash goes in twice and fills one block of 64 bytes. The same message thus has a
// different hash under each tag, and a digest made for one purpose can't stand in for another.
Digest tagged_hash(std::string_view tag, ByteView message)
{
    const auto hash = base::sha256(base::bytes_of(tag));
    return base::sha256({hash, hash, message});
}

} // namespace keldo_cli::payload::psbt
