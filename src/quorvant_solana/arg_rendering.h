#pragma once

#include "base/json.h"

#include <string>
#include <string_view>

// Texts and arguments from outside as a person may read them.
namespace quorvant_solana
{

// Replaces each character that isn't printable ASCII, and each double quote and backslash.
std::string charset_safe(std::string_view text, std::string_view replacement = "?");

// A decoded argument on one line: bytes as "0x…", lists in brackets, the members of records by their names.
std::string format_arg_value(const base::json::Value& value, std::string_view replacement = "?");

// The same as compact JSON; a text stands alone, without quotes.
std::string format_arg_json(const base::json::Value& value);

} // namespace quorvant_solana
