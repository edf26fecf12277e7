/*
 * Reads a key as borsh and gives its text, or "unknown key" and its bytes in hex where that fails.
 */
#include "keldo_decode/near.h"

#include "base/hex.h"
#include "quorvant_near/primitives.h"

namespace keldo_decode::near
{

std::string public_key_display(base::ByteView key)
{
    using namespace quorvant_near::primitives;
    const auto read = base::packed::read<PublicKey>(key, borsh);
    return read ? read->text() : "unknown key " + base::prefixed_hex(key);
}

} // namespace keldo_decode::near
