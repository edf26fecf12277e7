#pragma once

#include "base/bytes.h"

#include <initializer_list>

#include <sodium/crypto_hash_sha256.h>

namespace base
{

using Digest = ByteArray<32>;

// A running SHA-256. Copying it forks the computation; it wipes its state, because secrets pass through it.
class Sha256
{
public:
    Sha256();
    Sha256(const Sha256&) = default;
    Sha256& operator=(const Sha256&) = default;
    ~Sha256();

    Sha256& update(ByteView bytes);
    Digest finish() const;

private:
    crypto_hash_sha256_state state_;
};

// Each takes its input in pieces, as if they stood behind one another.
using Pieces = std::initializer_list<ByteView>;

Digest sha256(Pieces input);
Digest hmac_sha256(ByteView key, Pieces input);
ByteArray<64> hmac_sha512(ByteView key, Pieces input);

// The original Keccak padding, which Ethereum uses, and the standardised SHA-3.
Digest keccak256(Pieces input);
Digest sha3_256(Pieces input);

// BLAKE2b with a personalisation of at most 16 bytes, padded with zeros. The output has 1 to 64 bytes.
Bytes blake2b(std::size_t size, ByteView personalisation, ByteView input);

ByteArray<20> ripemd160(ByteView input);

// Detects accidental changes, but not deliberate ones.
std::uint32_t crc32(ByteView input);

inline Digest sha256(ByteView input)
{
    return sha256({input});
}
inline Digest keccak256(ByteView input)
{
    return keccak256({input});
}
inline Digest double_sha256(ByteView input)
{
    return sha256(sha256(input));
}
inline ByteArray<20> hash160(ByteView input)
{
    return ripemd160(sha256(input));
}

} // namespace base
