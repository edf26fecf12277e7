/*
 * Signs PSBTs of version 0 with the test wallet's keys, and checks the signatures that a signed
 * one holds. Reader turns the bytes into a Psbt, which keeps the global, input and output maps,
 * the unsigned transaction and the outputs that its inputs spend. For signing as for checking,
 * lock_of finds the script that guards an input, and digest or, for Taproot, taproot_digest
 * computes what the signature covers. Failures inside are exceptions, which sign_psbt and
 * check_psbt turn into an Outcome with a message.
 */
#include "tests/phone/psbt.h"

#include "base/hash.h"
#include "keldo_cli/payload/script.h"
#include "tests/phone/wallet.h"

#include <map>
#include <optional>
#include <span>
#include <stdexcept>
#include <vector>

#include <secp256k1_extrakeys.h>
#include <secp256k1_schnorrsig.h>

namespace phone
{
namespace
{

using base::Bytes;
using base::ByteView;
using keldo_cli::payload::script::can_spend;
using keldo_cli::payload::script::has_form;
using keldo_cli::payload::script::pushes;
using Map = std::map<Bytes, Bytes>;

// The keys of an input's map that matter here.
constexpr std::uint8_t previous_transaction = 0x00, previous_output = 0x01, partial_signature = 0x02,
                       sighash_type = 0x03, redeem_script = 0x04, witness_script = 0x05, derivation = 0x06,
                       final_script = 0x07, final_witness = 0x08, taproot_signature = 0x13,
                       taproot_script_signature = 0x14, taproot_derivation = 0x16, taproot_internal_key = 0x17,
                       taproot_merkle_root = 0x18;

// Type 0 belongs to Taproot and covers as much as type 1, but the signature then stays at 64
// bytes, with no type byte behind it.
constexpr std::uint8_t sighash_default = 0, sighash_all = 1;

constexpr auto invalid = "a signature isn't valid for this transaction";
constexpr auto partial = "a signature doesn't cover the whole transaction";
constexpr auto unknown_script = "an input isn't spent as its script asks, or in a way that can't be checked here";

// Says what is wrong with a PSBT, in words for the person who handed it over.
[[noreturn]] void refuse(const char* why)
{
    throw std::runtime_error(why);
}

// Writes Bitcoin's compact size: 252 is the single byte fc, 300 becomes fd 2c 01. These bytes are
// hashed, so a longer form than needed would change the digest.
void put_size(Bytes& out, std::uint64_t size)
{
    if (size < 0xfd) {
        out.push_back(static_cast<std::uint8_t>(size));
    } else if (size <= 0xffff) {
        out.push_back(0xfd);
        base::append(out, base::little_endian(static_cast<std::uint16_t>(size)));
    } else {
        out.push_back(0xfe);
        base::append(out, base::little_endian(static_cast<std::uint32_t>(size)));
    }
}

void put_sized(Bytes& out, ByteView bytes)
{
    put_size(out, bytes.size());
    base::append(out, bytes);
}

// Reads on, or throws.
class Reader
{
public:
    explicit Reader(ByteView bytes) : rest_(bytes) {}

    // Gives a view into the caller's bytes, which must outlive it; sized() makes a copy. A count
    // beyond the end throws, and that also stops a loop whose count was read from damaged data.
    ByteView bytes(std::uint64_t count)
    {
        const auto taken = rest_.take(count);
        if (!taken)
            refuse("the PSBT is cut off or damaged");
        return *taken;
    }
    template<class Int>
    Int little_endian()
    {
        return base::read_little_endian<Int>(bytes(sizeof(Int)));
    }
    std::uint64_t size()
    {
        const auto first = little_endian<std::uint8_t>();
        if (first < 0xfd)
            return first;
        return first == 0xfd   ? little_endian<std::uint16_t>()
               : first == 0xfe ? little_endian<std::uint32_t>()
                               : little_endian<std::uint64_t>();
    }
    Bytes sized() { return base::copy(bytes(size())); }

private:
    base::Cursor rest_;
};

struct Output {
    std::uint64_t amount = 0;
    Bytes script;
};

Output read_output(Reader& reader)
{
    const auto amount = reader.little_endian<std::uint64_t>();
    return {amount, reader.sized()};
}

struct Transaction {
    struct Input {
        Bytes outpoint;
        Bytes script;
        std::uint32_t sequence;
        // An outpoint is 36 bytes: the id of the earlier transaction in 32, then the index of the
        // output in 4.
        std::uint32_t output() const { return base::read_little_endian<std::uint32_t>(ByteView(outpoint).subspan(32)); }
    };
    std::uint32_t version = 0;
    std::vector<Input> inputs;
    std::vector<Output> outputs;
    std::uint32_t lock_time = 0;

