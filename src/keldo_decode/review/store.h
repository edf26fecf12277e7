#pragma once

#include "keldo_decode/review/flow.h"
#include "keldo_policy/review.h"

#include <cstdint>
#include <expected>

namespace keldo_decode::review
{

using keldo_policy::review::ReviewError;
using keldo_policy::review::ReviewRegistry;

// Reviews requests, and keeps each review until it is taken back, once and within the store's lifetime in seconds. The
// reviews of all chains end here; each returns the number under which `take` finds it.
class ReviewStore
{
public:
    explicit ReviewStore(std::uint64_t ttl) : reviews_(ttl) {}

    using Decode = Result<std::uint64_t>(const Request& request, std::uint64_t now);

    Decode decode_ethereum_request; // the unsigned transaction
    Decode decode_eip712;           // the typed data as JSON
    Decode decode_solana_message;
    Decode decode_sui;
    Decode decode_sui_p256;
    Decode decode_near;
    Decode decode_near_nep413; // the message as JSON: {message, nonce, recipient, callbackUrl?}
    Decode decode_cosmos_direct;
    Decode decode_cosmos_amino;

    std::expected<Review, ReviewError> take(std::uint64_t id, std::uint64_t now) { return reviews_.take(id, now); }

private:
    template<class Document, class Asked>
    Result<std::uint64_t> insert(const Entry<Document, Asked>& entry, const Asked& request, std::uint64_t now)
    {
        return reviews_.insert(TRY(run(entry, request)), now);
    }

    ReviewRegistry<Review> reviews_;
};

} // namespace keldo_decode::review
