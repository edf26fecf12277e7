#pragma once

#include "quorvant/payload.h"
#include "quorvant_ethereum/registry.h"

#include <optional>

// The contract that runs a string of commands, each a byte with an input of its own.
namespace quorvant_ethereum::uniswap::universal_router
{

// Shows a call that runs commands: one entry for each, and what they leave in the router of what comes with the call.
std::optional<quorvant::SignablePayloadField> visualize_tx_commands(const Tokens& tokens, base::ByteView calldata,
                                                                    const Address& router, const base::U256& value);

} // namespace quorvant_ethereum::uniswap::universal_router
