/*
 * Puts X-Wing keys and operations behind results that name a refusal. Bytes from outside have
 * their length checked before they become fixed-size arrays, and a PeerIdentity exists only once
 * its key has passed validation.
 */
#include "keldo_wire/identity.h"

namespace keldo_wire::identity
{

Fingerprint fingerprint(const PublicKey& key)
{
    // The label keeps this hash apart from other SHA-256 uses, such as the one for the words.
    return base::sha256({base::bytes_of("keldo/wire/v1/identity"), key});
}

StaticKey StaticKey::from_seed(const Seed& seed)
{
    return StaticKey(std::make_shared<const x_wing::DecapsulationKey>(seed));
}

Result<StaticKey> StaticKey::generate(entropy::Entropy& entropy)
{
    // The seed determines the whole key pair, so storing it is enough for from_seed() to restore
    // the same identity.
    return from_seed(TRY(entropy::random<32>(entropy)));
}

Result<PeerIdentity> PeerIdentity::from_bytes(base::ByteView bytes)
{
    if (bytes.size() != x_wing::public_key_size)
        return refuse(Kind::Malformed, "identity length");
    auto key = std::make_shared<const PublicKey>(base::to_array<x_wing::public_key_size>(bytes));
    if (!x_wing::is_public_key(*key))
        return refuse(Kind::Kem);
    return PeerIdentity(std::move(key));
}

Result<Encapsulation> encapsulate(base::ByteView public_key, const base::Secret<64>& randomness)
{
    const auto key = base::exact<x_wing::public_key_size>(public_key);
    if (!key)
        return refuse(Kind::Kem);
    auto encapsulation = x_wing::encapsulate(*key, randomness);
    if (!encapsulation)
        return refuse(Kind::Kem);
    return *std::move(encapsulation);
}

// Success doesn't prove the ciphertext genuine: ML-KEM answers an altered one with an unrelated
// secret, not an error.
Result<SharedSecret> decapsulate(const x_wing::DecapsulationKey& key, base::ByteView ciphertext)
{
    const auto whole = base::exact<x_wing::ciphertext_size>(ciphertext);
    if (!whole)
        return refuse(Kind::Kem);
    const auto secret = key.decapsulate(*whole);
    if (!secret)
        return refuse(Kind::Kem);
    return *secret;
}

} // namespace keldo_wire::identity