    explicit Transaction(ByteView bytes)
    {
        Reader reader(bytes);
        version = reader.little_endian<std::uint32_t>();
        // Looks ahead through a copy of the reader, so nothing is consumed. A zero where the count
        // of inputs is due is the marker of the segwit form, and it and the flag behind it are
        // skipped.
        const bool witness = Reader(reader).little_endian<std::uint8_t>() == 0;
        if (witness)
            reader.bytes(2);
        for (auto count = reader.size(); count > 0; --count) {
            auto outpoint = base::copy(reader.bytes(36));
            auto script = reader.sized();
            inputs.push_back({std::move(outpoint), std::move(script), reader.little_endian<std::uint32_t>()});
        }
        for (auto count = reader.size(); count > 0; --count)
            outputs.push_back(read_output(reader));
        // Taken from the end because witnesses, if there are any, stand between the outputs and
        // the lock time and aren't parsed.
        lock_time = base::read_little_endian<std::uint32_t>(bytes.last(4));
    }
};

// Parts of what is hashed for a signature.
Bytes outpoints(const Transaction& transaction)
{
    Bytes out;
    for (const auto& input : transaction.inputs)
        base::append(out, input.outpoint);
    return out;
}

Bytes sequences(const Transaction& transaction)
{
    Bytes out;
    for (const auto& input : transaction.inputs)
        base::append(out, base::little_endian(input.sequence));
    return out;
}

// Has no count in front: written(transaction) puts one there itself, while the hashes of BIP-143
// and BIP-341 go over the bare outputs.
Bytes written(const std::vector<Output>& outputs)
{
    Bytes out;
    for (const auto& [amount, script] : outputs) {
        base::append(out, base::little_endian(amount));
        put_sized(out, script);
    }
    return out;
}

// Without its witnesses.
Bytes written(const Transaction& transaction)
{
    // The double SHA-256 of these bytes is the transaction's id, which spent() compares with an
    // outpoint, so witnesses must stay out.
    auto out = base::copy(base::little_endian(transaction.version));
    put_size(out, transaction.inputs.size());
    for (const auto& input : transaction.inputs) {
        base::append(out, input.outpoint);
        put_sized(out, input.script);
        base::append(out, base::little_endian(input.sequence));
    }
    put_size(out, transaction.outputs.size());
    base::append(out, written(transaction.outputs));
    base::append(out, base::little_endian(transaction.lock_time));
    return out;
}

// Takes the transaction by value, since it empties the scripts of the inputs and puts the spent
// script into the signed one. That script's place is what ties the signature to its input.
base::Digest legacy_digest(Transaction transaction, std::size_t signed_input, ByteView script)
{
    for (auto& input : transaction.inputs)
        input.script.clear();
    transaction.inputs[signed_input].script = base::copy(script);
    auto out = written(transaction);
    // Four bytes here, though the signature itself carries the type in one.
    base::append(out, base::little_endian(std::uint32_t{sighash_all}));
    return base::double_sha256(out);
}

// BIP-143.
base::Digest segwit_digest(const Transaction& transaction, std::size_t signed_input, ByteView script,
                           std::uint64_t amount)
{
    const auto& input = transaction.inputs[signed_input];
    auto out = base::copy(base::little_endian(transaction.version));
    base::append(out, base::double_sha256(outpoints(transaction)));
    base::append(out, base::double_sha256(sequences(transaction)));
    base::append(out, input.outpoint);
    put_sized(out, script);
    // The amount is part of the hash, so a signature made for a wrong amount fails, which the
    // legacy digest can't bring about.
    base::append(out, base::little_endian(amount));
    base::append(out, base::little_endian(input.sequence));
    base::append(out, base::double_sha256(written(transaction.outputs)));
    base::append(out, base::little_endian(transaction.lock_time));
    base::append(out, base::little_endian(std::uint32_t{sighash_all}));
    return base::double_sha256(out);
}

base::Digest tagged_hash(std::string_view tag, ByteView message)
{
    const auto hash = base::sha256(base::bytes_of(tag));
    return base::sha256({hash, hash, message});
}

// BIP-341, for a spend by key.
base::Digest taproot_digest(const Transaction& transaction, std::size_t signed_input, const std::vector<Output>& spent,
                            std::uint8_t type)
{
    Bytes amounts, scripts;
    for (const auto& [amount, script] : spent) {
        base::append(amounts, base::little_endian(amount));
        put_sized(scripts, script);
    }
    // The first byte is the epoch, which BIP-341 puts before the message. The single hashes that
    // follow must keep their order: outpoints, amounts, scripts, sequences, outputs.
    Bytes out{0, type};
    base::append(out, base::little_endian(transaction.version));
    base::append(out, base::little_endian(transaction.lock_time));
    for (const auto& part :
         {outpoints(transaction), amounts, scripts, sequences(transaction), written(transaction.outputs)})
        base::append(out, base::sha256(part));
    // Zero says that the spend is by key and has no annex.
    out.push_back(0);
    base::append(out, base::little_endian(static_cast<std::uint32_t>(signed_input)));
    return tagged_hash("TapSighash", out);
}

base::ByteArray<64> taproot_sign(const wallet::Key& key, ByteView merkle_root, const base::Digest& digest)
{
    const auto* const context = secp256k1_context_static;
    // Creating a key pair and signing need a context made for it, as the static one can't do that.
    // It is made at the first call and kept for the life of the process.
    static auto* const signing = secp256k1_context_create(SECP256K1_CONTEXT_NONE);
    // Drops the first byte of the compressed key, as Taproot tweaks with the x coordinate alone.
    // Without a script tree the merkle root is empty and the tweak commits to the key only.
    auto tweak_input = base::copy(ByteView(key.public_key).subspan(1));
    base::append(tweak_input, merkle_root);
    // Constant auxiliary data makes the signature repeatable: the same key and digest give the
    // same 64 bytes.
    const base::ByteArray<32> no_randomness{};
    secp256k1_keypair pair;
    base::ByteArray<64> signature;
    if (secp256k1_keypair_create(signing, &pair, key.secret.data()) != 1 ||
        secp256k1_keypair_xonly_tweak_add(context, &pair, tagged_hash("TapTweak", tweak_input).data()) != 1 ||
        secp256k1_schnorrsig_sign32(signing, signature.data(), digest.data(), &pair, no_randomness.data()) != 1)
        throw std::runtime_error("no Taproot signature");
    return signature;
}

// Finds fields whose key is the type byte alone. A missing field and an empty one look alike here,
// so callers that must tell them apart ask contains().
Bytes field(const Map& map, std::uint8_t key)
{
    const auto found = map.find({key});
    return found == map.end() ? Bytes{} : found->second;
}

bool is_script_hash(ByteView script)
{
    return has_form(script, {0xa9, 20}, 23);
}
bool is_witness_script_hash(ByteView script)
{
    return has_form(script, {0, 32}, 34);
}
bool is_taproot(ByteView script)
{
    return has_form(script, {0x51, 32}, 34);
}

// The P2PKH script. It also serves for P2WPKH, where BIP-143 has the signature cover this script
// in place of the 22 bytes in the output.
Bytes script_for(ByteView key_hash)
{
    Bytes script{0x76, 0xa9, 20};
    base::append(script, key_hash);
    script.insert(script.end(), {0x88, 0xac});
    return script;
}

// Any `needed` of these keys may spend.
Bytes script_for(std::size_t needed, const std::vector<ByteView>& keys)
{
    // The opcodes for the numbers 1 to 16 are 0x51 to 0x60, so two of three keys give 0x52, the
    // keys, 0x53 and 0xae.
    constexpr std::size_t number = 0x50;
    Bytes script{static_cast<std::uint8_t>(number + needed)};
    for (const auto key : keys)
        put_sized(script, key);
    script.insert(script.end(), {static_cast<std::uint8_t>(number + keys.size()), 0xae});
    return script;
}

// The script that has to be satisfied to spend an output, which its signatures cover.
struct Lock {
    Bytes script;
    bool witness = false;
    std::uint64_t amount = 0;
};

// Where the output holds a script's hash, the script given has to be that one.
Lock lock_of(const Output& spent, ByteView redeem, ByteView witness)
{
    constexpr auto another = "an input has another script than the output that it spends";
    if (spent.script.empty())
        refuse("the PSBT doesn't say what an input spends");
    ByteView script = spent.script;
    // Unwraps from the outside in. For P2WSH inside P2SH, the output's hash has to match the
    // redeem script, which becomes the script looked at, and the hash in that has to match the
    // witness script, which becomes the lock.
    if (is_script_hash(script)) {
        if (!base::equal(base::hash160(redeem), script.subspan(2, 20)))
            refuse(another);
        script = redeem;
    }
    if (has_form(script, {0, 20}, 22))
        return {script_for(script.subspan(2)), true, spent.amount};
    // What is neither P2WPKH nor P2WSH is taken as a legacy script that guards itself, bare or
    // from inside P2SH.
    if (!is_witness_script_hash(script))
        return {base::copy(script), false, spent.amount};
    if (!base::equal(base::sha256(witness), script.subspan(2)))
        refuse(another);
    return {base::copy(witness), true, spent.amount};
}

base::Digest digest(const Transaction& transaction, std::size_t i, const Lock& lock)
{
    return lock.witness ? segwit_digest(transaction, i, lock.script, lock.amount)
                        : legacy_digest(transaction, i, lock.script);
}

bool is_valid(ByteView signature, const base::Digest& digest, ByteView key)
{
    // Throws for another type instead of returning false, so that the person hears of the coverage
    // and not of a bad signature. The type byte is cut off before the DER is parsed.
    if (signature.empty() || signature.back() != sighash_all)
        refuse(partial);
    const auto compact = base::secp256k1::parse_der_signature(signature.first(signature.size() - 1));
    return compact && base::secp256k1::verify(*compact, digest, key);
}

ByteView take_last(std::vector<ByteView>& items)
{
    // With nothing left it gives an empty view, which then fails the comparison of hashes in
    // lock_of where a script was needed.
    if (items.empty())
        return {};
    const auto last = items.back();
    items.pop_back();
    return last;
}

std::vector<Bytes> witness_items(const Bytes& witness)
{
    std::vector<Bytes> items;
    if (witness.empty())
        return items;
    Reader reader(witness);
    for (auto count = reader.size(); count > 0; --count)
        items.push_back(reader.sized());
    return items;
}

// The key that an origin (a fingerprint, then indices) names, if it is of this phone's seed.
std::optional<wallet::Key> own_key(ByteView origin)
{
    if (base::read_big_endian<std::uint32_t>(origin) != wallet::master_fingerprint())
        return std::nullopt;
    wallet::KeyPath path;
    for (auto rest = origin.subspan(4); !rest.empty(); rest = rest.subspan(4)) {
        // The top bit marks a hardened step: 0x80000054 becomes index 84, hardened.
        const auto index = base::read_little_endian<std::uint32_t>(rest);
        path.components.push_back({index & 0x7fffffff, index >> 31 != 0});
    }
    return wallet::secp256k1_key(path).value();
}

class Psbt
{
public:
    // The members are initialised in the order of their declaration, and that is the order of the
    // file: the global map must be read before the transaction in it, whose numbers of inputs and
    // outputs say how many maps follow.
    explicit Psbt(ByteView bytes) : reader_(behind_magic(bytes)), global_(read_map()), transaction_(unsigned_one())
    {
        for (std::size_t i = 0; i < transaction_.inputs.size(); ++i)
            inputs_.push_back(read_map());
        for (std::size_t i = 0; i < transaction_.outputs.size(); ++i)
            outputs_.push_back(read_map());
        // Runs last because spent() looks into the maps of the inputs. Taproot signatures cover
        // the outputs that all inputs spend, so the whole list is kept.
        for (std::size_t i = 0; i < inputs_.size(); ++i)
            spent_.push_back(spent(i));
    }

