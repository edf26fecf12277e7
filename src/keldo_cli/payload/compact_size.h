#pragma once

#include "base/bytes.h"

#include <cstdint>
#include <optional>

// Lengths as Bitcoin and Zcash write them: one byte, or a mark and two, four or eight little-endian ones.
namespace keldo_cli::payload::compact_size
{

// Nothing at the end of the bytes, and for a length that has a shorter form.
std::optional<std::uint64_t> take(base::Cursor& input);
std::optional<base::ByteView> take_sized(base::Cursor& input);

void put(base::Bytes& out, std::uint64_t size);
void put_sized(base::Bytes& out, base::ByteView bytes);

} // namespace keldo_cli::payload::compact_size
