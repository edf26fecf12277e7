/*
 * Parses JSON text into a `Value` by recursive descent, and compares values without regard to the
 * order of members. `document` asks for one value, `value` chooses a reader by the first byte, and
 * the readers of arrays and objects call `value` again for what they hold. All of them advance the
 * one position `at_`, from which a refusal takes its line and column. The first refusal goes up
 * through every caller and ends the parse. `place` walks a text again with the same readers, to
 * tell where a value in it ends.
 */
#include "base/json.h"

#include "base/hex.h"
#include "base/result.h"
#include "base/text.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstdlib>
#include <map>
#include <optional>
#include <ranges>

#include <fmt/format.h>
#include <nlohmann/json.hpp>

namespace base::json
{
namespace
{

// Either what was read, or the reason for a refusal with its place already in the text.
template<class T>
using Result = std::expected<T, std::string>;

// The outermost array or object has depth 1, so the 128th inside one another is refused before the
// recursion can exhaust the stack.
constexpr int max_depth = 127;
constexpr std::string_view unfinished_value = "EOF while parsing a value";
constexpr std::string_view unfinished_string = "EOF while parsing a string";
constexpr std::string_view unfinished_list = "EOF while parsing a list";

bool is_digit(char c)
{
    return c >= '0' && c <= '9';
}

// The members of one object while it is read. A `Value` finds a key by walking over all members of the object, so
// larger objects get an index here. The index is a tree, because keys that were chosen to collide would make a hash
// table slow.
class Members
{
public:
    // The pointer is good until the next `add`, which may move the members.
    Value* find(const std::string& key)
    {
        if (members_.size() <= few) {
            const auto found = std::ranges::find(members_, key, &Value::object_t::value_type::first);
            return found == members_.end() ? nullptr : &found->second;
        }
        const auto found = index_.find(key);
        return found == index_.end() ? nullptr : &members_.data()[found->second].second;
    }

    // The key must be new, as `find` has told: the index assumes that it has one entry for each
    // member it covers.
    void add(std::string&& key, Value&& value)
    {
        members_.emplace_back(std::move(key), std::move(value));
        if (members_.size() <= few)
            return;
        // The 17th member finds the index empty, so all 17 go in; after that each call adds one.
        // Positions are stored instead of pointers, because the list moves when it grows.
        for (auto i = index_.size(); i < members_.size(); ++i)
            index_.emplace(members_.data()[i].first, i);
    }

    Value take() { return std::move(members_); }

private:
    static constexpr std::size_t few = 16;
    Value::object_t members_;
    std::map<std::string, std::size_t, std::less<>> index_;
};

// Sorts pointers, so that no member is copied. They point into the object, which must stay
// unchanged meanwhile.
std::vector<const Value::object_t::value_type*> by_key(const Value& object)
{
    std::vector<const Value::object_t::value_type*> members;
    for (const auto& member : object.get_ref<const Value::object_t&>())
        members.push_back(&member);
    std::ranges::sort(members, {}, [](const auto* member) -> const std::string& { return member->first; });
    return members;
}

// Arrays must match in order, objects need the same keys with the same values. The type is
// compared first, so the integer 1 differs from the real number 1.0.
bool same(const Value& a, const Value& b)
{
    if (a.type() != b.type() || a.size() != b.size())
        return false;
    if (a.is_array())
        return std::ranges::equal(a, b, same);
    if (!a.is_object())
        return a == b;
    return std::ranges::equal(by_key(a), by_key(b), [](const auto* left, const auto* right) {
        return left->first == right->first && same(left->second, right->second);
    });
}

class Parser
{
public:
    Parser(std::string_view text, Numbers numbers, Repeats repeats) : text_(text), numbers_(numbers), repeats_(repeats)
    {
    }

    Result<Value> document()
    {
        auto value = TRY(this->value());
        if (skip_space())
            return refuse_next("trailing characters");
        return value;
    }