    std::size_t sign()
    {
        std::size_t signatures = 0;
        // Goes over a copy of the map, since sign() inserts signatures into the original and they
        // shouldn't be visited in turn.
        for (std::size_t i = 0; i < inputs_.size(); ++i)
            for (const auto& [name, value] : Map(inputs_[i]))
                signatures += sign(i, name, value);
        return signatures;
    }

    // How many signatures the answer to this PSBT holds. Throws at the first that isn't valid for the transaction.
    std::size_t check(const Psbt& answer) const
    {
        // With equal transactions both sides have the same number of input maps, so the index
        // below fits both. The signatures are checked against the outputs that this PSBT names,
        // not those in the answer.
        if (field(global_, 0) != field(answer.global_, 0))
            refuse("this PSBT holds another transaction");
        std::size_t signatures = 0;
        for (std::size_t i = 0; i < inputs_.size(); ++i) {
            const auto& input = answer.inputs_[i];
            for (const auto& [name, value] : input)
                signatures += check_field(i, input, name, value);
            // Asks for presence and not for content, so an empty final field is checked too
            // instead of passing as an input that isn't completed.
            if (input.contains({final_script}) || input.contains({final_witness}))
                signatures += check_final(i, field(input, final_script), witness_items(field(input, final_witness)));
        }
        return signatures;
    }

