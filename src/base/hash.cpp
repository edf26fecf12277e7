/*
 * Wraps the hashes of libsodium, OpenSSL and zlib, and the Keccak sponge, behind functions that
 * take byte views and return digests. Those that take pieces feed them to one running state in
 * order, so where the input is split doesn't change the result. The SHA-256 and HMAC states are
 * wiped once the digest is out, because keys and secrets leave traces in them.
 */
#include "base/hash.h"

#include "base/keccak.h"
#include "base/secret.h"

#include <algorithm>
#include <stdexcept>

#include <openssl/evp.h>
#include <openssl/provider.h>
#include <sodium.h>
#include <zlib.h>

namespace base
{

Sha256::Sha256()
{
    crypto_hash_sha256_init(&state_);
}

Sha256::~Sha256()
{
    wipe(&state_, sizeof state_);
}

Sha256& Sha256::update(ByteView bytes)
{
    crypto_hash_sha256_update(&state_, bytes.data(), bytes.size());
    return *this;
}

// Finishing alters the state, so it works on a copy. The object can take more input afterwards,
// and a second call gives the same digest.
Digest Sha256::finish() const
{
    auto state = state_;
    Digest digest;
    crypto_hash_sha256_final(&state, digest.data());
    wipe(&state, sizeof state);
    return digest;
}

Digest sha256(Pieces input)
{
    Sha256 hash;
    for (const auto piece : input)
        hash.update(piece);
    return hash.finish();
}

Digest hmac_sha256(ByteView key, Pieces input)
{
    crypto_auth_hmacsha256_state state;
    crypto_auth_hmacsha256_init(&state, key.data(), key.size());
    for (const auto piece : input)
        crypto_auth_hmacsha256_update(&state, piece.data(), piece.size());
    Digest tag;
    crypto_auth_hmacsha256_final(&state, tag.data());
    wipe(&state, sizeof state);
    return tag;
}

// The key may have any length; the streaming interface takes its size, unlike the one-shot call
// with its fixed key.
ByteArray<64> hmac_sha512(ByteView key, Pieces input)
{
    crypto_auth_hmacsha512_state state;
    crypto_auth_hmacsha512_init(&state, key.data(), key.size());
    for (const auto piece : input)
        crypto_auth_hmacsha512_update(&state, piece.data(), piece.size());
    ByteArray<64> tag;
    crypto_auth_hmacsha512_final(&state, tag.data());
    wipe(&state, sizeof state);
    return tag;
}

namespace
{

Digest sponge256(Sponge::Padding padding, Pieces input)
{
    // Keccak's state has 200 bytes. A digest of 32 bytes sets twice as many aside as capacity,
    // which leaves 136 to absorb input.
    Sponge sponge(136, padding);
    for (const auto piece : input)
        sponge.absorb(piece);
    Digest digest;
    sponge.squeeze(digest);
    return digest;
}

} // namespace

Digest keccak256(Pieces input)
{
    return sponge256(Sponge::Padding::Keccak, input);
}

Digest sha3_256(Pieces input)
{
    return sponge256(Sponge::Padding::Sha3, input);
}

// The size is itself an input of the hash, so a short digest isn't the beginning of a longer one.
// No key is used.
Bytes blake2b(std::size_t size, ByteView personalisation, ByteView input)
{
    constexpr ByteArray<crypto_generichash_blake2b_SALTBYTES> no_salt{};
    ByteArray<crypto_generichash_blake2b_PERSONALBYTES> personal{};
    // The copy has no bound of its own: the caller keeps the personalisation within the 16 bytes.
    std::ranges::copy(personalisation, personal.begin());
    Bytes digest(size);
    crypto_generichash_blake2b_salt_personal(digest.data(), size, input.data(), input.size(), nullptr, 0,
                                             no_salt.data(), personal.data());
    return digest;
}

ByteArray<20> ripemd160(ByteView input)
{
    // OpenSSL 3 keeps this hash in its legacy provider, which a program may load beside the default one.
    static EVP_MD* const algorithm = [] {
        // The lookup runs once, and its result is kept for as long as the program runs. A failed
        // one is kept as well, so every later call throws.
        EVP_MD* found = EVP_MD_fetch(nullptr, "RIPEMD160", nullptr);
        // The last argument keeps the default provider available; without it, loading another one
        // by hand would turn that fallback off.
        if (found == nullptr && OSSL_PROVIDER_try_load(nullptr, "legacy", 1) != nullptr)
            found = EVP_MD_fetch(nullptr, "RIPEMD160", nullptr);
        return found;
    }();
    ByteArray<20> digest;
    if (algorithm == nullptr || EVP_Digest(input.data(), input.size(), digest.data(), nullptr, algorithm, nullptr) != 1)
        throw std::runtime_error("libcrypto has no RIPEMD-160");
    return digest;
}

std::uint32_t crc32(ByteView input)
{
    // This variant takes the length as a size_t, where zlib's plain `crc32` takes an unsigned int,
    // which is too narrow for very long inputs.
    return static_cast<std::uint32_t>(::crc32_z(0, input.data(), input.size()));
}

} // namespace base
