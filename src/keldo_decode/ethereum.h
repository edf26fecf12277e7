#pragma once

#include "base/hash.h"
#include "keldo_decode/error.h"
#include "keldo_decode/review/flow.h"

#include <cstdint>
#include <optional>

// What the phone signs for requests of Ethereum, for who has an answer to check and nothing to show. What is
// refused is refused as its review would be.
namespace keldo_decode::ethereum
{

// Takes transactions of every type that the chain knows.
Result<base::Digest> transaction_digest(const review::Request& request);

struct TypedData {
    base::Digest digest;
    std::optional<std::uint64_t> chain_id = {}; // that its domain names
};
Result<TypedData> read_typed_data(base::ByteView document);

} // namespace keldo_decode::ethereum
