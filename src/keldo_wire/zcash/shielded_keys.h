#pragma once

#include "base/bytes.h"

// What the Zcash protocol demands of a shielded viewing key before anything may be derived from it.
namespace keldo_wire::zcash
{

inline constexpr std::size_t sapling_key_size = 128;
inline constexpr std::size_t orchard_key_size = 96;

// The key's points must be in their one canonical encoding and in the group of prime order.
bool is_sapling_viewing_key(base::ByteView bytes);

// The key is a point's x-coordinate and two numbers, each in its one canonical encoding.
bool is_orchard_viewing_key(base::ByteView bytes);

} // namespace keldo_wire::zcash
