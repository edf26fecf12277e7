#pragma once

#include "base/bytes.h"
#include "base/hash.h"
#include "base/secret.h"

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>

// ML-KEM-768 of FIPS 203. Its time and its memory accesses depend on public values alone.
namespace keldo_wire::ml_kem
{

inline constexpr std::size_t public_key_size = 1184;
inline constexpr std::size_t ciphertext_size = 1088;

using PublicKey = base::ByteArray<public_key_size>;
using Ciphertext = base::ByteArray<ciphertext_size>;
using SharedSecret = base::Secret<32>;

// Sixteen rows of sixteen coefficients, so that all arithmetic is done on whole rows.
struct Polynomial {
    using Row = std::array<std::int16_t, 16>;
    alignas(64) std::array<Row, 16> rows;
};
using Vector = std::array<Polynomial, 3>;
using Matrix = std::array<Vector, 3>;

struct SecretVector : Vector {
    ~SecretVector() { base::wipe(data(), sizeof(Vector)); }
};

struct Encapsulation {
    Ciphertext ciphertext;
    SharedSecret secret;
};

// A public key with all that is computed from it once.
class EncapsulationKey
{
public:
    // Nothing when a coefficient isn't reduced: such bytes are no public key.
    static std::optional<EncapsulationKey> parse(std::span<const std::uint8_t, public_key_size> bytes);

    Encapsulation encapsulate(std::span<const std::uint8_t, 32> randomness) const;

private:
    friend class DecapsulationKey;
    EncapsulationKey() = default;

    Ciphertext encrypt(std::span<const std::uint8_t, 32> message, std::span<const std::uint8_t, 32> coins) const;

    Matrix matrix_;
    Vector key_;
    base::Digest hash_;
};

class DecapsulationKey
{
public:
    // The seed is d, then z.
    explicit DecapsulationKey(const base::Secret<64>& seed);

    const PublicKey& public_key() const { return public_key_; }

    // A ciphertext that wasn't made for this key gives a secret that nobody knows, instead of a refusal, and takes the
    // same time. So a sender learns nothing about the key from it.
    SharedSecret decapsulate(std::span<const std::uint8_t, ciphertext_size> ciphertext) const;

private:
    SecretVector key_;
    EncapsulationKey encapsulation_key_;
    PublicKey public_key_;
    base::Secret<32> rejection_;
};

} // namespace keldo_wire::ml_kem
