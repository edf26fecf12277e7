/*
 * Derives keys from one fixed seed and signs with them. The functions that return a key go through
 * derive(), which starts at the master key and takes one HMAC step for each component of the path.
 * A Key carries its secret, chain code and public key together, since the next step may need any
 * of them. Most curve work is left to libraries, but ECDSA on P-256 is put together here from
 * OpenSSL's point multiplication and Boost's integers. The same inputs give the same keys and
 * signatures in each run.
 */
#include "tests/phone/wallet.h"

#include "base/bech32.h"
#include "base/hex.h"
#include "tests/secp256k1.h"

#include <boost/multiprecision/cpp_int.hpp>
#include <openssl/ec.h>
#include <openssl/obj_mac.h>
#include <secp256k1.h>
#include <sodium.h>

namespace phone::wallet
{
namespace
{

using boost::multiprecision::uint512_t;
using PublicKey = base::ByteArray<33>;

constexpr std::string_view seed = "5eb00bbddcf069084889a8ab9155568165f5c453ccb85e70811aaed6f6da5fc1"
                                  "9a5ac40b389cd370d086206dec8aa6c43daea6690f20ad3d8d48b2d2ce9e38e4";

// The orders are held in 512 bits so that the product of two 256-bit numbers fits before it is
// reduced.
const uint512_t p256_order("0xffffffff00000000ffffffffffffffffbce6faada7179e84f3b9cac2fc632551");
const uint512_t secp256k1_order("0xfffffffffffffffffffffffffffffffebaaedce6af48a03bbfd25e8cd0364141");

uint512_t number(base::ByteView bytes)
{
    uint512_t value;
    import_bits(value, bytes.begin(), bytes.end());
    return value;
}

// Writes the low 256 bits in big-endian order, with leading zeros. Higher bits would be lost, so
// callers pass numbers below 2^256.
base::ByteArray<32> bytes_of(const uint512_t& value)
{
    base::ByteArray<32> out{};
    for (std::size_t i = 0; i < 32; ++i)
        out[31 - i] = static_cast<std::uint8_t>((value >> (8 * i)) & 0xff);
    return out;
}

PublicKey p256_point(base::ByteView scalar)
{
    const std::unique_ptr<EC_GROUP, decltype(&EC_GROUP_free)> group(EC_GROUP_new_by_curve_name(NID_X9_62_prime256v1),
                                                                    EC_GROUP_free);
    const std::unique_ptr<EC_POINT, decltype(&EC_POINT_free)> point(EC_POINT_new(group.get()), EC_POINT_free);
    const std::unique_ptr<BIGNUM, decltype(&BN_free)> factor(
        BN_bin2bn(scalar.data(), static_cast<int>(scalar.size()), nullptr), BN_free);
    PublicKey out;
    // The scalar in the third argument multiplies the curve's generator. The null point and factor
    // mean that nothing else is added.
    EC_POINT_mul(group.get(), point.get(), factor.get(), nullptr, nullptr, nullptr);
    EC_POINT_point2oct(group.get(), point.get(), POINT_CONVERSION_COMPRESSED, out.data(), out.size(), nullptr);
    return out;
}

PublicKey secp256k1_point(base::ByteView scalar)
{
    return test::secp256k1::public_key(base::Secret<32>(base::to_array<32>(scalar)));
}

PublicKey ed25519_point(base::ByteView secret)
{
    PublicKey out{};
    base::Secret<64> expanded;
    // The key is written from the second byte on, which leaves the leading zero that SLIP-10 puts
    // before an Ed25519 public key.
    crypto_sign_seed_keypair(out.data() + 1, expanded.data(), secret.data());
    return out;
}

// SLIP-10, of which BIP-32 is the first case. Ed25519 has no order here, because its keys aren't added.
struct Curve {
    std::string_view master;
    // Null means that child keys aren't added to their parent, and derive() then refuses steps
    // that aren't hardened.
    const uint512_t* order;
    PublicKey (*point)(base::ByteView);
};
constexpr Curve secp256k1 = {"Bitcoin seed", &secp256k1_order, secp256k1_point};
constexpr Curve ed25519 = {"ed25519 seed", nullptr, ed25519_point};

Key key_of(const Curve& curve, base::ByteView secret, base::ByteView chain_code)
{
    return {base::Secret<32>(base::to_array<32>(secret)), base::to_array<32>(chain_code), curve.point(secret)};
}

// The HMAC is keyed with the curve's name, so one seed gives unrelated trees. The first 32 bytes
// are the secret and the last 32 the chain code.
Key master(const Curve& curve)
{
    const auto both = base::hmac_sha512(base::bytes_of(curve.master), {*base::unhex(seed)});
    return key_of(curve, base::ByteView(both).first(32), base::ByteView(both).last(32));
}

Outcome<Key> derive(const Curve& curve, const KeyPath& path)
{
    // A path without a fingerprint is taken to belong to this seed.
    if (path.source_fingerprint && *path.source_fingerprint != master_fingerprint())
        return trouble("the key " + path.to_string() + " belongs to another seed");
    auto key = master(curve);
    for (const auto& [index, hardened] : path.components) {
        if (!hardened && curve.order == nullptr)
            return trouble("Ed25519 has no key " + path.to_string());
        // A hardened step sets the top bit of the index: 44' becomes 2147483692, or 8000002c in
        // hexadecimal.
        const auto number_of_child = base::big_endian(index | static_cast<std::uint32_t>(hardened) << 31);
        const base::ByteArray<1> zero{};
        // A hardened child depends on the parent's secret, any other on the public key alone. The
        // zero byte brings the secret to the 33 bytes of a public key.
        const auto both = hardened ? base::hmac_sha512(key.chain_code, {zero, key.secret, number_of_child})
                                   : base::hmac_sha512(key.chain_code, {key.public_key, number_of_child});
        auto secret = base::to_array<32>(both);
        if (curve.order != nullptr)
            secret = bytes_of((number(secret) + number(key.secret)) % *curve.order);
        key = key_of(curve, secret, base::ByteView(both).last(32));
    }
    return key;
}

// RFC 6979.
uint512_t p256_nonce(const Key& key, const base::Digest& digest)
{
    const auto reduced = bytes_of(number(digest) % p256_order);
    base::Digest state, nonce_key{};
    state.fill(1);
    // The bytes 0 and 1 keep the two rounds apart. Each round replaces the key first and then the
    // state made with it.
    for (const std::uint8_t round : {0, 1}) {
        nonce_key = base::hmac_sha256(nonce_key, {state, std::array{round}, key.secret, reduced});
        state = base::hmac_sha256(nonce_key, {state});
    }
    return number(base::hmac_sha256(nonce_key, {state}));
}

} // namespace

std::uint32_t master_fingerprint()
{
    static const auto fingerprint = base::read_big_endian<std::uint32_t>(base::hash160(master(secp256k1).public_key));
    return fingerprint;
}

base::Digest seed_fingerprint()
{
    // The braces make a single byte with the value 64, the length of the seed, which ZIP 32 puts
    // before the seed.
    base::Bytes input{64};
    base::append(input, *base::unhex(seed));
    return base::to_array<32>(base::blake2b(32, base::bytes_of("Zcash_HD_Seed_FP"), input));
}

Outcome<Key> secp256k1_key(const KeyPath& path)
{
    return derive(secp256k1, path);
}

Outcome<Key> p256_key(const KeyPath& path)
{
    // As Sui's wallets have it: the number comes from the secp256k1 tree, and only the point is on the other curve.
    auto key = TRY(derive(secp256k1, path));
    key.public_key = p256_point(key.secret);
    return key;
}

Outcome<Key> ed25519_key(const KeyPath& path)
{
    return derive(ed25519, path);
}

base::ByteArray<64> sign_ed25519(const Key& key, base::ByteView message)
{
    base::ByteArray<32> public_key;
    base::Secret<64> expanded;
    base::ByteArray<64> signature;
    // A Key keeps only the 32-byte seed, but libsodium signs with a 64-byte secret key, so that is
    // expanded anew here.
    crypto_sign_seed_keypair(public_key.data(), expanded.data(), key.secret.data());
    crypto_sign_detached(signature.data(), nullptr, message.data(), message.size(), expanded.data());
    return signature;
}

base::ByteArray<64> sign_p256(const Key& key, const base::Digest& digest)
{
    const auto& n = p256_order;
    const auto nonce = p256_nonce(key, digest);
    // Dropping the first byte of the compressed point leaves its x coordinate, which is reduced to
    // give r.
    const auto r = number(base::ByteView(p256_point(bytes_of(nonce))).subspan(1)) % n;
    // The order is prime, so raising to n - 2 gives the inverse by Fermat's little theorem.
    const uint512_t inverse = powm(nonce, uint512_t(n - 2), n);
    uint512_t s = inverse * ((number(digest) + r * number(key.secret)) % n) % n;
    // Both s and n - s would verify. The lower one is chosen, as Sui demands.
    if (s > n / 2)
        s = n - s;
    base::ByteArray<64> signature;
    std::ranges::copy(bytes_of(s), std::ranges::copy(bytes_of(r), signature.begin()).out);
    return signature;
}

base::Bytes sign_ecdsa(const Key& key, const base::Digest& digest, std::uint8_t sighash_type)
{
    const auto compact = test::secp256k1::sign(key.secret, digest).signature;
    secp256k1_ecdsa_signature signature;
    secp256k1_ecdsa_signature_parse_compact(secp256k1_context_static, &signature, compact.data());
    // 72 bytes are the most that DER needs here: two integers of up to 33 bytes with 2 bytes of
    // header each, and 2 for the sequence. The call replaces size with the length used.
    base::Bytes out(72);
    std::size_t size = out.size();
    secp256k1_ecdsa_signature_serialize_der(secp256k1_context_static, out.data(), &size, &signature);
    out.resize(size);
    out.push_back(sighash_type);
    return out;
}

KeyPath path(std::string_view text)
{
    KeyPath path;
    // Drops "m/", so the text must have at least these two characters.
    text.remove_prefix(2);
    while (!text.empty()) {
        const auto piece = text.substr(0, text.find('/'));
        // Removes the piece and its slash. The last piece has no slash, and min() keeps the cut
        // within the text.
        text.remove_prefix(std::min(text.size(), piece.size() + 1));
        // stoul() stops at the apostrophe, so "44'" gives 44 and is marked as hardened.
        path.components.push_back({static_cast<std::uint32_t>(std::stoul(std::string(piece))), piece.ends_with('\'')});
    }
    return path;
}

base::ByteArray<20> ethereum_address(const Key& key)
{
    return base::secp256k1::ethereum_address(base::secp256k1::parse_public_key(key.public_key).value());
}

base::Digest sui_address(const Key& key, std::uint8_t scheme)
{
    base::Bytes input{scheme};
    base::append(input, scheme == 0 ? key.ed25519() : base::ByteView(key.public_key));
    return base::to_array<32>(base::blake2b(32, {}, input));
}

std::string cosmos_address(const Key& key, const std::string& prefix)
{
    // The 20 bytes of the hash become 32 groups of five bits, the unit of a Bech32 character.
    return base::bech32({prefix, base::to_five_bits(base::hash160(key.public_key)), base::Bech32Checksum::Bech32});
}

} // namespace phone::wallet
