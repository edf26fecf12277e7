#pragma once

#include "quorvant_ethereum/visualizer.h"

// The contract through which a token's owner lets others spend it, for a time.
namespace quorvant_ethereum::uniswap::permit2
{

// Shows a call to the contract itself.
Visualize visualize_tx_commands;

// Shows a permit that stands without its call at the start of some bytes.
Visualize visualize_permit;

} // namespace quorvant_ethereum::uniswap::permit2
