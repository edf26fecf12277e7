#pragma once

#include "base/bytes.h"
#include "base/hash.h"

#include <optional>

// The secp256k1 curve: what Bitcoin, Zcash, Ethereum, Cosmos and Tron keys are made of.
namespace base::secp256k1
{

using CompressedKey = ByteArray<33>;
using UncompressedKey = ByteArray<65>;  // 04, then x and y
using CompactSignature = ByteArray<64>; // r, then s, big-endian

struct RecoverableSignature {
    CompactSignature signature;
    int recovery_id = 0; // 0 to 3
};

// Reads a compressed or uncompressed point of the curve; nothing for any other bytes.
std::optional<UncompressedKey> parse_public_key(ByteView bytes);
std::optional<CompressedKey> compress(ByteView key);

// The sum of the key and the scalar's multiple of the generator. Nothing for a bad key, for a scalar that is not below
// the group's order, and when the sum is no key.
std::optional<CompressedKey> add(ByteView key, const ByteArray<32>& scalar);

// Reads the strict DER form of r and s.
std::optional<CompactSignature> parse_der_signature(ByteView der);

// Only a signature with a low s verifies.
bool verify(const CompactSignature& signature, const Digest& digest, ByteView key);
bool is_low_s(const CompactSignature& signature);

// Whether r and s are both numbers that a signature can have: neither zero nor as large as the group's order.
bool has_valid_scalars(const CompactSignature& signature);

// Recovers the key that made a signature over a digest, and verifies the signature with it.
std::optional<UncompressedKey> recover(const RecoverableSignature& signature, const Digest& digest);

// Keys without the sign of y, as Taproot has them, with the signatures of BIP 340.
using XOnlyKey = ByteArray<32>;
bool verify_schnorr(const CompactSignature& signature, const Digest& digest, const XOnlyKey& key);

// Whether the sum of `from` and the scalar's multiple of the generator is `key`, with an odd or an even y as `odd`
// says.
bool is_moved(const XOnlyKey& key, bool odd, const XOnlyKey& from, const Digest& scalar);

// The last 20 bytes of the key's Keccak hash: the account that Ethereum and its kin derive from a key.
ByteArray<20> ethereum_address(const UncompressedKey& key);

} // namespace base::secp256k1
