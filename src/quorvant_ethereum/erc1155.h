#pragma once

#include "quorvant_ethereum/visualizer.h"

namespace quorvant_ethereum::erc1155
{

// Shows the two calls that transfer tokens of a contract that holds many kinds.
Visualize visualize_tx_commands;

} // namespace quorvant_ethereum::erc1155