    Bytes write() const
    {
        Bytes out{'p', 's', 'b', 't', 0xff};
        write(out, global_);
        for (const auto& map : inputs_)
            write(out, map);
        for (const auto& map : outputs_)
            write(out, map);
        return out;
    }

private:
    bool sign(std::size_t i, ByteView name, ByteView value)
    {
        auto& input = inputs_[i];
        const auto wanted = field(input, sighash_type);
        // The key of this field is the type byte and a public key, its value the origin. An input
        // that wants another signature type is left alone and not counted.
        if (name[0] == derivation && (wanted.empty() || wanted[0] == sighash_all)) {
            const auto key = own_key(value);
            // The key derived from the origin has to be the one named, as a fingerprint alone
            // doesn't prove that the path leads there.
            if (!key || !base::equal(key->public_key, name.subspan(1)))
                return false;
            const auto lock = lock_of(spent_[i], field(input, redeem_script), field(input, witness_script));
            const auto signature = wallet::sign_ecdsa(*key, digest(transaction_, i, lock), sighash_all);
            Bytes entry{partial_signature};
            base::append(entry, key->public_key);
            // False if a signature by this key was there already: it stays as it is and isn't
            // counted as added.
            return input.emplace(entry, signature).second;
        }
        // The value starts with the number of script leaves that the key is for. Zero means that
        // it signs as the internal key, and the origin then follows directly.
        if (name[0] == taproot_derivation && (wanted.empty() || wanted[0] == 0) && value[0] == 0) {
            const auto key = own_key(value.subspan(1));
            if (!key || !base::equal(field(input, taproot_internal_key), ByteView(key->public_key).subspan(1)))
                return false;
            const auto signature = taproot_sign(*key, field(input, taproot_merkle_root),
                                                taproot_digest(transaction_, i, spent_, sighash_default));
            return input.emplace(Bytes{taproot_signature}, base::copy(signature)).second;
        }
        return false;
    }

