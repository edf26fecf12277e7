/*
 * Reads derivation paths and compares them with patterns, taking one level after another off the
 * front of a text. Paths and patterns go through the same helpers, so a number means the same in
 * both.
 */
#include "keldo_keys/path_form.h"

#include "base/decimal.h"

#include <algorithm>

namespace keldo_keys
{
namespace
{

constexpr std::uint32_t hardened = 0x8000'0000;

// Takes "/LEVEL" off the start of a text and returns LEVEL; nothing when the text doesn't begin with "/".
std::optional<std::string_view> take_level(std::string_view& text)
{
    if (!text.starts_with('/'))
        return std::nullopt;
    // Without another "/" the level runs to the end. From "/44'/0'" this takes "44'" and leaves
    // "/0'".
    const auto end = std::min(text.find('/', 1), text.size());
    const auto level = text.substr(1, end - 1);
    text.remove_prefix(end);
    return level;
}

// Takes the mark of a hardened level off, as in "44'", and tells whether there was one.
bool take_mark(std::string_view& level)
{
    const bool is_hardened = level.ends_with('\'');
    level.remove_suffix(is_hardened ? 1 : 0);
    return is_hardened;
}

std::optional<std::uint32_t> parse_level(std::string_view level)
{
    const bool is_hardened = take_mark(level);
    const auto number = base::u128_from_decimal(level);
    // Numbers from 2^31 up are refused because their highest bit would pass for the mark. "0" is a
    // level, "00" isn't; "44'" gives 0x8000002C.
    if (!number || *number >= hardened || (level.size() > 1 && level.front() == '0'))
        return std::nullopt;
    return static_cast<std::uint32_t>(*number) | (is_hardened ? hardened : 0);
}

} // namespace

std::optional<std::vector<std::uint32_t>> parse_path(std::string_view text)
{
    if (!text.starts_with('m'))
        return std::nullopt;
    text.remove_prefix(1);
    std::vector<std::uint32_t> path;
    while (const auto level = take_level(text)) {
        const auto number = parse_level(*level);
        if (!number)
            return std::nullopt;
        path.push_back(*number);
    }
    // Text is left over only when something other than "/" follows the "m". A bare "m" gives an
    // empty path.
    return text.empty() ? std::optional(std::move(path)) : std::nullopt;
}

bool has_form(std::span<const std::uint32_t> path, std::string_view pattern)
{
    // The first character is dropped unread, so a pattern must not be empty.
    pattern.remove_prefix(1);
    for (const auto number : path) {
        auto level = take_level(pattern);
        if (!level)
            return false;
        // "#" fits only unhardened numbers and "#'" only hardened ones. A malformed level in the
        // pattern parses to nothing, which equals no number.
        const bool fits =
            level->starts_with('#') ? take_mark(*level) == (number >= hardened) : parse_level(*level) == number;
        if (!fits)
            return false;
    }
    // Levels left in the pattern mean that the path is too short.
    return pattern.empty();
}

bool has_form(std::string_view path, std::string_view pattern)
{
    const auto parsed = parse_path(path);
    return parsed && has_form(*parsed, pattern);
}

} // namespace keldo_keys
