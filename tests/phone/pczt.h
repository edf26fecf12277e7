#pragma once

#include "base/bytes.h"
#include "tests/phone/link.h"

#include <cstddef>

namespace phone
{

struct SignedPczt {
    base::Bytes pczt;
    std::size_t signatures = 0; // how many were added
};

// Adds a signature to every transparent input that names a key of this phone's seed by its path.
Outcome<SignedPczt> sign_pczt(base::ByteView pczt);

} // namespace phone
