/*
 * Encodes and decodes the part of CBOR that the wire formats need: integers, byte and text
 * strings, arrays, maps, tags, booleans and null. Writing visits a value and recurses through
 * put(); reading recurses through Decoder::item(), which passes the depth along. Reading treats
 * each announced length or count as a claim to be tested against the input that is left. Floats,
 * other simple values and indefinite lengths are refused.
 */
#include "keldo_wire/cbor.h"

#include "base/text.h"

#include <algorithm>

namespace keldo_wire::cbor
{
namespace
{

// The outermost item has depth 0, so an item at depth 16 is still read and one at 17 refused. This
// bounds the recursion, and with it the stack, on hostile nesting.
constexpr unsigned max_depth = 16;
constexpr std::uint64_t max_map_entries = 64;

// The order is the wire format: each value is the major type in the top three bits of an item's
// first byte.
enum Major : std::uint8_t { unsigned_, negative, bytes, text_, array_, map_, tag, simple };

constexpr std::uint8_t false_byte = 0xf4;
constexpr std::uint8_t true_byte = 0xf5;
constexpr std::uint8_t null_byte = 0xf6;

// Room is reserved for a few items at most: an announced count is only a claim until the items have arrived.
std::size_t modest(std::uint64_t count)
{
    return std::min<std::uint64_t>(count, 8);
}

struct Writer {
    Bytes& out;

