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

// How many signatures a PSBT holds, if every one of them is valid for the whole transaction in the unsigned one, and by
// a key that can spend its input. Inputs that a wallet has completed have to be spent as their scripts ask. Refused for
// scripts that this can't run.
Outcome<std::size_t> check_psbt(base::ByteView unsigned_psbt, base::ByteView signed_psbt);

} // namespace phone
