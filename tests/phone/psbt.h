#pragma once

#include "base/bytes.h"
#include "tests/phone/link.h"

#include <cstddef>

namespace phone
{

struct SignedPsbt {
    base::Bytes psbt;
    std::size_t signatures = 0; // how many were added
};

// Adds a signature to every input whose key the PSBT says to be of this phone's seed: P2PKH, P2WPKH and P2WSH, both
// also inside P2SH, and Taproot by its key.
Outcome<SignedPsbt> sign_psbt(base::ByteView psbt);

} // namespace phone
