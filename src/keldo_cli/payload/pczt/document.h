/*
 * Holds a partially created transaction as plain structs that follow the order of its encoding. A
 * Document has the global fields and a bundle for each kind of input and output, and nested
 * structs list their fields in a tuple called members, through which packed can go over them.
 * Types whose form on the wire is special, such as Number, Map and Leavable, have their own read
 * and write instead. Where the two encodings differ, these ask the reader or writer for the
 * version of its format, so the structs themselves are the same for both.
 */
#pragma once

#include "base/bytes.h"
#include "base/packed.h"

#include <algorithm>
#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <tuple>
#include <utility>
#include <vector>

// Partially created Zcash transactions, in both encodings of the format.
namespace keldo_cli::payload::pczt
{

namespace packed = base::packed;
using base::ByteArray;
using base::Bytes;

using Hash = ByteArray<32>;

// The types in which the format differs from the others that `packed` knows.

// A whole number, seven bits a byte. The signed one, of 128 bits, alternates between the signs: 0, -1, 1, -2 ...
template<class Int>
struct Number {
    // Stored as an ordinary integer; the seven-bit form exists only in the bytes.
    Int value = 0;

    Number() = default;
    // Converts implicitly, as does the operator below, so that fields of this type can be used
    // like plain integers.
    Number(Int number) : value(number) {}
    operator Int() const { return value; }

    static packed::Result<Number> read(packed::Reader& reader);
    void write(packed::Writer& writer) const;
};
// The keyword keeps compilers from warning about a type that isn't standard C++.
__extension__ using Signed128 = __int128;
using U32 = Number<std::uint32_t>;
using U64 = Number<std::uint64_t>;
using I128 = Number<Signed128>;

// Entries in the order of their keys, of which each is there once.
template<class Key, class Value>
struct Map {
    // The keys have to rise strictly. Reading checks this, but code that fills the entries itself
    // has to keep the order, because find searches by halves and write puts them out as they
    // stand.
    std::vector<std::pair<Key, Value>> entries;

    // Null if the key isn't there. The pointer leads into the entries, so it is good only until
    // they change or the map goes away.
    const Value* find(const Key& key) const
    {
        // The search ends at the first key that isn't less than the wanted one, which may be a
        // larger key or the end, so both have to be ruled out.
        const auto entry = std::ranges::lower_bound(entries, key, {}, &std::pair<Key, Value>::first);
        return entry == entries.end() || entry->first != key ? nullptr : &entry->second;
    }
    bool operator==(const Map&) const = default;

    static packed::Result<Map> read(packed::Reader& reader)
    {
        Map map;
        map.entries = TRY(reader.read<decltype(map.entries)>());
        // Finds the first neighbours of which the left key is greater than or equal to the right
        // one. Keys 1, 2, 2 fail at the second pair and 1, 3, 2 at the last; no entry or a single
        // one passes.
        const auto misplaced =
            std::ranges::adjacent_find(map.entries, std::greater_equal(), &std::pair<Key, Value>::first);
        if (misplaced != map.entries.end())
            return std::unexpected("a key is there twice or out of order");
        return map;
    }
    void write(packed::Writer& writer) const { writer.put(entries); }
};

// A field that the second encoding may leave out. The first one has zeros in its place.
template<class T>
struct Leavable {
    // Empty means left out. After reading the first encoding it is set even if the bytes are
    // zeros, so zeros there aren't taken for a missing field.
    std::optional<T> value = {};

    static packed::Result<Leavable> read(packed::Reader& reader)
    {
        if (reader.format().version == 1)
            return Leavable{TRY(reader.read<T>())};
        return Leavable{TRY(reader.read<std::optional<T>>())};
    }
    // The first encoding can't tell a missing value from zeros: an empty field written there comes
    // back as a set one with the value T().
    void write(packed::Writer& writer) const
    {
        if (writer.format().version == 1)
            writer.put(value.value_or(T()));
        else
            writer.put(value);
    }
};

// Of the notes in a bundle. The first encoding knows only the older ones.
struct NoteVersion {
    // Stays false for the first encoding, where nothing is read or written for it.
    bool newer = false;

    static packed::Result<NoteVersion> read(packed::Reader& reader);
    void write(packed::Writer& writer) const;
};

// The ciphertext of an output's note. The second encoding can hold the memo instead, which the signer then encrypts.
struct Ciphertext {
    // Tells which of the two the bytes hold. It comes before them in the second encoding and has
    // no place in the first, where it stays false on reading.
    bool is_memo = false;
    Bytes bytes;

    bool operator==(const Ciphertext&) const = default;

    static packed::Result<Ciphertext> read(packed::Reader& reader);
    void write(packed::Writer& writer) const;
};

using Proprietary = Map<std::string, Bytes>;

// Says which key of which seed is meant, as the steps from the seed's master key. The hardened
// step 44 is stored as 2147483648 + 44 = 2147483692.
struct Path {
    Hash seed_fingerprint{};
    std::vector<U32> indices; // 2^31 is added to the hardened ones

