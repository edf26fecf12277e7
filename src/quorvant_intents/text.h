#pragma once

#include <string>
#include <string_view>

// Texts from a transaction as they may be shown: printable ASCII, on one line.
namespace quorvant_intents
{

// For remarks: every other character, and the backslash, becomes a question mark.
std::string charset_safe(std::string_view text);

// For values: every other byte, the percent sign and the backslash are written as in "%0A", so that nothing is lost.
std::string charset_escaped(std::string_view text);

} // namespace quorvant_intents
