#pragma once

#include "quorvant_sui/visualizer.h"

#include <vector>

namespace quorvant_sui
{

// A card for each object that the transfer at the context's place sends away.
quorvant::Result<std::vector<VisualizeResult>> visualize_transfers(const VisualizerContext& context);

// A merge into a coin that isn't the sender's gives the merged coins away: anybody may split a shared one, and the gas
// coin may belong to whoever pays for the transaction. Nothing for any other command.
std::optional<quorvant::AnnotatedPayloadField> visualize_lost_merge(const VisualizerContext& context);

} // namespace quorvant_sui
