#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace base
{

bool is_utf8(std::string_view text);

// Takes the first character off a text that is valid UTF-8 and not empty.
char32_t take_character(std::string_view& text);
void append_utf8(std::string& out, char32_t character);

// The pieces between runs of Unicode white space; none of them is empty.
std::vector<std::string_view> split_whitespace(std::string_view text);
std::string without_whitespace(std::string_view text);
std::string_view trim(std::string_view text);

// Whether a text consists of decimal digits alone, and of one at least.
bool is_digits(std::string_view text);

// Change the letters of ASCII and leave everything else.
std::string lowercase(std::string_view text);
std::string uppercase(std::string_view text);

// Characters that could move a terminal's cursor or turn the direction of the text around them.
bool is_control_or_bidi(char32_t character);

// Text from outside as it may be shown: control and bidirectional formatting characters become U+FFFD. `max_bytes` cuts
// between characters, never inside one.
std::string neutralize(std::string_view text, std::size_t max_bytes = std::string_view::npos);

// Whether a text is valid UTF-8 on one line, in any language, and a person sees everything in it. Marks such as accents
// must follow the letter that they stand on.
bool is_readable(std::string_view text);

// Text from outside between double quotes, on one line, with nothing lost: what doesn't print on its own is written as
// an escape, as in "\n" and "\u{1b}".
std::string quote(std::string_view text);

} // namespace base
