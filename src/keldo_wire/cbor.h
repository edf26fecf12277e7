#pragma once

#include "base/bytes.h"
#include "keldo_wire/error.h"

#include <cstdint>
#include <string>
#include <variant>
#include <vector>

// The narrow CBOR of every record that the desktop and the phone exchange: definite lengths, no floats, bounded depth
// and map size, no key twice.
namespace keldo_wire::cbor
{

struct Value;
struct Entry;

struct Unsigned {
    std::uint64_t value;
    bool operator==(const Unsigned&) const = default;
};

// Stands for -1 - argument.
struct Negative {
    std::uint64_t argument;
    bool operator==(const Negative&) const = default;
};

struct Null {
    bool operator==(const Null&) const = default;
};

using Bytes = base::Bytes;
using Text = std::string;
using Array = std::vector<Value>;
using Map = std::vector<Entry>; // in the order written or read

class Tag
{
public:
    Tag(std::uint64_t number, Value inner);

    std::uint64_t number() const { return number_; }
    Value& inner() { return inner_.front(); }
    const Value& inner() const { return inner_.front(); }
    bool operator==(const Tag&) const;

private:
    std::uint64_t number_;
    std::vector<Value> inner_; // exactly one; a vector, so that a tag can be copied like every other value
};

// One data item with all that it contains.
struct Value : std::variant<Unsigned, Negative, Bytes, Text, Array, Map, Tag, bool, Null> {
    using variant::variant;

    template<class Kind>
    Kind* as()
    {
        return std::get_if<Kind>(this);
    }
    template<class Kind>
    const Kind* as() const
    {
        return std::get_if<Kind>(this);
    }
    bool operator==(const Value&) const = default;
};

struct Entry {
    Value key;
    Value value;
    bool operator==(const Entry&) const = default;
};

// Takes the content out of a value that must be of one kind; any other is refused in the words given.
template<class Content>
Result<Content> take(Value& value, std::string_view refusal)
{
    Content* const content = value.as<Content>();
    if (content == nullptr)
        return refuse(Kind::Cbor, refusal);
    return std::move(*content);
}

// Writes the shortest head of a major type (0 to 7) with its argument.
void head(Bytes& out, std::uint8_t major, std::uint64_t argument);

// Writes a value with shortest heads and with map entries in the order held. It checks neither depth nor map size nor
// repeated keys.
void put(Bytes& out, const Value& value);

// Writes a byte string without copying it into a `Value` first.
void put_bytes(Bytes& out, base::ByteView content);

Bytes encode(const Value& value);

class Decoder
{
public:
    explicit Decoder(base::ByteView input) : input_(input) {}

    Result<base::ByteView> take(std::uint64_t count);
    Result<Value> item(unsigned depth);
    bool done() const { return input_.done(); }

private:
    Result<std::uint64_t> argument(std::uint8_t info);
    Result<Value> text(std::uint64_t size);
    Result<Value> array(std::uint64_t count, unsigned depth);
    Result<Value> map(std::uint64_t count, unsigned depth);

    base::Cursor input_;
};

// Reads a whole buffer as exactly one item.
Result<Value> decode(base::ByteView input);

} // namespace keldo_wire::cbor
