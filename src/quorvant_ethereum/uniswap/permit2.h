#pragma once

#include "quorvant/payload.h"
#include "quorvant_ethereum/registry.h"

#include <optional>

// The contract through which a token's owner lets others spend it, for a time.
namespace quorvant_ethereum::uniswap::permit2
{

// Shows a call to the contract itself.
std::optional<quorvant::SignablePayloadField> visualize_tx_commands(base::ByteView calldata, const Tokens& tokens);

// Shows a permit that stands without its call at the start of some bytes.
std::optional<quorvant::SignablePayloadField> visualize_permit(base::ByteView record, const Tokens& tokens);

} // namespace quorvant_ethereum::uniswap::permit2
