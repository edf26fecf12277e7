#pragma once

#include "base/bytes.h"
#include "quorvant/encodings.h"

#include <expected>
#include <string>
#include <string_view>

namespace quorvant_ethereum
{

using Address = base::ByteArray<20>;

// Takes 40 digits of either case, with or without "0x"; a checksum in their case is not looked at.
std::expected<Address, quorvant::encodings::HexError> parse_address(std::string_view text);

// The mixed case of EIP-55.
std::string checksummed(const Address& address);

} // namespace quorvant_ethereum