    static constexpr auto members = std::tuple(&Path::seed_fingerprint, &Path::indices);
};

// What holds for the whole transaction. The order in members is the order on the wire, here and in
// the structs below, so a field that is moved or added there changes the format.
struct Global {
    U32 tx_version, version_group_id, consensus_branch_id;
    std::optional<U32> fallback_lock_time;
    U32 expiry_height, coin_type;
    std::uint8_t tx_modifiable = 0;
    Proprietary proprietary;

    static constexpr auto members = std::tuple(
        &Global::tx_version, &Global::version_group_id, &Global::consensus_branch_id, &Global::fallback_lock_time,
        &Global::expiry_height, &Global::coin_type, &Global::tx_modifiable, &Global::proprietary);
};

using PublicKey = ByteArray<33>;

// Names the output that is spent and collects what is needed to sign for it. An input may require
// a time, a height, both or neither; lock_time_of has no answer when one input knows only times
// and another only heights.
struct TransparentInput {
    Hash prevout_txid{};
    U32 prevout_index;
    std::optional<U32> sequence, required_time_lock_time, required_height_lock_time;
    std::optional<Bytes> script_sig;
    U64 value;
    Bytes script_pubkey;
    std::optional<Bytes> redeem_script;
    // Signatures by the public key that made them, so there is at most one for a key.
    Map<PublicKey, Bytes> partial_signatures;
    std::uint8_t sighash_type = 1;
    Map<PublicKey, Path> bip32_derivation;
    // The four maps of preimages lead from a hash to the bytes that give it. Their keys have 20 or
    // 32 bytes, the length of the hash in question.
    Map<ByteArray<20>, Bytes> ripemd160_preimages;
    Map<Hash, Bytes> sha256_preimages;
    Map<ByteArray<20>, Bytes> hash160_preimages;
    Map<Hash, Bytes> hash256_preimages;
    Proprietary proprietary;

    static constexpr auto members = std::tuple(
        &TransparentInput::prevout_txid, &TransparentInput::prevout_index, &TransparentInput::sequence,
        &TransparentInput::required_time_lock_time, &TransparentInput::required_height_lock_time,
        &TransparentInput::script_sig, &TransparentInput::value, &TransparentInput::script_pubkey,
        &TransparentInput::redeem_script, &TransparentInput::partial_signatures, &TransparentInput::sighash_type,
        &TransparentInput::bip32_derivation, &TransparentInput::ripemd160_preimages,
        &TransparentInput::sha256_preimages, &TransparentInput::hash160_preimages, &TransparentInput::hash256_preimages,
        &TransparentInput::proprietary);
};

// The value and the script are part of the transaction. The other fields describe the output, such
// as the keys behind it or the address that the user entered.
struct TransparentOutput {
    U64 value;
    Bytes script_pubkey;
    std::optional<Bytes> redeem_script;
    Map<PublicKey, Path> bip32_derivation;
    std::optional<std::string> user_address;
    Proprietary proprietary;

    static constexpr auto members = std::tuple(&TransparentOutput::value, &TransparentOutput::script_pubkey,
                                               &TransparentOutput::redeem_script, &TransparentOutput::bip32_derivation,
                                               &TransparentOutput::user_address, &TransparentOutput::proprietary);
};

struct Transparent {
    std::vector<TransparentInput> inputs;
    std::vector<TransparentOutput> outputs;

    static constexpr auto members = std::tuple(&Transparent::inputs, &Transparent::outputs);
};

using Signature = std::optional<ByteArray<64>>;

// The place of a note in the tree, with the hashes beside its way to the root.
using Witness = std::pair<U32, std::array<Hash, 32>>;

// The first three fields are there in both encodings, unlike their counterparts in ActionSpend,
// which may be left out. The optional ones are filled in as the work on the transaction goes on.
struct SaplingSpend {
    Hash cv{}, nullifier{}, rk{};
    std::optional<ByteArray<192>> zkproof;
    Signature spend_auth_sig;
    std::optional<ByteArray<43>> recipient;
    std::optional<U64> value;
    std::optional<Hash> rcm, rseed, rcv;
    std::optional<ByteArray<64>> proof_generation_key;
    std::optional<Witness> witness;
    std::optional<Hash> alpha;
    std::optional<Path> zip32_derivation;
    std::optional<Hash> dummy_ask;
    Proprietary proprietary;

    static constexpr auto members = std::tuple(
        &SaplingSpend::cv, &SaplingSpend::nullifier, &SaplingSpend::rk, &SaplingSpend::zkproof,
        &SaplingSpend::spend_auth_sig, &SaplingSpend::recipient, &SaplingSpend::value, &SaplingSpend::rcm,
        &SaplingSpend::rseed, &SaplingSpend::rcv, &SaplingSpend::proof_generation_key, &SaplingSpend::witness,
        &SaplingSpend::alpha, &SaplingSpend::zip32_derivation, &SaplingSpend::dummy_ask, &SaplingSpend::proprietary);
};

// Its ciphertext is plain bytes in both encodings; only ActionOutput can hold a memo in its place.
struct SaplingOutput {
    Hash cv{}, cmu{}, ephemeral_key{};
    Bytes enc_ciphertext, out_ciphertext;
    std::optional<ByteArray<192>> zkproof;
    std::optional<ByteArray<43>> recipient;
    std::optional<U64> value;
    std::optional<Hash> rseed, rcv, ock;
    std::optional<Path> zip32_derivation;
    std::optional<std::string> user_address;
    Proprietary proprietary;

