#pragma once

#include "base/bytes.h"

#include <optional>

namespace keldo_wire::zcash
{

// Undoes the shuffle that spreads every byte of a unified key or address over its whole text. Nothing for a length that
// it isn't defined for.
std::optional<base::Bytes> unjumble(base::ByteView jumbled);

} // namespace keldo_wire::zcash
