/*
 * Joins an ML-KEM and an X25519 key agreement into one shared secret. Public keys and ciphertexts
 * have the same layout, the ML-KEM part first and 32 bytes of X25519 last. The sender and the
 * holder of the seed each compute both inner secrets and pass them through combine, which gives
 * the same result only if both absorb the same values in the same order.
 */
#include "keldo_wire/x_wing.h"

#include "base/keccak.h"

#include <sodium.h>

namespace keldo_wire::x_wing
{
namespace
{

using X25519 = std::span<const std::uint8_t, 32>;

std::span<const std::uint8_t, ml_kem::public_key_size> ml_kem_part(const PublicKey& key)
{
    return std::span(key).first<ml_kem::public_key_size>();
}

X25519 x25519_part(const PublicKey& key)
{
    return std::span(key).last<32>();
}

// Nothing when the point is of low order, so that the product is zero whatever the scalar.
std::optional<base::Secret<32>> multiply(X25519 scalar, X25519 point)
{
    base::Secret<32> product;
    if (crypto_scalarmult(product.data(), scalar.data(), point.data()) != 0)
        return std::nullopt;
    return product;
}

// With rate 136 and this padding the sponge is SHA3-256. The input is four values of 32 bytes and
// a label of 6, 134 bytes in all. The key is always the recipient's, so decapsulation passes its
// own public key here.
SharedSecret combine(const ml_kem::SharedSecret& ml_kem, const base::Secret<32>& x25519, X25519 share, X25519 key)
{
    SharedSecret secret;
    base::Sponge(136, base::Sponge::Padding::Sha3)
        .absorb(ml_kem)
        .absorb(x25519)
        .absorb(share)
        .absorb(key)
        .absorb(base::bytes_of("\\.//^\\"))
        .squeeze(secret.span());
    return secret;
}

// SHAKE256 stretches the seed to 64 bytes for ML-KEM and 32 for X25519.
base::Secret<96> expand(const Seed& seed)
{
    base::Secret<96> out;
    base::Sponge(136, base::Sponge::Padding::Shake).absorb(seed).squeeze(out.span());
    return out;
}

} // namespace

bool is_public_key(const PublicKey& key)
{
    // Any scalar would do: X25519 clears its low three bits, which makes it a multiple of 8, and
    // that sends a point of low order to zero.
    base::ByteArray<32> nines;
    nines.fill(9);
    return ml_kem::EncapsulationKey::parse(ml_kem_part(key)) && multiply(nines, x25519_part(key));
}

std::optional<Encapsulation> encapsulate(const PublicKey& key, const base::Secret<64>& randomness)
{
    const auto ephemeral = randomness.view().last<32>();
    const auto x25519 = multiply(ephemeral, x25519_part(key));
    const auto ml_kem_key = ml_kem::EncapsulationKey::parse(ml_kem_part(key));
    if (!x25519 || !ml_kem_key)
        return std::nullopt;

    // The first 32 random bytes serve ML-KEM and the last 32 are the ephemeral scalar, so the two
    // halves never overlap.
    const auto inner = ml_kem_key->encapsulate(randomness.view().first<32>());
    Encapsulation out;
    const auto share = std::span(out.ciphertext).last<32>();
    std::ranges::copy(inner.ciphertext, out.ciphertext.begin());
    // Writes into the ciphertext through share, and must come before combine, which absorbs the
    // same bytes.
    crypto_scalarmult_base(share.data(), ephemeral.data());
    out.secret = combine(inner.secret, *x25519, share, x25519_part(key));
    return out;
}

// Delegates so that both private parts are cut from a single expansion.
DecapsulationKey::DecapsulationKey(const Seed& seed) : DecapsulationKey(seed, expand(seed)) {}

DecapsulationKey::DecapsulationKey(const Seed& seed, const base::Secret<96>& expanded)
    : seed_(seed), ml_kem_(base::Secret<64>(expanded.view().first<64>())), x25519_(expanded.view().last<32>())
{
    std::ranges::copy(ml_kem_.public_key(), public_key_.begin());
    crypto_scalarmult_base(public_key_.data() + ml_kem::public_key_size, x25519_.data());
}

std::optional<SharedSecret> DecapsulationKey::decapsulate(const Ciphertext& ciphertext) const
{
    const auto share = std::span(ciphertext).last<32>();
    const auto x25519 = multiply(x25519_.view(), share);
    if (!x25519)
        return std::nullopt;
    const auto ml_kem = ml_kem_.decapsulate(std::span(ciphertext).first<ml_kem::ciphertext_size>());
    return combine(ml_kem, *x25519, share, x25519_part(public_key_));
}

} // namespace keldo_wire::x_wing