    // Walks to a value of a document that is known to be good.
    std::string place(std::span<const std::size_t> path)
    {
        // The path lists positions from the innermost container outwards, hence the reversal. In
        // `[[5,6]]` the path {1, 0} enters the outer array, takes its item 0, enters that, passes
        // `5` and its comma, and ends behind the `6`, at column 5.
        for (const auto position : path | std::views::reverse) {
            const bool in_object = skip_space() == '{';
            ++at_;
            for (std::size_t i = 0; i <= position; ++i) {
                if (i > 0)
                    (void)(value() && next_is(','));
                // The key is read for the wanted member too, so that the walk stands before its
                // value.
                if (in_object)
                    (void)key();
            }
        }
        (void)value();
        return place_at(at_);
    }

private:
    Result<Value> value()
    {
        const auto first = skip_space();
        if (!first)
            return refuse(unfinished_value);
        switch (*first) {
        case 'n':
            return word("null", nullptr);
        case 't':
            return word("true", true);
        case 'f':
            return word("false", false);
        case '"':
            return TRY(string());
        case '[':
            return nested(&Parser::array);
        case '{':
            return nested(&Parser::object);
        default:
            return *first == '-' || is_digit(*first) ? number() : refuse_next("expected value");
        }
    }

    // Both readers start behind the opening bracket. The depth isn't lowered after a refusal,
    // since nothing is parsed after one.
    Result<Value> nested(Result<Value> (Parser::*read)())
    {
        if (depth_ == max_depth)
            return refuse_next("recursion limit exceeded");
        ++depth_;
        ++at_;
        auto value = TRY((this->*read)());
        --depth_;
        return value;
    }

    Result<Value> array()
    {
        Value::array_t items;
        if (next_is(']'))
            return items;
        // Without this test a text that ends behind the bracket would be reported by `value` as an
        // unfinished value, not as an unfinished list.
        if (!skip_space())
            return refuse(unfinished_list);
        while (true) {
            items.push_back(TRY(value()));
            if (next_is(']'))
                return items;
            TRY(separator(unfinished_list, "expected `,` or `]`", ']'));
        }
    }

    Result<Value> object()
    {
        Members members;
        if (next_is('}'))
            return members.take();
        while (true) {
            TRY(member(members));
            if (next_is('}'))
                return members.take();
            TRY(separator("EOF while parsing an object", "expected `,` or `}`", '}'));
        }
    }

    Result<void> member(Members& members)
    {
        auto key = TRY(this->key());
        // Stays good while the value is read: an object nested in it collects its members in a
        // list of its own.
        Value* const earlier = members.find(key);
        const auto repeats = this->repeats();
        // These two modes refuse before the value is read, so the place is just behind the colon
        // of the repeated key. The last refusal below comes after the value.
        if (earlier != nullptr && repeats == Repeats::RefusedField)
            return refuse(fmt::format("duplicate field `{}`", neutralize(key)));
        if (earlier != nullptr && repeats == Repeats::RefusedKey)
            return refuse("duplicate key " + quote(key));
        auto value = TRY(this->value());
        // A replaced member keeps its first position in the object and takes the later value.
        if (earlier == nullptr)
            members.add(std::move(key), std::move(value));
        else if (repeats == Repeats::Replace)
            *earlier = std::move(value);
        else
            return refuse("duplicate JSON key");
        return {};
    }

    Repeats repeats() const
    {
        if (repeats_ != Repeats::ReplaceEntry)
            return repeats_;
        // Depth 2 is an object directly inside the outermost array or object. There a repeated key
        // replaces the earlier one; at any other depth it is refused.
        return depth_ == 2 ? Repeats::Replace : Repeats::RefusedField;
    }

    Result<std::string> key()
    {
        const auto quote = skip_space();
        if (quote != '"')
            return quote ? refuse_next("key must be a string") : refuse("EOF while parsing an object");
        auto key = TRY(string());
        if (!next_is(':'))
            return skip_space() ? refuse_next("expected `:`") : refuse("EOF while parsing an object");
        return key;
    }

    // The comma between two items, behind which another item must follow.
    Result<void> separator(std::string_view unfinished, std::string_view expected, char close)
    {
        // An empty optional equals no character, so the end of the text takes this branch too and
        // is then told apart.
        const auto next = skip_space();
        if (next != ',')
            return next ? refuse_next(expected) : refuse(unfinished);
        ++at_;
        if (skip_space() == close)
            return refuse_next("trailing comma");
        return {};
    }

