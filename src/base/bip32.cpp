/*
 * Derives a child key from a public one: a single HMAC-SHA512 over key and index gives 32 bytes to
 * add to the key and 32 for the new chain code.
 */
#include "base/bip32.h"

namespace base::bip32
{

std::optional<ExtendedKey> child(const ExtendedKey& parent, std::uint32_t index)
{
    if (index >= std::uint32_t{1} << 31)
        return std::nullopt;
    const auto hash = hmac_sha512(parent.chain_code, {parent.key, big_endian(index)});
    const auto key = secp256k1::add(parent.key, to_array<32>(hash));
    if (!key)
        return std::nullopt;
    return ExtendedKey{*key, to_array<32>(ByteView(hash).last(32))};
}

} // namespace base::bip32
