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

// Holds a `Value` that is copied along with it. A header that uses it needs this header alone, not the whole JSON
// library.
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

// What happens when an object holds a key twice. The first three refuse it, each in its own words: "duplicate JSON
// key", "duplicate key" with the key, or "duplicate field" with the key. With Replace, the later value takes the
// earlier one's place. ReplaceEntry does so only in objects that stand directly within the outermost value, and refuses
// a repeated field everywhere else.
enum class Repeats : std::uint8_t { Refused, RefusedKey, RefusedField, Replace, ReplaceEntry };

// Reads one JSON document: UTF-8, at most 127 levels, nothing behind the value. A refusal is the reason with its place,
// as in "expected value at line 1 column 5". The work grows with the text; the caller bounds it.
std::expected<Value, std::string> parse(std::string_view text, Numbers numbers = Numbers::Whole,
                                        Repeats repeats = Repeats::Refused);

// Where a value ends within a text that has been parsed, as in " at line 1 column 5". The path leads to the value: it
// holds the positions of members and elements, the innermost first.
std::string place(std::string_view text, std::span<const std::size_t> path);

} // namespace base::json
