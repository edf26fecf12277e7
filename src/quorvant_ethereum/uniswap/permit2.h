#pragma once

#include "quorvant_ethereum/visualizer.h"

// The contract through which a token's owner lets others spend it, for a time.
namespace quorvant_ethereum::uniswap::permit2
{

// Shows a call to the contract itself.
Visualize visualize_tx_commands;

// Shows the permit with which some bytes begin, without the selector of a call in front.
Visualize visualize_permit;

} // namespace quorvant_ethereum::uniswap::permit2
