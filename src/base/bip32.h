#pragma once

#include "base/secp256k1.h"

#include <cstdint>
#include <optional>

// Public derivation: the keys of an account's addresses, from the account's public key alone.
namespace base::bip32
{

struct ExtendedKey {
    secp256k1::CompressedKey key;
    ByteArray<32> chain_code;
};

// Nothing for a hardened index (2^31 and above), which only the private key can derive, and for a bad key.
std::optional<ExtendedKey> child(const ExtendedKey& parent, std::uint32_t index);

} // namespace base::bip32
