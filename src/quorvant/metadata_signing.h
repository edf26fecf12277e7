#pragma once

#include "base/bytes.h"
#include "base/hash.h"
#include "quorvant/chain_metadata.h"

#include <cstdint>
#include <expected>
#include <set>
#include <string>
#include <string_view>
#include <vector>

// What a signature over chain metadata covers: a scope, what the metadata describes, and the metadata itself.
namespace quorvant
{

base::Digest metadata_signing_prehash_v1(base::ByteView scope, base::ByteView context, base::ByteView payload);

base::Digest solana_metadata_prehash(const base::ByteArray<32>& program_id, base::ByteView payload);
base::Digest ethereum_metadata_prehash(std::uint64_t chain_id, const base::ByteArray<20>& address,
                                       base::ByteView payload);

// Joins two texts that name a token, such as its network and its id. Each has its length in front, so that no other two
// texts give the same bytes.
base::Bytes near_token_metadata_scope(base::ByteView first, base::ByteView second);
base::Digest near_token_metadata_prehash(base::ByteView first, base::ByteView second, base::ByteView payload);
base::Digest solana_token_metadata_prehash(base::ByteView first, base::ByteView second, base::ByteView payload);
base::Digest ethereum_token_metadata_prehash(base::ByteView first, base::ByteView second, base::ByteView payload);

enum class SignatureAlgorithm : std::uint8_t { Ed25519, Secp256k1 };

std::string_view name(SignatureAlgorithm algorithm);

// Reads a signer's key in hex. An Ed25519 key has 32 bytes; a secp256k1 key becomes an uncompressed point, also when it
// was given compressed. The error says why the text is no key.
std::expected<base::Bytes, std::string> parse_signer_key(SignatureAlgorithm algorithm, std::string_view key);

// The keys that an environment variable lists, separated by commas. A text that is no key is left out with a warning.
std::vector<base::Bytes> signer_keys_of_environment(SignatureAlgorithm algorithm, const char* variable);

// The key that the metadata was signed with, or why the signature doesn't hold. Whether the key may sign is up to the
// caller.
std::expected<base::Bytes, std::string> verify_signer(SignatureAlgorithm algorithm, const SignatureMetadata& signature,
                                                      const base::Digest& prehash);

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
