/*
 * Checks public keys and signatures for three schemes and recovers the signer's key from Ethereum
 * signatures. check_key and verify pick a helper by scheme; the ECDSA helpers hash the message
 * with SHA-256, while recover takes a finished digest. Each refusal is a constant text, and the
 * first check that fails decides which one the caller gets.
 */
#include "keldo_keys/signature.h"

#include "base/p256.h"
#include "base/result.h"
#include "keldo_keys/p256_derive.h"

#include <sodium.h>

namespace keldo_keys
{
namespace
{

using base::ByteArray;
using base::ByteView;

constexpr std::unexpected bad_key(std::string_view("invalid public key"));
constexpr std::unexpected bad_signature(std::string_view("invalid signature"));
constexpr std::unexpected not_signed(std::string_view("signature does not verify"));
constexpr std::unexpected high_s(std::string_view("noncanonical high-S signature"));

// A point that gives zero when it is multiplied by eight would accept signatures that nobody made.
bool is_weak(const ByteArray<32>& point)
{
    // The neutral element of the curve is encoded as y = 1 with the lowest byte first, hence the
    // leading 1.
    constexpr ByteArray<32> zero = {1};
    auto multiple = point;
    // Three doublings multiply by eight. Their results aren't looked at, so the caller must have
    // made sure that the bytes decode to a point.
    for (int doubled = 0; doubled < 3; ++doubled)
        crypto_core_ed25519_add(multiple.data(), multiple.data(), multiple.data());
    return multiple == zero;
}

Checked<void> check_ed25519_key(ByteView bytes)
{
    const auto key = base::exact<32>(bytes);
    if (!key)
        return std::unexpected(std::string_view("could not convert slice to array"));
    ByteArray<32> sum;
    // The sum itself is thrown away. libsodium refuses to add bytes that don't decode to a point
    // on the curve, which makes the addition a test of the key, and is_weak relies on it.
    if (crypto_core_ed25519_add(sum.data(), key->data(), key->data()) != 0)
        return bad_key;
    if (is_weak(*key))
        return std::unexpected(std::string_view("weak signer key"));
    return {};
}

Checked<void> verify_ed25519(ByteView key, ByteView message, ByteView signature)
{
    TRY(check_ed25519_key(key));
    // libsodium gets bare pointers and reads 64 bytes of signature and 32 of key, so both lengths
    // must be settled before the call.
    if (signature.size() != 64)
        return bad_signature;
    if (crypto_sign_verify_detached(signature.data(), message.data(), message.size(), key.data()) != 0)
        return not_signed;
    return {};
}

Checked<void> verify_secp256k1(ByteView key, ByteView message, ByteView signature)
{
    const auto compact = base::exact<64>(signature);
    if (!compact || !base::secp256k1::has_valid_scalars(*compact))
        return bad_signature;
    // In ECDSA, r with n - s verifies whenever r with s does, n being the order of the curve. Only
    // the lower of the two is accepted.
    if (!base::secp256k1::is_low_s(*compact))
        return high_s;
    if (!base::secp256k1::parse_public_key(key))
        return bad_key;
    if (!base::secp256k1::verify(*compact, base::sha256(message), key))
        return not_signed;
    return {};
}

Checked<void> verify_p256(ByteView key, ByteView message, ByteView signature)
{
    const auto compact = base::exact<64>(signature);
    if (!compact)
        return bad_signature;
    if (!base::p256::is_low_s(*compact))
        return high_s;
    // This lets only compressed keys of 33 bytes through to the verification.
    if (!p256_derive::parse_p256_public_key(key))
        return std::unexpected(std::string_view("invalid P-256 key"));
    if (!base::p256::verify(*compact, base::sha256(message), key))
        return not_signed;
    return {};
}

} // namespace

// Ed25519 keys get a specific reason, the others a common one. For a bad P-256 key the text
// differs from the one that verify gives.
Checked<void> check_key(Scheme scheme, ByteView key)
{
    if (scheme == Scheme::Ed25519)
        return check_ed25519_key(key);
    const bool valid = scheme == Scheme::Secp256k1 ? base::secp256k1::parse_public_key(key).has_value()
                                                   : p256_derive::parse_p256_public_key(key).has_value();
    if (!valid)
        return bad_key;
    return {};
}

Checked<void> verify(Scheme scheme, ByteView key, ByteView message, ByteView signature)
{
    switch (scheme) {
    case Scheme::Ed25519:
        return verify_ed25519(key, message, signature);
    case Scheme::Secp256k1:
        return verify_secp256k1(key, message, signature);
    // P256 lands here, and so would a scheme added to the enum without a case of its own.
    default:
        return verify_p256(key, message, signature);
    }
}

// Success shows only which key fits the signature and the digest. The caller must still compare
// that key with the signer it expects.
Checked<Recovered> recover(const base::Digest& digest, ByteView signature, std::uint8_t recovery_base)
{
    if (signature.size() != 65)
        return std::unexpected(std::string_view("Ethereum signature length mismatch"));
    // The subtraction is done in int, so it can go below zero: with a base of 27, 28 gives 1,
    // while 26 gives -1 and is refused.
    const int recovery_id = signature[64] - recovery_base;
    if (recovery_id != 0 && recovery_id != 1)
        return std::unexpected(std::string_view("Ethereum recovery value mismatch"));
    const auto compact = base::to_array<64>(signature);
    if (!base::secp256k1::has_valid_scalars(compact))
        return bad_signature;
    if (!base::secp256k1::is_low_s(compact))
        return high_s;
    const auto key = base::secp256k1::recover({compact, recovery_id}, digest);
    if (!key)
        return not_signed;
    return Recovered{*key, recovery_id};
}

} // namespace keldo_keys
