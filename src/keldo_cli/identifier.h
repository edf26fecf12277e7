#pragma once

#include "keldo_cli/failure.h"

#include <optional>
#include <string>
#include <string_view>

namespace keldo_cli::identifier
{

// A new identifier or token: 128 random bits in hex.
Outcome<std::string> random_id();

bool is_id(std::string_view text);
Outcome<void> validate_id(std::string_view text);

// Refuses a Bluetooth device whose name isn't a UUID. Naming none is fine.
Outcome<void> validate_device(const std::optional<std::string>& device);

} // namespace keldo_cli::identifier
