#pragma once

#include "base/json.h"
#include "keldo_hypercore/error.h"

#include <string_view>

namespace keldo_hypercore::strict
{

// Reads JSON that will be signed or has been: whole numbers only, no key twice, and at most 262,144 bytes.
Result<base::json::Value> parse(std::string_view text);

} // namespace keldo_hypercore::strict
