#pragma once

#include "base/bytes.h"

#include <optional>
#include <string>
#include <string_view>

namespace base
{

// The Bitcoin alphabet, without a checksum. The work grows with the square of the length, so callers bound their input.
std::string base58(ByteView bytes);
std::optional<Bytes> unbase58(std::string_view text);

// The same with the first four bytes of a double SHA-256 behind the payload.
std::string base58check(ByteView payload);

} // namespace base
