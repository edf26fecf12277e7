#pragma once

#include "keldo_cli/failure.h"

#include <string>
#include <string_view>

// Identifiers of what the stores keep: 128 random bits.
namespace keldo_cli::identifier
{

Outcome<std::string> random_id();

bool is_id(std::string_view text);
Outcome<void> validate_id(std::string_view text);

} // namespace keldo_cli::identifier
