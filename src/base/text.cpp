/*
 * Decodes UTF-8 one character at a time and builds splitting, cleaning, checking and quoting on
 * that. The loops shrink a view from the front, and a malformed byte still counts as one
 * character, so they always come to an end. White space is found by one shared walk over the
 * pieces between it. What a reader can see is judged from utf8proc's properties, which both the
 * readability check and the quoting use.
 */
#include "base/text.h"

#include <algorithm>
#include <utility>

#include <fmt/format.h>
#include <utf8proc.h>

namespace base
{
namespace
{

// The length of the well-formed character at the start of a text, or 0.
std::size_t character_length(std::string_view text)
{
    // A plain char may be signed, which would make bytes from 0x80 up negative and spoil the
    // comparisons.
    const auto at = [&](std::size_t i) { return static_cast<unsigned char>(text[i]); };
    // The size is tested first, so a character cut off by the end of the text gives 0 instead of a
    // read beyond it.
    const auto follows = [&](std::size_t i, unsigned low = 0x80, unsigned high = 0xbf) {
        return i < text.size() && at(i) >= low && at(i) <= high;
    };
    // The text must not be empty. The callers test that before they come here.
    const unsigned first = at(0);
    if (first < 0x80)
        return 1;
    // c0 and c1 are left out because they could only begin overlong forms of ASCII.
    if (first >= 0xc2 && first <= 0xdf)
        return follows(1) ? 2 : 0;
    // The second byte's bounds keep out overlong forms, surrogates and what lies above U+10FFFF.
    if (first >= 0xe0 && first <= 0xef)
        return follows(1, first == 0xe0 ? 0xa0 : 0x80, first == 0xed ? 0x9f : 0xbf) && follows(2) ? 3 : 0;
    if (first >= 0xf0 && first <= 0xf4)
        return follows(1, first == 0xf0 ? 0x90 : 0x80, first == 0xf4 ? 0x8f : 0xbf) && follows(2) && follows(3) ? 4 : 0;
    return 0;
}

// Zero-width characters such as U+200B are not in the list, so they stay inside a piece and don't
// divide it.
bool is_whitespace(char32_t c)
{
    return (c >= 9 && c <= 13) || c == ' ' || c == 0x85 || c == 0xa0 || c == 0x1680 || (c >= 0x2000 && c <= 0x200a) ||
           c == 0x2028 || c == 0x2029 || c == 0x202f || c == 0x205f || c == 0x3000;
}

constexpr char32_t braille_blank = 0x2800;
constexpr int most_marks = 8; // on one letter: more than any language needs; a higher pile would cover other lines

const utf8proc_property_t& property_of(char32_t c)
{
    // utf8proc answers with a static entry for any number, even one outside Unicode, so the
    // reference stays valid.
    return *utf8proc_get_property(static_cast<utf8proc_int32_t>(c));
}

// Whether somebody who reads a text sees the character, be it alone or on the one before it.
bool is_seen(char32_t c)
{
    const auto& property = property_of(c);
    switch (property.category) {
    case UTF8PROC_CATEGORY_CN:
    case UTF8PROC_CATEGORY_CC:
    case UTF8PROC_CATEGORY_CF:
    case UTF8PROC_CATEGORY_CS:
    case UTF8PROC_CATEGORY_CO:
    case UTF8PROC_CATEGORY_ZL:
    case UTF8PROC_CATEGORY_ZP:
        return false;
    // Other spaces, such as U+00A0, look like a plain one or like nothing, so they count as
    // unseen.
    case UTF8PROC_CATEGORY_ZS:
        return c == ' ';
    default:
        // The ignorable flag catches blanks that are classed as letters or marks, such as the
        // Hangul filler U+3164 and the variation selectors.
        return !property.ignorable && c != braille_blank;
    }
}

// Whether a character is a mark on the one before it. Skin tones extend an emoji, but show alone too.
bool is_mark(char32_t c)
{
    const auto& property = property_of(c);
    return property.boundclass == UTF8PROC_BOUNDCLASS_EXTEND && property.category != UTF8PROC_CATEGORY_SK;
}

// Whether a character that isn't seen itself changes the look of the one before it: a heart becomes red, and the
// letters around a virama join or stay apart.
bool restyles(char32_t c, char32_t before)
{
    constexpr char32_t emoji_style = 0xfe0f;
    constexpr char32_t non_joiner = 0x200c;
    constexpr char32_t joiner = 0x200d;
    constexpr utf8proc_propval_t virama = 9;

    const auto& property = property_of(before);
    // After any other character a joiner changes nothing that this check accepts, so "a" followed
    // by U+200D is refused.
    if (c == joiner || c == non_joiner)
        return property.combining_class == virama;
    return c == emoji_style && property.boundclass == UTF8PROC_BOUNDCLASS_EXTENDED_PICTOGRAPHIC;
}

std::string escaped(char32_t c)
{
    switch (c) {
    case '\\':
        return "\\\\";
    case '"':
        return "\\\"";
    case '\0':
        return "\\0";
    case '\t':
        return "\\t";
    case '\r':
        return "\\r";
    case '\n':
        return "\\n";
    default:
        return fmt::format("\\u{{{:x}}}", static_cast<std::uint32_t>(c));
    }
}

// Calls `use` with each piece between runs of white space.
template<class Use>
void for_each_piece(std::string_view text, Use use)
{
    // The first byte of the piece being walked, or null between pieces.
    const char* start = nullptr;
    while (!text.empty()) {
        // Taken before take_character moves the view on, so it marks where this character begins.
        const char* const here = text.data();
        const bool space = is_whitespace(take_character(text));
        if (!space && start == nullptr)
            start = here;
        if (space && start != nullptr)
            use(std::string_view(std::exchange(start, nullptr), here));
    }
    // A piece that runs to the end has no white space to close it; the emptied view still points
    // there.
    if (start != nullptr)
        use(std::string_view(start, text.data()));
}

} // namespace

bool is_utf8(std::string_view text)
{
    while (!text.empty()) {
        const auto length = character_length(text);
        if (length == 0)
            return false;
        text.remove_prefix(length);
    }
    return true;
}

char32_t take_character(std::string_view& text)
{
    // Needs a text that isn't empty. A malformed byte is taken alone and returned as its own
    // value, so a stray ff reads as U+00FF; whoever must tell the two apart calls is_utf8 first.
    const auto length = std::max<std::size_t>(1, character_length(text));
    char32_t character = static_cast<unsigned char>(text[0]);
    if (length > 1) {
        // Strips the length marker from the first byte. For e2 82 ac the mask is 0x0f, which
        // leaves 2; adding six bits twice gives 0x82, then 0x20ac.
        character &= 0x7fU >> length;
        for (std::size_t i = 1; i < length; ++i)
            character = (character << 6) | (static_cast<unsigned char>(text[i]) & 0x3fU);
    }
    text.remove_prefix(length);
    return character;
}

void append_utf8(std::string& out, char32_t c)
{
    // Writes six bits as a following byte. U+20AC takes the three-byte branch: e2, then 82 and ac.
    const auto tail = [&](int shift) { out += static_cast<char>(0x80 | ((c >> shift) & 0x3f)); };
    if (c < 0x80) {
        out += static_cast<char>(c);
    } else if (c < 0x800) {
        out += static_cast<char>(0xc0 | (c >> 6));
        tail(0);
    } else if (c < 0x10000) {
        out += static_cast<char>(0xe0 | (c >> 12));
        tail(6);
        tail(0);
    } else {
        out += static_cast<char>(0xf0 | (c >> 18));
        tail(12);
        tail(6);
        tail(0);
    }
}

// The pieces point into the caller's text, which must outlive them.
std::vector<std::string_view> split_whitespace(std::string_view text)
{
    std::vector<std::string_view> pieces;
    for_each_piece(text, [&](std::string_view piece) { pieces.push_back(piece); });
    return pieces;
}

std::string without_whitespace(std::string_view text)
{
    std::string joined;
    joined.reserve(text.size());
    for_each_piece(text, [&](std::string_view piece) { joined += piece; });
    return joined;
}

std::string_view trim(std::string_view text)
{
    std::string_view trimmed;
    for_each_piece(text, [&](std::string_view piece) {
        // The start stays at the first piece while the end moves to the latest, so inner white
        // space is kept: " a  b " gives "a  b". White space alone gives an empty view.
        const char* const start = trimmed.empty() ? piece.data() : trimmed.data();
        trimmed = {start, static_cast<std::size_t>(piece.data() + piece.size() - start)};
    });
    return trimmed;
}

bool is_digits(std::string_view text)
{
    return !text.empty() && text.find_first_not_of("0123456789") == std::string_view::npos;
}

std::string lowercase(std::string_view text)
{
    std::string out(text);
    for (char& c : out)
        c = c >= 'A' && c <= 'Z' ? static_cast<char>(c + ('a' - 'A')) : c;
    return out;
}

std::string uppercase(std::string_view text)
{
    std::string out(text);
    for (char& c : out)
        c = c >= 'a' && c <= 'z' ? static_cast<char>(c - ('a' - 'A')) : c;
    return out;
}

bool is_control_or_bidi(char32_t c)
{
    return c < 0x20 || (c >= 0x7f && c <= 0x9f) || c == 0x61c || c == 0x200e || c == 0x200f ||
           (c >= 0x2028 && c <= 0x202e) || (c >= 0x2066 && c <= 0x2069);
}

std::string neutralize(std::string_view text, std::size_t max_bytes)
{
    std::string out;
    while (!text.empty()) {
        const char32_t character = take_character(text);
        std::string encoded;
        append_utf8(encoded, is_control_or_bidi(character) ? U'\ufffd' : character);
        // The subtraction can't wrap, as `out` never exceeds the limit. Sizes count after
        // replacement: a newline becomes three bytes, so "a" and a newline with a limit of 3 give
        // just "a". Stopping here keeps the result from ending within a character.
        if (encoded.size() > max_bytes - out.size())
            break;
        out += encoded;
    }
    return out;
}

bool is_readable(std::string_view text)
{
    if (!is_utf8(text))
        return false;
    int marks = most_marks; // refuses a mark at the very start, where it has no letter to stand on
    for (char32_t before = 0; !text.empty();) {
        const char32_t c = take_character(text);
        // Eight marks in a row pass and the ninth is refused; a character that is no mark starts
        // the count again.
        marks = is_mark(c) ? marks + 1 : 0;
        if (marks > most_marks || !(is_seen(c) || restyles(c, before)))
            return false;
        before = c;
    }
    return true;
}

std::string quote(std::string_view text)
{
    std::string out = "\"";
    while (!text.empty()) {
        const char32_t character = take_character(text);
        if (character == '\\' || character == '"' || !is_seen(character) || is_mark(character))
            out += escaped(character);
        else
            append_utf8(out, character);
    }
    return out + '"';
}

} // namespace base
