#pragma once

#include "base/bytes.h"

#include <optional>

// The rules for accounts on the P-256 curve.
namespace keldo_keys::p256_derive
{

// A compressed key whose point is known to lie on the curve.
using PublicKey = base::ByteArray<33>;

// Reads the compressed form alone; nothing for any other bytes.
std::optional<PublicKey> parse_p256_public_key(base::ByteView bytes);

} // namespace keldo_keys::p256_derive
