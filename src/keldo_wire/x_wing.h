#pragma once

#include "base/bytes.h"
#include "base/secret.h"
#include "keldo_wire/ml_kem.h"

#include <cstddef>
#include <optional>

// X-Wing: ML-KEM-768 and X25519 combined, so that a shared secret stays secret as long as one of the two holds.
namespace keldo_wire::x_wing
{

inline constexpr std::size_t public_key_size = ml_kem::public_key_size + 32;
inline constexpr std::size_t ciphertext_size = ml_kem::ciphertext_size + 32;

using PublicKey = base::ByteArray<public_key_size>;
using Ciphertext = base::ByteArray<ciphertext_size>;
using SharedSecret = base::Secret<32>;
using Seed = base::Secret<32>;

struct Encapsulation {
    Ciphertext ciphertext;
    SharedSecret secret;
};

// Whether the bytes are a key that others can encapsulate to: both parts valid, the X25519 part of no low order.
bool is_public_key(const PublicKey& key);

// Nothing when the bytes are no such key.
std::optional<Encapsulation> encapsulate(const PublicKey& key, const base::Secret<64>& randomness);

class DecapsulationKey
{
public:
    explicit DecapsulationKey(const Seed& seed);

    const Seed& seed() const { return seed_; }
    const PublicKey& public_key() const { return public_key_; }

    // Nothing when the sender's X25519 share contributes nothing to the secret.
    std::optional<SharedSecret> decapsulate(const Ciphertext& ciphertext) const;

private:
    DecapsulationKey(const Seed& seed, const base::Secret<96>& expanded);

    Seed seed_;
    ml_kem::DecapsulationKey ml_kem_;
    base::Secret<32> x25519_;
    PublicKey public_key_;
};

} // namespace keldo_wire::x_wing
