#pragma once

#include "base/bytes.h"
#include "base/hash.h"
#include "keldo_decode/error.h"

namespace keldo_decode::sui
{

using Address = base::ByteArray<32>;

base::Digest blake2b256(base::ByteView prefix, base::ByteView body);

Address address(const base::ByteArray<32>& ed25519_key);
Result<Address> address_p256(base::ByteView public_key);

// What the phone signs for a transaction.
base::Digest intent_digest(base::ByteView transaction);

} // namespace keldo_decode::sui
