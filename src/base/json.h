#pragma once

#include <cstdint>
#include <expected>
#include <memory>
#include <span>
#include <string>
#include <string_view>

#include <nlohmann/json_fwd.hpp>

namespace base::json
{

// Objects keep their members in the order in which they stand in the text.
using Value = nlohmann::ordered_json;

// Holds a value by value where its type is only declared, so that a header needs no more than this one.
class Boxed
{
public:
    Boxed();
    Boxed(Value value);
    Boxed(const Boxed& other);
    Boxed(Boxed&& other) noexcept;
    Boxed& operator=(Boxed other) noexcept;
    ~Boxed();

    Value& operator*() { return *value_; }
    const Value& operator*() const { return *value_; }

    // The order of an object's keys makes no difference; the kind of a number does.
    bool operator==(const Boxed& other) const;

private:
    std::unique_ptr<Value> value_;
};

// The table of a record's fields; see base/json_record.h.
struct Record;

// Numbers that a reader takes. Signed records hold whole numbers alone, so that two readers can't differ over them.
enum class Numbers : std::uint8_t { Whole, Any };

// What becomes of an object that holds a key twice: it is refused, as a "duplicate JSON key", a "duplicate key" with
// its name or a "duplicate field" with its name, or the later value takes the earlier one's place. With ReplaceEntry it
// does so in the objects that are members of the whole document, and others must not repeat a field.
enum class Repeats : std::uint8_t { Refused, RefusedKey, RefusedField, Replace, ReplaceEntry };

// Reads one JSON document: UTF-8, at most 127 levels, nothing behind the value. A refusal is the reason with its place,
// as in "expected value at line 1 column 5". The work grows with the text; the caller bounds it.
std::expected<Value, std::string> parse(std::string_view text, Numbers numbers = Numbers::Whole,
                                        Repeats repeats = Repeats::Refused);

// Where in a text that has been parsed a value ends, as in " at line 1 column 5". The path leads there: the positions
// of members and elements, the innermost first.
std::string place(std::string_view text, std::span<const std::size_t> path);

} // namespace base::json
