#pragma once

#include <expected>
#include <span>
#include <string>
#include <string_view>

// Finds the JSON keys that the readers of the intents don't know and pass over, as the verifier does.
namespace quorvant_intents::strict
{

using Keys = std::span<const std::string_view>;

// Refuses a JSON object with other keys than those declared, and names them in the object's order.
std::expected<void, std::string> require_declared_keys(std::string_view json, Keys declared);

// Whether a text that can't be read as intents was meant as such.
bool looks_like_intents(std::string_view json);

} // namespace quorvant_intents::strict
