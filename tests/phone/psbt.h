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

// How many ECDSA signatures a PSBT holds, if every one of them is valid for the transaction in the unsigned one.
Outcome<std::size_t> check_psbt(base::ByteView unsigned_psbt, base::ByteView signed_psbt);

} // namespace phone
