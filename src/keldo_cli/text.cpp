#include "keldo_cli/text.h"

#include <algorithm>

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

namespace
{

// Puts something else in the place of each character that could mislead, but keeps the lines.
template<class Replace>
std::string replace_controls(std::string_view text, Replace replace)
{
    std::string out;
    while (!text.empty()) {
        const auto character = base::take_character(text);
        if (character == '\n' || !base::is_control_or_bidi(character))
            base::append_utf8(out, character);
        else
            out += replace(character);
    }
    return out;
}

// Where the last column of a line begins: behind its last run of two spaces and more, or at its first word. A label
// such as "Error: " stands before the column, so that the text after a line break is indented, and can't pass for a
// line of its own.
std::size_t last_column(std::string_view line)
{
    const auto gap = line.rfind("  ");
    const auto start = gap == line.npos ? 0 : gap + 2;
    const auto label = line.find(": ", start);
    return label < line.find(' ', start) ? label + 2 : start;
}

void wrap_line(std::string& out, std::string_view line, std::size_t width)
{
    constexpr std::size_t narrowest = 16; // a column of fewer characters is hard to read
    const auto column = last_column(line);
    const auto indent = column + narrowest <= width ? column : std::min(column, width / 2);
    for (std::size_t used = 0; used + line.size() > width; used = indent) {
        auto end = line.rfind(' ', width - used);
        if (end == line.npos || used + end <= indent)
            end = line.find(' ', indent - used + 1);
        if (end == line.npos)
            break;
        out.append(line.substr(0, end)).append("\n").append(indent, ' ');
        line.remove_prefix(end + 1);
    }
    out += line;
}

} // namespace

std::string escape_json(std::string_view json)
{
    return replace_controls(json, [](char32_t c) { return fmt::format("\\u{:04x}", static_cast<std::uint32_t>(c)); });
}

std::string neutralize_message(std::string_view message)
{
    // These look like spaces, but `wrap` breaks no line at them: the terminal would, and a sentence from outside could
    // stand on a line of its own.
    constexpr std::u32string_view other_blanks = U"\u00a0\u115f\u1160\u1680\u2000\u2001\u2002\u2003\u2004\u2005\u2006"
                                                 U"\u2007\u2008\u2009\u200a\u202f\u205f\u2800\u3000\u3164\uffa0";
    constexpr std::size_t longest = 512;
    std::string text;
    while (!message.empty()) {
        const auto character = base::take_character(message);
        base::append_utf8(text, other_blanks.contains(character) ? U' ' : character);
    }
    text = base::neutralize(text);
    if (text.size() <= longest)
        return text;
    auto end = std::string_view(text).substr(text.size() - longest / 2);
    while ((static_cast<unsigned char>(end.front()) & 0xc0) == 0x80)
        end.remove_prefix(1);
    return fmt::format("{}...{}", base::neutralize(text, longest / 2), end);
}

std::string neutralize_lines(std::string_view text)
{
    return replace_controls(text, [](char32_t) { return "\ufffd"; });
}

std::string wrap(std::string_view text, std::size_t width)
{
    if (width == 0)
        return std::string(text);
    std::string out;
    while (!text.empty()) {
        const auto end = std::min(text.find('\n'), text.size());
        wrap_line(out, text.substr(0, end), width);
        if (end < text.size())
            out += '\n';
        text.remove_prefix(std::min(end + 1, text.size()));
    }
    return out;
}

} // namespace keldo_cli::text