    Result<Value> word(std::string_view expected, Value value)
    {
        // The wrong byte has been read when it is refused, so the place includes it. `nul` at the
        // end of the text counts as unfinished, `nulx` as wrong.
        for (const char c : expected) {
            if (at_ == text_.size())
                return refuse(unfinished_value);
            if (text_[at_++] != c)
                return refuse("expected ident");
        }
        return value;
    }

    Result<Value> number()
    {
        const auto start = at_;
        const bool negative = take('-');
        if (negative && at_ == text_.size())
            return refuse(unfinished_value);
        // A leading zero must stand alone: `0` and `0.5` pass, `01` doesn't.
        if (take('0') ? is_digit(peek()) : !digits())
            return refuse_next("invalid number");
        bool whole = true;
        if (take('.')) {
            whole = false;
            TRY(more_digits());
        }
        if (take('e') || take('E')) {
            whole = false;
            if (!take('+'))
                take('-');
            TRY(more_digits());
        }
        const auto token = text_.substr(start, at_ - start);
        // `-0` goes on as a real number, because an integer would lose its sign. So does an
        // integer beyond 64 bits, such as 18446744073709551616, at the cost of precision.
        if (whole && token != "-0") {
            if (const auto integer = negative ? integer_of<std::int64_t>(token) : integer_of<std::uint64_t>(token))
                return *integer;
        }
        // `strtod` needs a terminated string, which a view into the text is not.
        const double real = std::strtod(std::string(token).c_str(), nullptr);
        if (std::isinf(real))
            return refuse("number out of range");
        // Tested last, so `1e999` is out of range in either mode. With whole numbers alone, `-0`
        // and integers beyond 64 bits end here as well.
        if (numbers_ == Numbers::Whole)
            return refuse("floating-point JSON forbidden; use decimal strings");
        return real;
    }

    template<class Int>
    static std::optional<Value> integer_of(std::string_view token)
    {
        Int integer{};
        // The token has been checked to be an integer, so the one failure left is a number that
        // doesn't fit.
        if (std::from_chars(token.data(), token.data() + token.size(), integer).ec != std::errc{})
            return std::nullopt;
        return integer;
    }

    bool digits()
    {
        const auto start = at_;
        while (is_digit(peek()))
            ++at_;
        return at_ > start;
    }

    Result<void> more_digits()
    {
        if (digits())
            return {};
        return at_ == text_.size() ? refuse(unfinished_value) : refuse_next("invalid number");
    }

    Result<std::string> string()
    {
        ++at_;
        std::string out;
        while (true) {
            const auto start = at_;
            // Takes the longest run that needs no decoding, and copies it in one go.
            while (at_ < text_.size() && text_[at_] != '"' && text_[at_] != '\\' && !is_control(text_[at_]))
                ++at_;
            const auto plain = text_.substr(start, at_ - start);
            // Checking each run by itself is enough: the bytes that end a run are ASCII and never
            // part of a longer UTF-8 sequence.
            if (!is_utf8(plain))
                return refuse("invalid unicode code point");
            out += plain;
            if (at_ == text_.size())
                return refuse(unfinished_string);
            const char stop = text_[at_++];
            if (stop == '"')
                return out;
            if (stop != '\\')
                return refuse("control character (\\u0000-\\u001F) found while parsing a string");
            append_utf8(out, TRY(escape()));
        }
    }

    // Where char is signed, bytes from 0x80 up are negative and would pass for control characters
    // without the cast.
    static bool is_control(char c) { return static_cast<unsigned char>(c) < 0x20; }

    // The character that an escape means; the backslash has been read.
    Result<char32_t> escape()
    {
        if (at_ == text_.size())
            return refuse(unfinished_string);
        // The two texts run in parallel: the position of a name is that of its meaning.
        constexpr std::string_view names = "\"\\/bfnrt";
        constexpr std::string_view meanings = "\"\\/\b\f\n\r\t";
        const char name = text_[at_++];
        if (const auto found = names.find(name); found != std::string_view::npos)
            return static_cast<char32_t>(meanings[found]);
        if (name != 'u')
            return refuse("invalid escape");

        const auto first = TRY(code_unit());
        // Characters above 0xffff are written as two escapes, a leading half from 0xd800 and a
        // trailing one from 0xdc00. Any other unit is a character by itself.
        if (first < 0xd800 || first > 0xdfff)
            return first;
        if (first > 0xdbff)
            return refuse("invalid unicode code point");
        if (text_.substr(at_, 2) != "\\u")
            return refuse(at_ == text_.size() ? unfinished_string : "lone leading surrogate in hex escape");
        at_ += 2;
        const auto second = TRY(code_unit());
        if (second < 0xdc00 || second > 0xdfff)
            return refuse("lone leading surrogate in hex escape");
        return 0x10000 + ((first - 0xd800) << 10) + (second - 0xdc00);
    }

