#include "keldo_decode/near.h"

#include "base/base58.h"
#include "base/hex.h"

namespace keldo_decode::near
{

base::Digest ml_dsa65_handle(base::ByteView public_key)
{
    return base::sha3_256({base::bytes_of("near:ml-dsa-65-pubkey-hash:v1"), public_key});
}

std::string public_key_display(base::ByteView key)
{
    if (key.empty() || key.front() > 2)
        return "unknown key " + base::prefixed_hex(key);
    constexpr std::string_view names[] = {"ed25519:", "secp256k1:", "ml-dsa-65-hash:"};
    const auto type = key.front();
    const auto content = key.subspan(1);
    return std::string(names[type]) + base::base58(type == 2 ? ml_dsa65_handle(content) : content);
}

} // namespace keldo_decode::near
