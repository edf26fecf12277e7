/*
 * Derives compressed public keys and makes recoverable signatures with libsecp256k1. Both
 * functions use one shared context, and both throw std::invalid_argument when the library refuses
 * the secret.
 */
#pragma once

#include "base/secp256k1.h"
#include "base/secret.h"

#include <stdexcept>

#include <secp256k1_recovery.h>

// What only phones do: the programs themselves never hold such a key.
namespace test::secp256k1
{

inline const secp256k1_context* context()
{
    // Made on the first call and kept until the program ends.
    static const secp256k1_context* const created = secp256k1_context_create(SECP256K1_CONTEXT_NONE);
    return created;
}

inline base::secp256k1::CompressedKey public_key(const base::Secret<32>& secret)
{
    secp256k1_pubkey key;
    if (secp256k1_ec_pubkey_create(context(), &key, secret.data()) != 1)
        throw std::invalid_argument("no secp256k1 key");
    base::secp256k1::CompressedKey out;
    // Goes in as the room in the buffer and comes back as the number of bytes written.
    std::size_t size = out.size();
    secp256k1_ec_pubkey_serialize(context(), out.data(), &size, &key, SECP256K1_EC_COMPRESSED);
    return out;
}

inline base::secp256k1::RecoverableSignature sign(const base::Secret<32>& secret, const base::Digest& digest)
{
    secp256k1_ecdsa_recoverable_signature signature;
    // The two null arguments choose the library's default nonce function, which is deterministic,
    // so the same secret and digest give the same signature.
    if (secp256k1_ecdsa_sign_recoverable(context(), &signature, digest.data(), secret.data(), nullptr, nullptr) != 1)
        throw std::invalid_argument("no secp256k1 key");
    base::secp256k1::RecoverableSignature out;
    secp256k1_ecdsa_recoverable_signature_serialize_compact(context(), out.signature.data(), &out.recovery_id,
                                                            &signature);
    return out;
}

} // namespace test::secp256k1
