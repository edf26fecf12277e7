#pragma once

#include "quorvant_sui/types.h"

#include <cstdint>
#include <string>
#include <tuple>
#include <variant>
#include <vector>

// The signatures that accounts put under a transaction. They are read to tell a signed transaction from other bytes;
// none is verified.
namespace quorvant_sui
{

template<std::size_t KeySize>
struct SimpleSignature {
    base::ByteArray<64> signature{};
    base::ByteArray<KeySize> key{};
    static constexpr auto members = std::tuple(&SimpleSignature::signature, &SimpleSignature::key);
};
using Ed25519Signature = SimpleSignature<32>;
using Secp256k1Signature = SimpleSignature<33>;
using P256Signature = SimpleSignature<33>;

// A record that stands within another one as a byte string.
template<class T>
struct Embedded {
    T content;

    static base::packed::Result<Embedded> read(base::packed::Reader& reader)
    {
        return Embedded{TRY(base::packed::read<T>(TRY(reader.read<base::Bytes>()), base::packed::bcs))};
    }
    void write(base::packed::Writer& writer) const { writer.put(base::packed::write(content, base::packed::bcs)); }
};
using AnySimpleSignature = Embedded<std::variant<Ed25519Signature, Secp256k1Signature, P256Signature>>;

// A record behind the byte that names its kind.
template<std::uint8_t Flag, class T>
struct Flagged {
    T content;

    static base::packed::Result<Flagged> read(base::packed::Reader& reader)
    {
        if (TRY(reader.read<std::uint8_t>()) != Flag)
            return std::unexpected("a signature of another kind");
        return Flagged{TRY(reader.read<T>())};
    }
    void write(base::packed::Writer& writer) const { writer.put(Flag).put(content); }
};

// A list that has always the same length.
template<class T, std::size_t N>
struct Exactly {
    std::vector<T> items;

    static base::packed::Result<Exactly> read(base::packed::Reader& reader)
    {
        Exactly list{TRY(reader.read<std::vector<T>>())};
        if (list.items.size() != N)
            return std::unexpected("a list has another length");
        return list;
    }
    void write(base::packed::Writer& writer) const { writer.put(items); }
};

// The signature of an account that belongs to a login elsewhere: a proof that its owner has logged in there, and a
// signature by the key that the proof vouches for.
struct ZkLoginSignature {
    struct Number { // decimal, below 2^256
        std::string digits;

        static base::packed::Result<Number> read(base::packed::Reader& reader);
        void write(base::packed::Writer& writer) const { writer.put(digits); }
    };
    struct Claim { // the part of the token that names its issuer, and where in a group of base64 it begins
        std::string text;
        std::uint8_t offset = 0;

        static base::packed::Result<Claim> read(base::packed::Reader& reader);
        void write(base::packed::Writer& writer) const { writer.put(text).put(offset); }
    };
    struct Header { // of the token
        std::string text;

        static base::packed::Result<Header> read(base::packed::Reader& reader);
        void write(base::packed::Writer& writer) const { writer.put(text); }
    };

    Exactly<Number, 3> a;
    Exactly<Exactly<Number, 2>, 3> b;
    Exactly<Number, 3> c;
    Claim issuer;
    Header header;
    Number address_seed;
    std::uint64_t max_epoch = 0;
    AnySimpleSignature signature;
    static constexpr auto members =
        std::tuple(&ZkLoginSignature::a, &ZkLoginSignature::b, &ZkLoginSignature::c, &ZkLoginSignature::issuer,
                   &ZkLoginSignature::header, &ZkLoginSignature::address_seed, &ZkLoginSignature::max_epoch,
                   &ZkLoginSignature::signature);
};

struct PasskeySignature {
    base::Bytes authenticator_data;
    std::string client_data; // JSON
    AnySimpleSignature signature;
    static constexpr auto members =
        std::tuple(&PasskeySignature::authenticator_data, &PasskeySignature::client_data, &PasskeySignature::signature);
};

// What several members sign together.
struct MultiSig {
    struct ZkLoginKey { // the issuer behind its length, and a seed
        base::Bytes bytes;

        static base::packed::Result<ZkLoginKey> read(base::packed::Reader& reader);
        void write(base::packed::Writer& writer) const { writer.put(bytes); }
        bool operator==(const ZkLoginKey&) const = default;
    };
    using Key = std::variant<base::ByteArray<32>, base::ByteArray<33>, base::ByteArray<33>, ZkLoginKey,
                             base::ByteArray<33>>; // the last one is a passkey's
    struct Member {
        Key key;
        std::uint8_t weight = 0;
        static constexpr auto members = std::tuple(&Member::key, &Member::weight);
    };
    using Signature = std::variant<base::ByteArray<64>, base::ByteArray<64>, base::ByteArray<64>,
                                   Embedded<Flagged<5, ZkLoginSignature>>, Embedded<Flagged<6, PasskeySignature>>>;

    std::vector<Signature> signatures;
    std::uint16_t signers = 0; // a bit for each member
    std::vector<Member> committee;
    std::uint16_t threshold = 0;
    bool is_legacy = false; // written with texts for keys and a compressed bitmap

    static base::packed::Result<MultiSig> read(base::packed::Reader& reader);
    void write(base::packed::Writer& writer) const;
};

struct NoSignature {
    static base::packed::Result<NoSignature> read(base::packed::Reader&)
    {
        return std::unexpected("no account signs in this way");
    }
    void write(base::packed::Writer&) const {}
};

using UserSignature = Embedded<std::variant<Ed25519Signature, Secp256k1Signature, P256Signature, MultiSig, NoSignature,
                                            ZkLoginSignature, PasskeySignature>>;

// Whether a signature is one that an account could have made, as far as its form says.
bool signature_matches_legacy_decode(const UserSignature& signature);

} // namespace quorvant_sui
