#pragma once

#include "quorvant_sui/visualizer.h"

#include <vector>

namespace quorvant_sui
{

// A card for each object that the transfer at the context's place sends away.
quorvant::Result<std::vector<VisualizeResult>> visualize_transfers(const VisualizerContext& context);

// A merge gives coins away if the coin that takes them belongs to somebody else: anybody may split a shared one, and a
// sponsor's gas coin isn't the sender's. Nothing for any other command.
std::optional<quorvant::AnnotatedPayloadField> visualize_lost_merge(const VisualizerContext& context);

} // namespace quorvant_sui