    static constexpr auto members = std::tuple(
        &SaplingOutput::cv, &SaplingOutput::cmu, &SaplingOutput::ephemeral_key, &SaplingOutput::enc_ciphertext,
        &SaplingOutput::out_ciphertext, &SaplingOutput::zkproof, &SaplingOutput::recipient, &SaplingOutput::value,
        &SaplingOutput::rseed, &SaplingOutput::rcv, &SaplingOutput::ock, &SaplingOutput::zip32_derivation,
        &SaplingOutput::user_address, &SaplingOutput::proprietary);
};

// The sum has its sign within the number, so -5 is written as 9. Orchard writes the amount 5 and a
// separate flag for the sign instead.
struct Sapling {
    std::vector<SaplingSpend> spends;
    std::vector<SaplingOutput> outputs;
    I128 value_sum;
    Leavable<Hash> anchor;
    std::optional<Hash> bsk;

    static constexpr auto members =
        std::tuple(&Sapling::spends, &Sapling::outputs, &Sapling::value_sum, &Sapling::anchor, &Sapling::bsk);
};

// The spending half of an action. Leavable fields have zeros in the first encoding when they are
// empty, whereas optional ones are marked as absent in both.
struct ActionSpend {
    Leavable<Hash> nullifier, rk;
    Signature spend_auth_sig;
    std::optional<ByteArray<43>> recipient;
    std::optional<U64> value;
    std::optional<Hash> rho, rseed;
    std::optional<ByteArray<96>> fvk;
    std::optional<Witness> witness;
    std::optional<Hash> alpha;
    std::optional<Path> zip32_derivation;
    std::optional<Hash> dummy_sk;
    Proprietary proprietary;

    static constexpr auto members = std::tuple(
        &ActionSpend::nullifier, &ActionSpend::rk, &ActionSpend::spend_auth_sig, &ActionSpend::recipient,
        &ActionSpend::value, &ActionSpend::rho, &ActionSpend::rseed, &ActionSpend::fvk, &ActionSpend::witness,
        &ActionSpend::alpha, &ActionSpend::zip32_derivation, &ActionSpend::dummy_sk, &ActionSpend::proprietary);
};

// The receiving half of an action. Only here can the ciphertext be replaced by a memo, which is
// why it has a type of its own.
struct ActionOutput {
    Leavable<Hash> cmx;
    Hash ephemeral_key{};
    Ciphertext enc_ciphertext;
    Bytes out_ciphertext;
    std::optional<ByteArray<43>> recipient;
    std::optional<U64> value;
    std::optional<Hash> rseed, ock;
    std::optional<Path> zip32_derivation;
    std::optional<std::string> user_address;
    Proprietary proprietary;

    static constexpr auto members = std::tuple(
        &ActionOutput::cmx, &ActionOutput::ephemeral_key, &ActionOutput::enc_ciphertext, &ActionOutput::out_ciphertext,
        &ActionOutput::recipient, &ActionOutput::value, &ActionOutput::rseed, &ActionOutput::ock,
        &ActionOutput::zip32_derivation, &ActionOutput::user_address, &ActionOutput::proprietary);
};

// Pairs one spend with one output, so an Orchard bundle has a single list where Sapling has two.
struct Action {
    Leavable<Hash> cv_net;
    ActionSpend spend;
    ActionOutput output;
    std::optional<Hash> rcv;

    static constexpr auto members = std::tuple(&Action::cv_net, &Action::spend, &Action::output, &Action::rcv);
};

// The Orchard pool, and Ironwood, which has the same form.
struct Orchard {
    // The initial values matter: they are what a bundle has when the second encoding leaves it
    // out.
    std::vector<Action> actions = {};
    std::uint8_t flags = 3;
    U64 value_sum = {};
    bool value_sum_is_negative = false;
    Leavable<Hash> anchor = {};
    NoteVersion note_version = {};
    std::optional<Bytes> zkproof = {};
    std::optional<Hash> bsk = {};

    static constexpr auto members =
        std::tuple(&Orchard::actions, &Orchard::flags, &Orchard::value_sum, &Orchard::value_sum_is_negative,
                   &Orchard::anchor, &Orchard::note_version, &Orchard::zkproof, &Orchard::bsk);
};

// The bundles stand in the order in which they are read. Each is there even if the transaction
// doesn't use it, and then has empty lists.
struct Document {
    Global global;
    Transparent transparent;
    Sapling sapling;
    Orchard orchard;
    // Differs from an empty Orchard in its flags and in having the newer notes. Document::read
    // passes this value on as the one for a missing bundle, so both cases end up the same.
    Orchard ironwood = {.flags = 7, .note_version = {true}};

    static packed::Result<Document> read(base::ByteView bytes);

    // In the first encoding, which has no room for Ironwood.
    Bytes write() const;
};

} // namespace keldo_cli::payload::pczt