    // Whether a field holds a signature, which is valid then.
    bool check_field(std::size_t i, const Map& input, ByteView name, ByteView value) const
    {
        if (name[0] == taproot_script_signature)
            refuse(unknown_script);
        if (name.size() == 1 && name[0] == taproot_signature) {
            check_taproot(i, value);
            return true;
        }
        if (name[0] != partial_signature)
            return false;
        const auto key = name.subspan(1);
        const auto script = [&](std::uint8_t kind) { // the request's where the answer leaves it out
            return field(input.contains({kind}) ? input : inputs_[i], kind);
        };
        // Refuses scripts that don't match the hash in the spent output, so the lock is the one
        // that the network would ask for.
        const auto lock = lock_of(spent_[i], script(redeem_script), script(witness_script));
        if (!can_spend(key, lock.script))
            refuse("a signature is by a key that can't spend its input");
        if (!is_valid(value, digest(transaction_, i, lock), key))
            refuse(invalid);
        return true;
    }

    void check_taproot(std::size_t i, ByteView signature) const
    {
        // 64 bytes mean the default type. 65 carry the type at the end, and then it has to be 1.
        const bool has_type = signature.size() == 65;
        const auto type = has_type ? signature.back() : sighash_default;
        if (has_type && type != sighash_all)
            refuse(partial);
        const auto& script = spent_[i].script;
        // The size and the form of the script are tested first, because the conversions behind
        // them need enough bytes.
        if ((signature.size() != 64 && !has_type) || !is_taproot(script) ||
            !base::secp256k1::verify_schnorr(base::to_array<64>(signature),
                                             taproot_digest(transaction_, i, spent_, type),
                                             base::to_array<32>(ByteView(script).subspan(2))))
            refuse(invalid);
    }

