#pragma once

#include "base/hash.h"
#include "base/hex.h"
#include "base/json.h"
#include "base/secp256k1.h"
#include "keldo_hypercore/error.h"

#include <cstdint>
#include <string>
#include <string_view>

namespace keldo_hypercore
{

// Exactly 32 lowercase hex digits.
Result<void> request_id(std::string_view text);

// Reads what base::prefixed_hex writes, the one form in which addresses, identifiers and digests are accepted, so that
// equal texts mean equal bytes. Defined for 16, 20 and 32 bytes.
template<std::size_t N>
Result<base::ByteArray<N>> unhex(std::string_view text);

// The big-endian number that "0x" and 1 to 64 lowercase digits mean.
Result<base::ByteArray<32>> scalar_bytes(std::string_view text);

struct Signature {
    std::string r;
    std::string s;
    std::uint8_t v = 0;

    // The same numbers without leading zeros.
    Result<Signature> normalized() const;

    bool operator==(const Signature&) const = default;
    static const base::json::Record record;
};

std::string eth_address(const base::secp256k1::UncompressedKey& key);

// The address whose key made a signature over a digest. A high s is refused, never turned into a low one.
Result<std::string> recover_address(const base::Digest& digest, const Signature& signature);

} // namespace keldo_hypercore
