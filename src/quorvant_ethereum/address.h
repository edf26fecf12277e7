#pragma once

#include "base/bytes.h"
#include "base/eip55.h"
#include "quorvant/encodings.h"

#include <expected>
#include <string_view>

namespace quorvant_ethereum
{

using base::checksummed;
using Address = base::ByteArray<20>;

// Takes 40 digits of either case, with or without "0x"; a checksum in their case is not looked at.
std::expected<Address, quorvant::encodings::HexError> parse_address(std::string_view text);

} // namespace quorvant_ethereum
