#pragma once

#include "base/bytes.h"

#include <string>

namespace keldo_decode::near
{

// A public key behind the byte that names its type, as people see it: "ed25519:…". Of an ML-DSA-65 key, which is far
// too long to show, its handle stands there.
std::string public_key_display(base::ByteView key);

} // namespace keldo_decode::near