    void operator()(const Unsigned& v) const { head(out, unsigned_, v.value); }
    void operator()(const Negative& v) const { head(out, negative, v.argument); }
    void operator()(const Bytes& v) const { put_bytes(out, v); }
    void operator()(const Text& v) const
    {
        head(out, text_, v.size());
        base::append(out, base::bytes_of(v));
    }
    void operator()(const Array& v) const
    {
        head(out, array_, v.size());
        for (const auto& item : v)
            put(out, item);
    }
    // Entries are written in the order they are held, without sorting, so equal contents in
    // another order give other bytes.
    void operator()(const Map& v) const
    {
        head(out, map_, v.size());
        for (const auto& [key, value] : v) {
            put(out, key);
            put(out, value);
        }
    }
    void operator()(const Tag& v) const
    {
        head(out, tag, v.number());
        put(out, v.inner());
    }
    void operator()(bool v) const { out.push_back(v ? true_byte : false_byte); }
    void operator()(Null) const { out.push_back(null_byte); }
};

} // namespace

// The inner value sits in a container as its single element, because a Tag can't directly contain
// a Value, of which it is itself one form.
Tag::Tag(std::uint64_t number, Value inner) : number_(number)
{
    inner_.push_back(std::move(inner));
}

bool Tag::operator==(const Tag&) const = default;

// Picks the shortest form that holds the argument. Up to 23 it fits in the first byte; beyond
// that, 24 to 27 there announce one, two, four or eight bytes. A byte string of 500 bytes begins
// 0x59 0x01 0xf4.
void head(Bytes& out, std::uint8_t major, std::uint64_t argument)
{
    const auto first = static_cast<std::uint8_t>(major << 5);
    const auto with = [&](std::uint8_t info, auto number) {
        out.push_back(first | info);
        base::append(out, base::big_endian(number));
    };
    if (argument <= 23)
        out.push_back(first | static_cast<std::uint8_t>(argument));
    else if (argument <= 0xff)
        with(24, static_cast<std::uint8_t>(argument));
    else if (argument <= 0xffff)
        with(25, static_cast<std::uint16_t>(argument));
    else if (argument <= 0xffffffff)
        with(26, static_cast<std::uint32_t>(argument));
    else
        with(27, argument);
}

void put(Bytes& out, const Value& value)
{
    std::visit(Writer{out}, value);
}

void put_bytes(Bytes& out, base::ByteView content)
{
    head(out, bytes, content.size());
    base::append(out, content);
}

Bytes encode(const Value& value)
{
    Bytes out;
    put(out, value);
    return out;
}

Result<base::ByteView> Decoder::take(std::uint64_t count)
{
    const auto taken = input_.take(count);
    if (!taken)
        return refuse(Kind::Cbor, "truncated");
    return *taken;
}

Result<std::uint64_t> Decoder::argument(std::uint8_t info)
{
    if (info < 24)
        return info;
    if (info > 27)
        return refuse(Kind::Cbor, "unsupported additional info");
    std::uint64_t value = 0;
    // The shift turns 24, 25, 26 and 27 into 1, 2, 4 and 8 bytes, read big-endian. Longer forms
    // than needed are accepted: 0x18 0x05 reads as 5, so encoding a decoded value again may give
    // other bytes.
    for (const auto byte : TRY(take(std::uint64_t{1} << (info - 24))))
        value = (value << 8) | byte;
    return value;
}

Result<Value> Decoder::item(unsigned depth)
{
    if (depth > max_depth)
        return refuse(Kind::Cbor, "too deep");
    const std::uint8_t initial = TRY(take(1))[0];
    const std::uint8_t major = initial >> 5;
    // Handled before the argument is read, since in this major type the low bits choose a value or
    // a float and aren't a length.
    if (major == simple) {
        if (initial == false_byte || initial == true_byte)
            return Value(initial == true_byte);
        if (initial == null_byte)
            return Value(Null{});
        return refuse(Kind::Cbor, "unsupported simple value or float");
    }

    const auto number = TRY(argument(initial & 31));
    switch (major) {
    case unsigned_:
        return Value(Unsigned{number});
    case negative:
        // Keeps the raw argument n, which stands for -1 - n: -500 is held as 499. The full 64-bit
        // range fits this way.
        return Value(Negative{number});
    case bytes:
        // Copied, so the value doesn't depend on the input buffer staying alive.
        return Value(base::copy(TRY(take(number))));
    case text_:
        return text(number);
    case array_:
        return array(number, depth);
    case map_:
        return map(number, depth);
    default:
        return Value(Tag(number, TRY(item(depth + 1))));
    }
}

Result<Value> Decoder::text(std::uint64_t size)
{
    const auto content = base::text_of(TRY(take(size)));
    if (!base::is_utf8(content))
        return refuse(Kind::Cbor, "bad UTF-8");
    return Value(Text(content));
}

Result<Value> Decoder::array(std::uint64_t count, unsigned depth)
{
    // An item takes at least one byte, so a count above the bytes left can't be honest and is
    // refused before the loop.
    if (count > input_.left())
        return refuse(Kind::Cbor, "count exceeds input");
    Array items;
    items.reserve(modest(count));
    for (std::uint64_t i = 0; i < count; ++i)
        items.push_back(TRY(item(depth + 1)));
    return Value(std::move(items));
}

Result<Value> Decoder::map(std::uint64_t count, unsigned depth)
{
    // A key and a value take at least two bytes. Halving what is left avoids the overflow that
    // doubling the count could cause.
    if (count > input_.left() / 2)
        return refuse(Kind::Cbor, "count exceeds input");
    if (count > max_map_entries)
        return refuse(Kind::Cbor, "map too large");
    Map entries;
    entries.reserve(modest(count));
    for (std::uint64_t i = 0; i < count; ++i) {
        auto key = TRY(item(depth + 1));
        // Each key is compared with all before it, which the limit of 64 entries keeps to 2016
        // comparisons at most. Readers may rely on a decoded map having no key twice.
        if (std::ranges::find(entries, key, &Entry::key) != entries.end())
            return refuse(Kind::Cbor, "duplicate map key");
        auto value = TRY(item(depth + 1));
        entries.push_back({std::move(key), std::move(value)});
    }
    return Value(std::move(entries));
}

Result<Value> decode(base::ByteView input)
{
    Decoder decoder(input);
    auto value = TRY(decoder.item(0));
    // The input must be exactly one item, so nothing can ride along behind it unnoticed.
    if (!decoder.done())
        return refuse(Kind::Cbor, "trailing bytes");
    return value;
}

} // namespace keldo_wire::cbor
