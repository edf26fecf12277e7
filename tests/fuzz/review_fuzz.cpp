// Feeds: keldo_decode
#include "base/hex.h"
#include "keldo_decode/review/store.h"

#include <cstdlib>

using namespace keldo_decode::review;

namespace
{

// Ties a decoding method to an account that suits it, so that a request isn't turned down for its
// path or key before the payload is looked at.
struct Kind {
    keldo_decode::Result<std::uint64_t> (ReviewStore::*decode)(const Request& request, std::uint64_t now);
    std::string_view path;
    std::string_view public_key; // the one that signs the seeds
};

constexpr std::string_view secp256k1 = "0279be667ef9dcbbac55a06295ce870b07029bfcdb2dce28d959f2815b16f81798";

constexpr std::string_view near = "8a88e3dd7409f195fd52db2d3cba5d72ca6709bf1d94121bf3748801b40f6f5c";

// The order matters to saved inputs: their first byte selects a row by its remainder, so inserting
// or moving a row makes them test something else.
constexpr Kind kinds[] = {
    {&ReviewStore::decode_ethereum_request, "m/44'/60'/0'/0/0", secp256k1},
    {&ReviewStore::decode_eip712, "m/44'/60'/0'/0/0", secp256k1},
    {&ReviewStore::decode_cosmos_direct, "m/44'/118'/0'/0/0", secp256k1},
    {&ReviewStore::decode_cosmos_amino, "m/44'/118'/0'/0/0", secp256k1},
    {&ReviewStore::decode_solana_message, "m/44'/501'/0'/0'",
     "9af211329b2fc82e5efe906062c730082819b23fe8394bc435e0b1bf0458eb54"},
    {&ReviewStore::decode_sui, "m/44'/784'/0'/0'/0'",
     "d75a980182b10ab7d54bfed3c964073a0ee172f3daa62325af021a68f707511a"},
    {&ReviewStore::decode_near, "m/44'/397'/0'", near},
    {&ReviewStore::decode_near_nep413, "m/44'/397'/0'", near},
};

} // namespace

// The first byte chooses the kind of request, and the rest is its payload.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size)
{
    // The first byte is read below, so there has to be one.
    if (size == 0)
        return 0;
    // With eight rows, a first byte of 10 gives row 2, decode_cosmos_direct.
    const auto& kind = kinds[data[0] % std::size(kinds)];
    const base::ByteView payload(data + 1, size - 1);
    const auto public_key = *base::unhex(kind.public_key);
    // A new store for each input keeps a finding repeatable from that input alone.
    ReviewStore store(1);
    // All kinds get the same request, whether or not they use each part of it. A payload that
    // begins with the byte 2 is marked as typed, as Ethereum's transactions of type 2 begin.
    const auto id = (store.*kind.decode)({.payload = payload,
                                          .account = {kind.path, public_key},
                                          .chain_id = 1,
                                          .is_typed = !payload.empty() && payload.front() == 2,
                                          .near_account_id = "alice.near"},
                                         0);
    if (!id)
        return 0;
    // An id that was just given out must be good for taking the review at the same moment; if it
    // isn't, value() throws and the run stops as a finding.
    const auto review = store.take(*id, 0).value();
    for (const auto& row : review.rows.fields()) {
        // A line break inside a row could make one row look like two.
        if (row.value.contains('\n') || row.label.contains('\n'))
            std::abort();
        // A single row that wasn't decoded is enough to keep the review from being called
        // complete.
        if (!row.decoded && review.completeness() == Completeness::Complete)
            std::abort();
    }
    return 0;
}