    Result<char32_t> code_unit()
    {
        char32_t unit = 0;
        for (int i = 0; i < 4; ++i) {
            if (at_ == text_.size())
                return refuse(unfinished_string);
            const int digit = hex_digit(text_[at_++]);
            if (digit < 0)
                return refuse("unexpected end of hex escape");
            unit = unit * 16 + static_cast<char32_t>(digit);
        }
        return unit;
    }

    // The end of the text reads as a zero byte, which no caller looks for, so digits and signs can
    // be tested without a bounds check.
    char peek() const { return at_ < text_.size() ? text_[at_] : '\0'; }

    bool take(char c)
    {
        if (peek() != c)
            return false;
        ++at_;
        return true;
    }

    bool next_is(char c)
    {
        if (skip_space() != c)
            return false;
        ++at_;
        return true;
    }

    // White space is the four characters that JSON allows. At the end `at_` stops at the size of
    // the text, never beyond, which `substr` relies on.
    std::optional<char> skip_space()
    {
        at_ = std::min(text_.find_first_not_of(" \t\n\r", at_), text_.size());
        return at_ < text_.size() ? std::optional(text_[at_]) : std::nullopt;
    }

    // Refuses at the last byte that was read, or at the one that comes next.
    std::unexpected<std::string> refuse(std::string_view reason) const { return refuse_at(at_, reason); }
    // Counts the offending byte as read, though `at_` still stands before it; at the end of the
    // text there is none to count.
    std::unexpected<std::string> refuse_next(std::string_view reason) const
    {
        return refuse_at(std::min(at_ + 1, text_.size()), reason);
    }

    std::unexpected<std::string> refuse_at(std::size_t read, std::string_view reason) const
    {
        return std::unexpected(std::string(reason) + place_at(read));
    }

    // Columns count bytes, not characters, from the last line break. When that break was the last
    // byte read, the column is 0 of the new line.
    std::string place_at(std::size_t read) const
    {
        const auto before = text_.substr(0, read);
        const auto line_start = before.rfind('\n') + 1; // 0 when there is none
        return fmt::format(" at line {} column {}", 1 + std::ranges::count(before, '\n'), before.size() - line_start);
    }

    std::string_view text_;
    // The number of bytes read so far, and so the index of the next one.
    std::size_t at_ = 0;
    int depth_ = 0;
    Numbers numbers_;
    Repeats repeats_;
};

} // namespace

Boxed::Boxed() : Boxed(Value()) {}
Boxed::Boxed(Value value) : value_(std::make_unique<Value>(std::move(value))) {}
Boxed::Boxed(const Boxed& other) : Boxed(Value(*other.value_)) {}
// The source is left without a value: it may be assigned to or destroyed, but not copied or
// compared.
Boxed::Boxed(Boxed&& other) noexcept = default;
Boxed::~Boxed() = default;

// The parameter is already a copy or a moved value, so assigning an object to itself works.
Boxed& Boxed::operator=(Boxed other) noexcept
{
    value_ = std::move(other.value_);
    return *this;
}

bool Boxed::operator==(const Boxed& other) const
{
    return same(*value_, *other.value_);
}

std::expected<Value, std::string> parse(std::string_view text, Numbers numbers, Repeats repeats)
{
    return Parser(text, numbers, repeats).document();
}

std::string place(std::string_view text, std::span<const std::size_t> path)
{
    // Uses the most lenient modes, since the walk ignores refusals and one would leave it standing
    // at the wrong place.
    return Parser(text, Numbers::Any, Repeats::Replace).place(path);
}

} // namespace base::json
