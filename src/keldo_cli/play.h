#pragma once

#include "keldo_cli/cli.h"
#include "keldo_cli/failure.h"

#include <cstdint>
#include <functional>
#include <optional>
#include <string>

namespace keldo_cli
{

// Gives the next part, or the error that ends the animation.
using FrameSource = std::function<Outcome<std::string>()>;

// Shows one part after the other on standard output, each in the place of the one before: so many frames, or without a
// limit until the process is ended. An endless animation repeats itself, so pictures are written of its first pass
// only.
Outcome<void> play(const FrameSource& next_part, std::optional<std::uint64_t> limit, const Show& show, double fps);

} // namespace keldo_cli
