#pragma once

#include "keldo_cli/failure.h"

#include <optional>
#include <string>
#include <string_view>

namespace keldo_cli::identifier
{

// What the stores keep is named by 128 random bits.
Outcome<std::string> random_id();

bool is_id(std::string_view text);
Outcome<void> validate_id(std::string_view text);

// A phone within reach is named by a UUID, if at all.
Outcome<void> validate_device(const std::optional<std::string>& device);

} // namespace keldo_cli::identifier
