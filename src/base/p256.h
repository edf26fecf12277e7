#pragma once

#include "base/bytes.h"
#include "base/hash.h"

// The P-256 curve: what passkeys and some of Sui's accounts are made of.
namespace base::p256
{

using CompactSignature = ByteArray<64>; // r, then s, big-endian

// Takes a compressed or uncompressed key. Only a signature with a low s verifies.
bool verify(const CompactSignature& signature, const Digest& digest, ByteView key);
bool is_low_s(const CompactSignature& signature);

} // namespace base::p256