    // Checks an input that a wallet has completed, as a node does. Knows only scripts that ask for the signature of one
    // key, or of some of several keys.
    std::size_t check_final(std::size_t i, const Bytes& script, const std::vector<Bytes>& witness) const
    {
        const auto& spent = spent_[i];
        // One witness item is a spend by key. With more items the input goes on as a legacy lock,
        // and the test for leftovers below refuses it.
        if (is_taproot(spent.script) && script.empty() && witness.size() == 1) {
            check_taproot(i, witness.front());
            return 1;
        }
        // Where an output holds a script's hash, the script itself stands behind what satisfies it.
        auto pushed = pushes(script);
        std::vector<ByteView> items(witness.begin(), witness.end());
        const auto redeem = is_script_hash(spent.script) ? take_last(pushed) : ByteView();
        // The witness script is taken off the witness only if the output, or the redeem script
        // inside it, holds its hash. For P2WPKH both items have to stay.
        const bool is_hashed_again = is_witness_script_hash(redeem.empty() ? spent.script : redeem);
        const auto lock = lock_of(spent, redeem, is_hashed_again ? take_last(items) : ByteView());
        const auto signed_digest = digest(transaction_, i, lock);
        const auto& stack = lock.witness ? items : pushed;
        // A witness lock leaves nothing in the script once the redeem script is taken off, and a
        // legacy lock has no witness. Whatever remains on the other side isn't understood here.
        if (!(lock.witness ? pushed : items).empty())
            refuse(unknown_script);

        // A signature and a key, where the key's hash has to rebuild the lock exactly. One of
        // several keys also gives two items, but fails this comparison and goes on below.
        if (stack.size() == 2 && lock.script == script_for(base::hash160(stack[1]))) {
            if (!is_valid(stack[0], signed_digest, stack[1]))
                refuse(invalid);
            return 1;
        }
        // An item that nobody reads stands before the signatures, which come in the order of their keys.
        const auto keys = pushes(lock.script);
        // The script is rebuilt from its pushes and compared whole, so another shape is refused. A
        // stack of three items means two signatures, hence a script that asks for two.
        if (stack.size() < 2 || !stack[0].empty() || lock.script != script_for(stack.size() - 1, keys))
            refuse(unknown_script);
        auto key = keys.begin();
        for (const auto signature : std::span(stack).subspan(1)) {
            // The search goes on behind the last match, so no place in the list serves twice. With
            // keys A, B and C, signatures by A and C pass, while C and then A finds nothing after
            // C and is refused.
            key = std::find_if(key, keys.end(), [&](ByteView by) { return is_valid(signature, signed_digest, by); });
            if (key == keys.end())
                refuse(invalid);
            ++key;
        }
        return stack.size() - 1;
    }

