#include "quorvant_ethereum/address.h"

#include "base/hash.h"
#include "base/hex.h"
#include "base/result.h"

namespace quorvant_ethereum
{

using quorvant::encodings::HexError;

std::expected<Address, HexError> parse_address(std::string_view text)
{
    const auto digits = quorvant::encodings::split_hex_prefix(text).value_or(text);
    if (digits.size() % 2 == 0 && digits.size() != 40)
        return std::unexpected(HexError{HexError::Kind::InvalidLength});
    return base::to_array<20>(TRY(quorvant::encodings::decode_hex(text)));
}

std::string checksummed(const Address& address)
{
    auto text = base::hex(address);
    const auto hash = base::hex(base::keccak256(base::bytes_of(text)));
    for (std::size_t i = 0; i < text.size(); ++i) {
        if (text[i] >= 'a' && hash[i] >= '8')
            text[i] = static_cast<char>(text[i] - 'a' + 'A');
    }
    return "0x" + text;
}

} // namespace quorvant_ethereum
