#pragma once

#include "quorvant_ethereum/visualizer.h"

// The contract that runs a string of commands, each a byte with an input of its own.
namespace quorvant_ethereum::uniswap::universal_router
{

// Shows a call that runs commands, one entry for each.
Visualize visualize_tx_commands;

// The same for the older router, which has other commands from 0x10 on.
Visualize visualize_older_tx_commands;

} // namespace quorvant_ethereum::uniswap::universal_router
