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

// The refusal of a transaction whose chain or type isn't the one that its request names.
inline constexpr std::string_view other_label = "signing request chain id or data type does not match the transaction";

// The hash that the phone signs. Refuses what a review would refuse to read, in the same words.
Result<base::Digest> transaction_digest(const review::Request& request);

struct TypedData {
    base::Digest digest;
    std::optional<std::uint64_t> chain_id = {}; // that its domain names
};
Result<TypedData> read_typed_data(base::ByteView document);

} // namespace keldo_decode::ethereum
