#include "quorvant/metadata_signing.h"

#include <string_view>

namespace quorvant
{
namespace
{

constexpr std::string_view domain = "quorvant-metadata-v1";

base::ByteArray<8> length_of(base::ByteView part)
{
    return base::little_endian<std::uint64_t>(part.size());
}

base::Digest token_metadata_prehash(std::string_view scope, base::ByteView first, base::ByteView second,
                                    base::ByteView payload)
{
    return metadata_signing_prehash_v1(base::bytes_of(scope), near_token_metadata_scope(first, second), payload);
}

} // namespace

base::Digest metadata_signing_prehash_v1(base::ByteView scope, base::ByteView context, base::ByteView payload)
{
    base::Sha256 hash;
    for (const auto part : {base::bytes_of(domain), scope, context, payload})
        hash.update(length_of(part)).update(part);
    return hash.finish();
}

base::Digest solana_metadata_prehash(const base::ByteArray<32>& program_id, base::ByteView payload)
{
    return metadata_signing_prehash_v1(base::bytes_of("solana"), program_id, payload);
}

base::Digest ethereum_metadata_prehash(std::uint64_t chain_id, const base::ByteArray<20>& address,
                                       base::ByteView payload)
{
    auto context = base::copy(base::big_endian(chain_id));
    base::append(context, address);
    return metadata_signing_prehash_v1(base::bytes_of("ethereum"), context, payload);
}

base::Bytes near_token_metadata_scope(base::ByteView first, base::ByteView second)
{
    base::Bytes context;
    for (const auto part : {first, second}) {
        base::append(context, length_of(part));
        base::append(context, part);
    }
    return context;
}

base::Digest near_token_metadata_prehash(base::ByteView first, base::ByteView second, base::ByteView payload)
{
    return token_metadata_prehash("near-token-metadata", first, second, payload);
}

base::Digest solana_token_metadata_prehash(base::ByteView first, base::ByteView second, base::ByteView payload)
{
    return token_metadata_prehash("solana-token-metadata", first, second, payload);
}

base::Digest ethereum_token_metadata_prehash(base::ByteView first, base::ByteView second, base::ByteView payload)
{
    return token_metadata_prehash("ethereum-token-metadata", first, second, payload);
}

} // namespace quorvant
