#pragma once

#include "base/hash.h"
#include "keldo_decode/error.h"
#include "keldo_decode/review/flow.h"

#include <cstdint>
#include <optional>
#include <string_view>

// What the phone signs for requests of Ethereum, without their review.
namespace keldo_decode::ethereum
{

// The accounts that may sign here.
inline constexpr review::Accounts accounts{"ethereum", "secp256k1"};

// What is said of a transaction that isn't what its request calls it.
inline constexpr std::string_view other_label = "signing request chain id or data type does not match the transaction";

// Refuses a transaction that has no review, in the same words.
Result<base::Digest> transaction_digest(const review::Request& request);

struct TypedData {
    base::Digest digest;
    std::optional<std::uint64_t> chain_id = {}; // that its domain names
};
Result<TypedData> read_typed_data(base::ByteView document);

} // namespace keldo_decode::ethereum
