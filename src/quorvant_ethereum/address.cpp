/*
 * Turns hex text into an address of 20 bytes, or returns what is wrong with it.
 */
#include "quorvant_ethereum/address.h"

#include "base/result.h"

namespace quorvant_ethereum
{

using quorvant::encodings::HexError;

std::expected<Address, HexError> parse_address(std::string_view text)
{
    const auto digits = quorvant::encodings::split_hex_prefix(text).value_or(text);
    // An odd count goes on to decode_hex, which gets the prefix too.
    if (digits.size() % 2 == 0 && digits.size() != 40)
        return std::unexpected(HexError{HexError::Kind::InvalidLength});
    return base::to_array<20>(TRY(quorvant::encodings::decode_hex(text)));
}

} // namespace quorvant_ethereum
