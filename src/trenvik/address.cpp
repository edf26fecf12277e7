#include "trenvik/address.h"

#include "base/base58.h"

namespace trenvik
{

std::optional<Address> parse_address(std::string_view text)
{
    if (text.size() > 44) // what 32 bytes need at most
        return std::nullopt;
    const auto bytes = base::unbase58(text);
    return bytes ? base::exact<32>(*bytes) : std::nullopt;
}

} // namespace trenvik
