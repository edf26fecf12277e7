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

// The lengths by which the keys are known whose signatures nothing here can check, and these signatures.
inline constexpr std::size_t ml_dsa_65_key_size = 1952;
inline constexpr std::size_t ml_dsa_65_signature_size = 3309;

// Why something is refused, in a constant text.
template<class T>
using Checked = std::expected<T, std::string_view>;

// Whether the bytes are a key that can vouch for anything.
Checked<void> check_key(Scheme scheme, base::ByteView key);

// Every message has one signature by a key that verifies: a high s and all that isn't canonical is refused.
Checked<void> verify(Scheme scheme, base::ByteView key, base::ByteView message, base::ByteView signature);

// An Ethereum signature names no key, but yields it: r, s, and a number that is `recovery_base` or one more.
struct Recovered {
    base::secp256k1::UncompressedKey key;
    int recovery_id = 0;
};
Checked<Recovered> recover(const base::Digest& digest, base::ByteView signature, std::uint8_t recovery_base);

// The last number of such a signature tells the chain, too, if it is over a legacy transaction. It has one byte, so
// only its lower part is left for the chains behind `last_legacy_chain`.
inline constexpr std::uint64_t last_legacy_chain = 109;
constexpr std::uint8_t legacy_recovery_base(std::uint64_t chain_id)
{
    return static_cast<std::uint8_t>(2 * chain_id + 35);
}

} // namespace keldo_keys
