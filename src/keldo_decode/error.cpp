/*
 * Puts a refusal into words by joining the fixed beginning of its kind to the text it carries.
 */
#include "keldo_decode/error.h"

#include <string_view>

namespace keldo_decode
{

std::string DecodeError::message() const
{
    // In the order of Kind, since the kind is the index: Unsupported is 6 and picks "unsupported:
    // ".
    constexpr std::string_view beginnings[] = {
        "payload too large",
        "malformed payload: ",
        "unsupported account: ",
        "nothing to sign for this account",
        "bad derivation: ",
        "output claims this vault's key but does not verify: ",
        "unsupported: ",
        "multisig: ",
        "wrong network: ",
        "spend does not belong to this account: ",
        "recipient address mismatch: ",
    };
    return std::string(beginnings[static_cast<std::size_t>(kind)]) + text;
}

} // namespace keldo_decode
