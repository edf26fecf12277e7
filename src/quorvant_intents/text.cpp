/*
 * Rewrites texts into printable ASCII, by characters in one function and by bytes in the other,
 * with `is_plain` deciding for both.
 */
#include "quorvant_intents/text.h"

#include "base/text.h"

#include <iterator>

#include <fmt/format.h>

namespace quorvant_intents
{
namespace
{

constexpr bool is_plain(char32_t c)
{
    return c >= ' ' && c <= '~' && c != '\\';
}

} // namespace

std::string charset_safe(std::string_view text)
{
    std::string out;
    while (!text.empty()) {
        const auto character = base::take_character(text);
        out += is_plain(character) ? static_cast<char>(character) : '?';
    }
    return out;
}

std::string charset_escaped(std::string_view text)
{
    std::string out;
    for (const char c : text) {
        // Unsigned, so that the first byte of a UTF-8 `é` is 0xC3 and not negative; the letter is
        // written `%C3%A9`.
        const auto byte = static_cast<std::uint8_t>(c);
        if (is_plain(byte) && c != '%')
            out += c;
        else
            fmt::format_to(std::back_inserter(out), "%{:02X}", byte);
    }
    return out;
}

} // namespace quorvant_intents
