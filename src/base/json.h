#pragma once

#include <expected>
#include <string>
#include <string_view>

#include <nlohmann/json_fwd.hpp>

namespace base::json
{

// Objects keep their members in the order in which they stand in the text.
using Value = nlohmann::ordered_json;

// Numbers that a reader takes. Signed records hold whole numbers alone, so that two readers can't differ over them.
enum class Numbers { Whole, Any };

// Reads one JSON document strictly: no key twice in an object, at most 127 levels, nothing behind the value. A refusal
// is the reason with its place, as in "expected value at line 1 column 5". The caller bounds the input.
std::expected<Value, std::string> parse(std::string_view text, Numbers numbers = Numbers::Whole);

} // namespace base::json
