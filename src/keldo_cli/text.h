#pragma once

#include "base/text.h"

#include <cstddef>
#include <string>
#include <string_view>

namespace keldo_cli::text
{

// A label from outside, such as a phone's or an account's name, as it may be shown and stored.
inline std::string neutralize_label(std::string_view label)
{
    return base::neutralize(label, 256);
}

// A message that may hold words from outside, as it may be shown: they get no line of their own, nor enough room to
// push everything else off the screen. What is left out stands in the middle, because the reason is often at the end.
std::string neutralize_message(std::string_view message);

// The same for a text whose line breaks are the program's own: they stay, and its length isn't limited.
std::string neutralize_lines(std::string_view text);

// Whether a text is one that a person may give something as its name: UTF-8 without control characters.
bool is_plain(std::string_view text, std::size_t max_bytes);

// The same JSON document without a character that could mislead whoever reads it at a terminal: its strings have
// escapes in their place.
std::string escape_json(std::string_view json);

// The same text with lines of at most so many characters, broken between words. What follows a break stands under the
// last column of its line. A longer word stays whole, and nothing follows it on its line. Without a width, lines stay
// as they are.
std::string wrap(std::string_view text, std::size_t width);

} // namespace keldo_cli::text
