/*
 * Encodes hashed Cosmos keys as bech32 addresses and adds the closing rows of a review. Both kinds
 * of key are first reduced to 20 bytes, each by its own hash, and then share one check of the
 * prefix.
 */
#include "keldo_decode/cosmos.h"

#include "base/bech32.h"
#include "base/hash.h"
#include "base/hex.h"
#include "base/text.h"

#include <algorithm>

namespace keldo_decode::cosmos
{
namespace
{

constexpr std::size_t longest_prefix = 83;

Result<std::string> bech32(std::string_view prefix, base::ByteView hash)
{
    if (prefix.empty() || prefix.size() > longest_prefix)
        return malformed("an address prefix has 1 to 83 characters");
    if (!std::ranges::all_of(prefix, [](char c) { return c > ' ' && c < '\x7f'; }))
        return malformed("invalid character in an address prefix");
    const auto lowercase = base::lowercase(prefix);
    // `COSMOS` passes and is encoded as `cosmos`, but `Cosmos` is refused, since bech32 forbids
    // mixed case.
    if (prefix != lowercase && prefix != base::uppercase(prefix))
        return malformed("mixed-case address prefix");
    return base::bech32({lowercase, base::to_five_bits(hash), base::Bech32Checksum::Bech32});
}

} // namespace

Result<std::string> secp256k1_address(std::string_view prefix, const base::ByteArray<33>& public_key)
{
    return bech32(prefix, base::hash160(public_key));
}

Result<std::string> ml_dsa65_address(std::string_view prefix, base::ByteView public_key)
{
    // SHA-256 cut to 20 bytes, unlike the hash160 of a secp256k1 key, so the two functions aren't
    // interchangeable.
    return bech32(prefix, base::ByteView(base::sha256(public_key)).first(20));
}

void finish(review::Review& review)
{
    // Null for a key without a scheme and for one with another kind of scheme; neither gets the
    // warning.
    const auto* scheme =
        review.key.scheme ? std::get_if<keldo_keys::registry::SecpDerived>(&*review.key.scheme) : nullptr;
    if (scheme != nullptr && scheme->from_secp256k1)
        review.rows.local("Key warning", "Derived from the secp256k1 key at this path. Not quantum-safe.");
    review.rows.local("Sign bytes SHA-256", base::hex(review.digest()));
}

} // namespace keldo_decode::cosmos
