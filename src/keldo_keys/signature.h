#pragma once

#include "base/bytes.h"
#include "base/hash.h"
#include "base/secp256k1.h"

#include <cstddef>
#include <cstdint>
#include <expected>
#include <string_view>

// Checks the signatures of the accounts that a phone holds.
namespace keldo_keys
{

// A curve, with what becomes of a message before it is signed.
enum class Scheme : std::uint8_t {
    Ed25519,   // signs the message itself
    Secp256k1, // signs its SHA-256; the signature is r and s
    P256,      // the same on the other curve
};

// ML-DSA-65 keys and signatures are known by their lengths. Nothing here can check these signatures.
inline constexpr std::size_t ml_dsa_65_key_size = 1952;
inline constexpr std::size_t ml_dsa_65_signature_size = 3309;

// A result, or the reason for a refusal as a constant text.
template<class T>
using Checked = std::expected<T, std::string_view>;

// Refuses bytes that are no key, and weak keys, whose signatures prove nothing.
Checked<void> check_key(Scheme scheme, base::ByteView key);

// Refuses a high s and whatever else isn't canonical, so that nobody can turn a valid signature into another valid one.
Checked<void> verify(Scheme scheme, base::ByteView key, base::ByteView message, base::ByteView signature);

// An Ethereum signature consists of r, s and a last byte, which is `recovery_base` or one more. The signer's key isn't
// in it, but can be computed from it.
struct Recovered {
    base::secp256k1::UncompressedKey key;
    int recovery_id = 0;
};
Checked<Recovered> recover(const base::Digest& digest, base::ByteView signature, std::uint8_t recovery_base);

// In the signature of a legacy transaction the last byte also tells the chain. For chains above `last_legacy_chain` the
// number is too large for a byte, which then holds its lower eight bits.
inline constexpr std::uint64_t last_legacy_chain = 109;
constexpr std::uint8_t legacy_recovery_base(std::uint64_t chain_id)
{
    return static_cast<std::uint8_t>(2 * chain_id + 35);
}

} // namespace keldo_keys
