#pragma once

#include "keldo_cli/failure.h"

#include <cstdint>
#include <filesystem>
#include <functional>
#include <optional>
#include <string>

namespace keldo_cli
{

// How the parts of a message are shown to the phone's camera.
struct Show {
    bool text = false;                                 // the parts themselves, one a line, instead of QR codes
    bool no_color = false;                             // for terminals with a light background
    std::optional<std::filesystem::path> png_dir = {}; // gets a picture of each frame too
};

// Gives the next part, or the error that ends the animation.
using FrameSource = std::function<Outcome<std::string>()>;

// Shows one part after the other on standard output, each in the place of the one before: so many frames, or without a
// limit until the process is ended. An endless animation repeats itself, so pictures are written of its first pass
// only.
Outcome<void> play(const FrameSource& next_part, std::optional<std::uint64_t> limit, const Show& show, double fps);

} // namespace keldo_cli
