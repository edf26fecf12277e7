#pragma once

#include "base/bytes.h"

#include <optional>
#include <string>
#include <string_view>

// Bytes as letters: each byte has a word, and is written as the first and last letter of it. A CRC-32 follows the
// bytes.
namespace keldo_wire::bytewords
{

// The number of letters that so many bytes take.
constexpr std::size_t encoded_size(std::size_t bytes)
{
    return 2 * (bytes + 4);
}

std::string encode(base::ByteView bytes);

// Reads lowercase letters alone; nothing when a pair means no byte or the checksum disagrees.
std::optional<base::Bytes> decode(std::string_view letters);

} // namespace keldo_wire::bytewords
