#pragma once

#include "base/bytes.h"
#include "keldo_decode/error.h"
#include "keldo_decode/review.h"

#include <string>
#include <string_view>

namespace keldo_decode::cosmos
{

// The address of a key on the chain whose addresses begin with the prefix.
Result<std::string> secp256k1_address(std::string_view prefix, const base::ByteArray<33>& public_key);
Result<std::string> ml_dsa65_address(std::string_view prefix, base::ByteView public_key);

// Whether a document to sign is a transaction, in any form that chains take, also in those that have no review here. A
// transaction names its chain, which a mere message doesn't.
bool is_transaction(base::ByteView document);

// Adds the rows with which the reviews of both forms end.
void finish(review::Review& review);

} // namespace keldo_decode::cosmos
