#pragma once

#include "base/bytes.h"
#include "quorvant/payload.h"

#include <optional>

namespace quorvant_ethereum::erc1155
{

// Shows the two calls that transfer tokens of a contract that holds many kinds.
std::optional<quorvant::SignablePayloadField> visualize_tx_commands(base::ByteView calldata);

} // namespace quorvant_ethereum::erc1155
