#pragma once

#include "base/bytes.h"
#include "base/secret.h"

#include <cstdint>
#include <string>

namespace keldo_wire::urtypes
{

// The invitation that the phone scans before a new pairing. Whoever reads it can take the phone's place, so its bytes
// wipe themselves wherever they stand.
struct KeldoPair {
    std::string name;
    std::uint64_t version = 1;
    base::ByteArray<32> fingerprint;
    base::Secret<32> psk;

    base::SecretBytes to_cbor() const;
};

} // namespace keldo_wire::urtypes
