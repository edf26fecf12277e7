/*
 * Puts decoded arguments on one line of text. format_arg_value calls itself through the lists and
 * records and filters each text and member name on its own, whereas format_arg_json turns the
 * whole value into text first and then neutralizes it at once.
 */
#include "quorvant_solana/arg_rendering.h"

#include "base/hex.h"
#include "base/text.h"

#include <algorithm>

#include <nlohmann/json.hpp>

namespace quorvant_solana
{
namespace
{

using base::json::Value;

bool is_safe(char c)
{
    return c >= ' ' && c <= '~' && c != '"' && c != '\\';
}

// Only numbers that are stored as unsigned count: 255 passes, while 256, -1 and 1.0 don't.
bool is_byte(const Value& value)
{
    return value.is_number_unsigned() && value.get<std::uint64_t>() < 256;
}

std::string format_list(const Value& list, std::string_view replacement)
{
    // [1,255] becomes 0x01ff, but [1,256] stays a list. An empty list would satisfy all_of, so it
    // is excluded and gives "[]".
    if (!list.empty() && std::ranges::all_of(list, is_byte))
        return base::prefixed_hex(list.get<base::Bytes>());
    std::string text = "[";
    for (const auto& item : list)
        text.append(text.size() == 1 ? "" : ",").append(format_arg_value(item, replacement));
    return text + "]";
}

std::string format_record(const Value& record, std::string_view replacement)
{
    std::string text = "{";
    for (const auto& [name, value] : record.items())
        text.append(text.size() == 1 ? "" : ",")
            .append(charset_safe(name, replacement))
            .append(":")
            .append(format_arg_value(value, replacement));
    return text + "}";
}

} // namespace

std::string charset_safe(std::string_view text, std::string_view replacement)
{
    std::string safe;
    bool within_character = false;
    for (const char c : text) {
        const auto byte = static_cast<std::uint8_t>(c);
        // A UTF-8 character of several bytes is replaced once: for c3 a9, the first byte adds the
        // replacement and the second, a continuation, adds nothing. After an ASCII character, a
        // lone a9 gets a replacement of its own.
        const bool continues = within_character && byte >= 0x80 && byte < 0xc0;
        within_character = byte >= 0x80;
        if (is_safe(c))
            safe += c;
        else if (!continues)
            safe += replacement;
    }
    return safe;
}

std::string format_arg_value(const Value& value, std::string_view replacement)
{
    if (value.is_string())
        return charset_safe(value.get_ref<const std::string&>(), replacement);
    if (value.is_array())
        return format_list(value, replacement);
    if (value.is_object())
        return format_record(value, replacement);
    // What is left are numbers, booleans and null, whose JSON form needs no filter.
    return value.dump();
}

std::string format_arg_json(const Value& value)
{
    return base::neutralize(value.is_string() ? value.get_ref<const std::string&>() : value.dump());
}

} // namespace quorvant_solana
