/*
 * Parses Solidity types from text and writes the values of a call by them. Parser builds a tree of
 * Type, in which combine works out from the inner types whether the outer one stands behind an
 * offset. The write functions then walk the tree and the Reader side by side, so each type takes
 * exactly its own words, and the next one starts where it ended. A type that doesn't parse gives a
 * reason, and a value that isn't there gives nothing.
 */
#include "quorvant_ethereum/abi/type.h"

#include "base/hex.h"
#include "base/result.h"
#include "base/text.h"

#include <algorithm>
#include <charconv>
#include <utility>

namespace quorvant_ethereum::abi
{
namespace
{

using Kind = Type::Kind;
using Parsed = std::expected<Type, std::string>;

// Parsing, writing and destroying a type all recurse into its inner types, so this bounds the
// stack they use.
constexpr int deepest = 32;

// Types with a size behind their name: a multiple of `step`, up to `most`.
struct Sized {
    std::string_view name;
    Kind kind;
    std::size_t step;
    std::size_t most;
    std::size_t plain; // what the bare name means; 0 if it means something else
};

constexpr Sized sized_types[] = {
    {"uint", Kind::Uint, 8, 256, 256},
    {"int", Kind::Int, 8, 256, 256},
    {"bytes", Kind::FixedBytes, 1, 32, 0},
};

struct Plain {
    std::string_view name;
    Kind kind;
    bool is_dynamic = false;
};

// Looked up before the sized types, so that a bare "bytes" is the dynamic type and only "bytes1"
// to "bytes32" are fixed.
constexpr Plain plain_types[] = {
    {"bool", Kind::Bool},         {"address", Kind::Address},     {"function", Kind::Function},
    {"bytes", Kind::Bytes, true}, {"string", Kind::String, true},
};

std::optional<std::size_t> parse_size(std::string_view digits)
{
    std::size_t size = 0;
    const auto [end, error] = std::from_chars(digits.data(), digits.data() + digits.size(), size);
    // An empty text fails in from_chars, before front() is read. Refusing a leading zero refuses
    // "0" as well, so a parsed size is at least 1.
    if (error != std::errc() || end != digits.data() + digits.size() || digits.front() == '0')
        return std::nullopt;
    return size;
}

Parsed parse_word(std::string_view word)
{
    if (const auto* plain = std::ranges::find(plain_types, word, &Plain::name); plain != std::end(plain_types))
        return Type{.kind = plain->kind, .is_dynamic = plain->is_dynamic};
    const auto* sized =
        std::ranges::find_if(sized_types, [&](const Sized& type) { return word.starts_with(type.name); });
    if (sized == std::end(sized_types))
        return std::unexpected("unknown type");
    const auto digits = word.substr(sized->name.size());
    if (digits.empty())
        return Type{.kind = sized->kind, .size = sized->plain};
    const auto size = parse_size(digits);
    // Refuses "uint12", which isn't a multiple of 8, and "uint264", which is too large.
    if (!size || *size % sized->step != 0 || *size > sized->most)
        return std::unexpected("invalid size");
    return Type{.kind = sized->kind, .size = *size};
}

// An outer type is one deeper than its deepest inner type, so "uint8[][2]" has depth 2. It is
// dynamic as soon as one inner type is: a fixed array of strings stands behind an offset too.
Parsed combine(Type&& outer)
{
    for (const auto& type : outer.inner) {
        outer.depth = std::max(outer.depth, type.depth + 1);
        outer.is_dynamic |= type.is_dynamic;
    }
    if (outer.depth > deepest)
        return std::unexpected("nested too deeply");
    return std::move(outer);
}

// Takes types off a text. Tuples without members and arrays of no items are refused, because a call of no length could
// hold any number of them.
class Parser
{
public:
    explicit Parser(std::string_view text) : rest_(text) {}

    bool done() const { return rest_.empty(); }

    Parsed take(int depth = 0)
    {
        // Stops a long run of opening brackets during the descent. combine would see the depth
        // only after the recursion had returned.
        if (depth > deepest)
            return std::unexpected("nested too deeply");
        auto type = TRY(skip('(') ? take_members(depth) : parse_word(take_until("[](),")));
        // Each suffix wraps what stands before it: "uint8[2][]" is an array of any length whose
        // items are arrays of two.
        while (skip('['))
            type = TRY(take_array_of(std::move(type)));
        return type;
    }

private:
    bool skip(char c)
    {
        const bool there = rest_.starts_with(c);
        rest_.remove_prefix(there ? 1 : 0);
        return there;
    }

    std::string_view take_until(std::string_view ends)
    {
        // If none of `ends` follows, find_first_of gives npos and substr takes the whole rest.
        const auto taken = rest_.substr(0, rest_.find_first_of(ends));
        rest_.remove_prefix(taken.size());
        return taken;
    }

    Parsed take_members(int depth)
    {
        Type tuple{.kind = Kind::Tuple};
        // For "()" or a trailing comma this takes an empty word, which parse_word refuses as an
        // unknown type.
        do
            tuple.inner.push_back(TRY(take(depth + 1)));
        while (skip(','));
        if (!skip(')'))
            return std::unexpected("expected `)`");
        return combine(std::move(tuple));
    }

