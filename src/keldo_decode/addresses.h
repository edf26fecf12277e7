#pragma once

#include "base/bytes.h"
#include "base/secp256k1.h"
#include "keldo_decode/error.h"

#include <string>
#include <string_view>

namespace keldo_decode::addresses
{

// The text by which an account that a phone exported receives: its address, or for NEAR its public key.
Result<std::string> receiving_identity(std::string_view chain, bool is_testnet, std::string_view key_scheme,
                                       std::string_view path, base::ByteView public_key);

// Read an account's public key, or say which one was expected.
Result<base::secp256k1::CompressedKey> secp(base::ByteView public_key);
Result<base::ByteArray<32>> ed25519(base::ByteView public_key);

} // namespace keldo_decode::addresses
