#pragma once

#include "base/json.h"

#include <string>

namespace quorvant
{

// The same value with every object's members in the order of their keys' bytes.
base::json::Value canonicalize(const base::json::Value& value);

// The canonical value on one line without white space.
std::string to_canonical_string(const base::json::Value& value);

} // namespace quorvant