    Parsed take_array_of(Type&& item)
    {
        const auto digits = take_until("]");
        // The 0 for "[]" is only a placeholder, as the count then comes from the call. A written
        // "[0]" is refused by parse_size.
        const auto size = digits.empty() ? 0 : parse_size(digits);
        if (!skip(']') || !size)
            return std::unexpected("invalid array size");
        Type array{
            .kind = digits.empty() ? Kind::Array : Kind::FixedArray, .size = *size, .is_dynamic = digits.empty()};
        array.inner.push_back(std::move(item));
        return combine(std::move(array));
    }

    std::string_view rest_;
};

std::string format_int(base::U256 number, std::size_t bits)
{
    const base::U256 sign = base::U256(1) << (bits - 1);
    // Drops the bits above the number's size. For 256 bits this counts on U256 wrapping: the shift
    // gives 0, and 0 - 1 has all bits set.
    number &= (sign << 1) - 1;
    if ((number & sign) == 0)
        return base::decimal(number);
    // Undoes two's complement. For 8 bits, 255 gives (0 & 127) + 1, written as "-1", and 128 gives
    // 127 + 1, written as "-128".
    return "-" + base::decimal((~number & (sign - 1)) + 1);
}

std::string format_fixed_bytes(base::ByteView word, std::size_t size)
{
    auto bytes = base::to_array<32>(word);
    // Clears the bytes behind the value, so that padding which isn't zero can't show up as part of
    // it.
    std::fill(bytes.begin() + static_cast<std::ptrdiff_t>(size), bytes.end(), std::uint8_t{0});
    return base::prefixed_hex(bytes);
}

bool write(std::string& out, const Type& type, Reader& reader);

bool write_bytes(std::string& out, const Type& type, Reader& reader)
{
    const auto content = reader.bytes();
    if (!content)
        return false;
    // A string that isn't valid UTF-8 is written as hex, like bytes.
    const bool is_text = type.kind == Kind::String && base::is_utf8(base::text_of(*content));
    out += is_text ? base::neutralize(base::text_of(*content)) : base::prefixed_hex(*content);
    return true;
}

bool write_items(std::string& out, const Type& type, std::uint64_t count, Reader& reader)
{
    const bool is_tuple = type.kind == Kind::Tuple;
    out += is_tuple ? "(" : "[";
    // An array's count is only a claim, but the loop ends soon after the data does: every type
    // takes at least one word, so the reader fails once its bytes or its allowance run out.
    for (std::uint64_t i = 0; i < count; ++i) {
        out += i == 0 ? "" : ", ";
        // A tuple has a type for each member, while an array has a single one for all its items.
        if (!write(out, type.inner[is_tuple ? i : 0], reader))
            return false;
    }
    out += is_tuple ? ")" : "]";
    return true;
}

bool write_fixed(std::string& out, const Type& type, Reader& reader)
{
    const auto count = type.kind == Kind::Tuple ? type.inner.size() : type.size;
    // A static type lies directly among its neighbours, so the same reader goes on. A dynamic one
    // has only an offset there, and its items are read by a reader that starts where the offset
    // leads.
    if (!type.is_dynamic)
        return write_items(out, type, count, reader);
    auto items = reader.tuple();
    return items && write_items(out, type, count, *items);
}

bool write_array(std::string& out, const Type& type, Reader& reader)
{
    auto array = reader.array();
    return array && write_items(out, type, array->count, array->items);
}

bool write_word(std::string& out, const Type& type, Reader& reader)
{
    const auto word = reader.word();
    if (word)
        out += format_word(type, *word);
    return word.has_value();
}

bool write(std::string& out, const Type& type, Reader& reader)
{
    switch (type.kind) {
    case Kind::Bytes:
    case Kind::String:
        return write_bytes(out, type, reader);
    case Kind::Array:
        return write_array(out, type, reader);
    case Kind::FixedArray:
    case Kind::Tuple:
        return write_fixed(out, type, reader);
    default:
        return write_word(out, type, reader);
    }
}

} // namespace

bool is_identifier(std::string_view text)
{
    const auto is_digit = [](char c) { return c >= '0' && c <= '9'; };
    return !text.empty() && !is_digit(text.front()) && std::ranges::all_of(text, [&](char c) {
        return is_digit(c) || (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || c == '_' || c == '$';
    });
}

std::string format_word(const Type& type, base::ByteView word)
{
    const auto number = base::u256_from_big_endian(word);
    switch (type.kind) {
    case Kind::Bool:
        return number != 0 ? "true" : "false";
    case Kind::Int:
        return format_int(number, type.size);
    case Kind::Uint:
        // For uint8 the mask is all ones shifted right by 248, which is 255. The size is between 8
        // and 256 here, so the shift stays below 256.
        return base::decimal(number & (~base::U256(0) >> (256 - type.size)));
    case Kind::Address:
        return base::prefixed_hex(word.last(20));
    case Kind::Function:
        // A function value is an address of 20 bytes with a selector of 4 behind it, at the left
        // of the word.
        return base::prefixed_hex(word.first(24));
    default:
        return format_fixed_bytes(word, type.size);
    }
}

Parsed parse_type(std::string_view text)
{
    Parser parser(text);
    auto type = parser.take();
    // Refuses what is left over, such as the bracket in "uint8)".
    if (type && !parser.done())
        return std::unexpected("unexpected text behind the type");
    return type;
}

std::optional<std::string> format_dyn_sol_value(const Type& type, Reader& reader)
{
    std::string text;
    // A failed write may leave half a value in `text`, which is dropped here.
    if (!write(text, type, reader))
        return std::nullopt;
    return text;
}

} // namespace quorvant_ethereum::abi
