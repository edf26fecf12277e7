#include "keldo_decode/sui.h"

#include "keldo_keys/p256_derive.h"

namespace keldo_decode::sui
{
namespace
{

// What stands in front of a public key in its address's hash.
constexpr std::uint8_t ed25519_flag = 0;
constexpr std::uint8_t p256_flag = 2;

} // namespace

base::Digest blake2b256(base::ByteView prefix, base::ByteView body)
{
    auto input = base::copy(prefix);
    base::append(input, body);
    return base::to_array<32>(base::blake2b(32, {}, input));
}

Address address(const base::ByteArray<32>& ed25519_key)
{
    return blake2b256({&ed25519_flag, 1}, ed25519_key);
}

Result<Address> address_p256(base::ByteView public_key)
{
    if (!keldo_keys::p256_derive::parse_p256_public_key(public_key))
        return unsupported_account("invalid compressed P-256 public key");
    return blake2b256({&p256_flag, 1}, public_key);
}

base::Digest intent_digest(base::ByteView transaction)
{
    constexpr base::ByteArray<3> intent{}; // a transaction, in the first version of its form, for Sui itself
    return blake2b256(intent, transaction);
}

} // namespace keldo_decode::sui
