#pragma once

#include "base/bytes.h"
#include "base/hash.h"

#include <cstdint>
#include <set>

// What a signature over chain metadata covers: a scope, what the metadata describes, and the metadata itself. Verifying
// is the callers' business, because each chain has its own keys.
namespace quorvant
{

base::Digest metadata_signing_prehash_v1(base::ByteView scope, base::ByteView context, base::ByteView payload);

base::Digest solana_metadata_prehash(const base::ByteArray<32>& program_id, base::ByteView payload);
base::Digest ethereum_metadata_prehash(std::uint64_t chain_id, const base::ByteArray<20>& address,
                                       base::ByteView payload);

// Two texts that name a token, such as its network and its id, set apart by their lengths.
base::Bytes near_token_metadata_scope(base::ByteView first, base::ByteView second);
base::Digest near_token_metadata_prehash(base::ByteView first, base::ByteView second, base::ByteView payload);
base::Digest solana_token_metadata_prehash(base::ByteView first, base::ByteView second, base::ByteView payload);
base::Digest ethereum_token_metadata_prehash(base::ByteView first, base::ByteView second, base::ByteView payload);

// The public keys, in their raw encoding, whose signatures make metadata trusted.
class SignerAllowlist
{
public:
    void insert(base::ByteView key) { keys_.insert(base::copy(key)); }
    bool contains(base::ByteView key) const { return keys_.contains(base::copy(key)); }
    std::size_t size() const { return keys_.size(); }

private:
    std::set<base::Bytes> keys_;
};

} // namespace quorvant
