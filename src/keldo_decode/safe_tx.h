#pragma once

#include "base/json.h"
#include "keldo_decode/error.h"
#include "keldo_decode/review/flow.h"

#include <string_view>

namespace keldo_decode::safe_tx
{

// The message with which owners approve a transaction of their Safe.
inline constexpr std::string_view message_type =
    "SafeTx(address to,uint256 value,bytes data,uint8 operation,uint256 safeTxGas,uint256 baseGas,uint256 gasPrice,"
    "address gasToken,address refundReceiver,uint256 nonce)";
inline constexpr std::string_view domain_type = "EIP712Domain(uint256 chainId,address verifyingContract)";

struct Document {
    const base::json::Value& domain;
    const base::json::Value& message;
    bool is_safe_domain; // the domain is of the type above, as every Safe's is
};

// Adds whose Safe it is, the rows of the message with the operation and the data in words, and what the transaction
// calls in the end.
Result<void> apply(const Document& document, const review::Request& request, const review::Rows& rows,
                   review::Review& review);

} // namespace keldo_decode::safe_tx
