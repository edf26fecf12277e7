#include "keldo_cli/text.h"

#include <fmt/format.h>

namespace keldo_cli::text
{

bool is_plain(std::string_view text, std::size_t max_bytes)
{
    if (text.size() > max_bytes || !base::is_utf8(text))
        return false;
    while (!text.empty())
        if (const auto c = base::take_character(text); c < 0x20 || (c >= 0x7f && c < 0xa0))
            return false;
    return true;
}

std::string escape_json(std::string_view json)
{
    std::string out;
    while (!json.empty()) {
        const auto character = base::take_character(json);
        if (character == '\n' || !base::is_control_or_bidi(character))
            base::append_utf8(out, character);
        else
            out += fmt::format("\\u{:04x}", static_cast<std::uint32_t>(character));
    }
    return out;
}

} // namespace keldo_cli::text
