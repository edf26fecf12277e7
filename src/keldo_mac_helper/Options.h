#pragma once

#include "keldo_mac_helper/HelperError.h"
#include "keldo_mac_helper/platform/MainQueue.h"
#include "keldo_mac_helper/platform/UUID.h"

#include <optional>
#include <span>
#include <string>
#include <string_view>

namespace keldo_mac_helper
{

extern const std::string_view usage;

// What the modes that keep running are told on the command line.
struct Options {
    platform::Seconds deadline{300.0};
    std::optional<platform::UUID> device;

    // Reads the pairs of names and values behind the mode. Of a repeated name, the last value holds.
    static Result<Options> parse(std::string_view mode, std::span<const std::string> arguments);
};

} // namespace keldo_mac_helper