    Output spent(std::size_t i) const
    {
        const auto& input = transaction_.inputs[i];
        // The whole earlier transaction is preferred because its id can be compared with the
        // outpoint, which proves amount and script. The index is tested before it is used.
        if (const auto previous = field(inputs_[i], previous_transaction); !previous.empty()) {
            const Transaction transaction(previous);
            const bool is_it =
                base::equal(base::double_sha256(written(transaction)), ByteView(input.outpoint).first(32));
            if (!is_it || input.output() >= transaction.outputs.size())
                refuse("the PSBT doesn't hold the transaction that an input spends from");
            return transaction.outputs[input.output()];
        }
        const auto output = field(inputs_[i], previous_output);
        // An unknown output doesn't stop the parsing: the empty script makes lock_of refuse once
        // this input is to be signed or checked with it.
        if (output.empty())
            return {};
        Reader reader(output);
        return read_output(reader);
    }

    static ByteView behind_magic(ByteView bytes)
    {
        constexpr std::uint8_t magic[] = {'p', 's', 'b', 't', 0xff};
        if (bytes.size() < 5 || !base::equal(bytes.first(5), magic))
            refuse("this is no PSBT");
        return bytes.subspan(5);
    }

    Transaction unsigned_one() const
    {
        // Version 0 keeps the unsigned transaction under the global key 0, and the parsing rests
        // on it.
        if (!global_.contains({0}))
            refuse("this PSBT isn't of version 0");
        return Transaction(global_.at({0}));
    }

    Map read_map()
    {
        Map map;
        // A key of length zero ends a map, so the maps have no empty key and name[0] can be read
        // elsewhere. Each call goes on where the last one stopped.
        for (auto key = reader_.sized(); !key.empty(); key = reader_.sized())
            map[key] = reader_.sized();
        return map;
    }

    static void write(Bytes& out, const Map& map)
    {
        // Writes all fields, also those of types not known here, but in the order of the sorted
        // map and not as they came.
        for (const auto& [key, value] : map) {
            put_sized(out, key);
            put_sized(out, value);
        }
        out.push_back(0);
    }

    Reader reader_;
    Map global_;
    Transaction transaction_;
    std::vector<Map> inputs_, outputs_;
    std::vector<Output> spent_;
};

} // namespace

Outcome<SignedPsbt> sign_psbt(base::ByteView bytes)
{
    try {
        Psbt psbt(bytes);
        const auto signatures = psbt.sign();
        if (signatures == 0)
            return trouble("no input of this PSBT waits for a signature by this phone");
        return SignedPsbt{psbt.write(), signatures};
    } catch (const std::exception& error) {
        return trouble(std::string("this phone can't sign the PSBT: ") + error.what());
    }
}

Outcome<std::size_t> check_psbt(base::ByteView unsigned_psbt, base::ByteView signed_psbt)
{
    try {
        // Unlike in sign_psbt, zero signatures are a result and not a failure, so the caller has
        // to look at the number.
        return Psbt(unsigned_psbt).check(Psbt(signed_psbt));
    } catch (const std::exception& error) {
        return trouble(error.what());
    }
}

} // namespace phone
