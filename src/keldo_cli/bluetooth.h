#pragma once

#include "keldo_cli/error.h"
#include "keldo_cli/transport.h"

#include <chrono>
#include <memory>
#include <optional>
#include <string>

namespace keldo_cli::transport
{

// The link over Bluetooth, through the desktop companion. The limit holds for the whole conversation; finding the phone
// is a part of it, and the first `recv` waits for that.
struct BleCentral {
    // Whether this computer can look for the phone. Ask it before the phone's owner has anything to do.
    static Result<void> check(const std::optional<std::string>& device);

    static Result<std::unique_ptr<Transport>> connect(const std::optional<std::string>& device,
                                                      std::chrono::milliseconds limit);
};

} // namespace keldo_cli::transport
