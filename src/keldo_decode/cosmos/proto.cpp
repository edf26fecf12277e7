/*
 * Reads protocol buffers by table and writes them again in one canonical form. Record::read cuts a
 * record into values without going into nested records; Writer::write reads it, sorts and merges
 * the values, and calls itself for the records within. Callers compare the result of canonical
 * with their input to find anything unusual, and only then use the unchecked read. Values are
 * views into the input, so the input must outlive the records, and their addresses also serve to
 * keep the order in which repeated fields came.
 */
#include "keldo_decode/cosmos/proto.h"

#include "base/result.h"
#include "base/text.h"

#include <algorithm>
#include <utility>

namespace keldo_decode::cosmos::proto
{
namespace
{

// Limits both records within records and the groups in an unknown field, so hostile nesting can't
// exhaust the stack.
constexpr int deepest = 100;

// The order matters: the values 0 to 5 are the wire types as they stand in the low three bits of a
// tag.
enum Wire : std::uint8_t { Varint, Fixed64, Sized, GroupStart, GroupEnd, Fixed32 };

constexpr Wire wire_of(Type type)
{
    // No type maps to a fixed width, so such values occur only in unknown fields, which skip
    // passes over.
    return type == Type::Text || type == Type::Bytes || type == Type::Record ? Sized : Varint;
}

std::optional<std::uint64_t> take_varint(base::Cursor& input)
{
    std::uint64_t value = 0;
    // Ten groups of seven bits are enough for 64 bits. The bytes AC 02 give 44 + (2 << 7) = 300.
    for (int shift = 0; shift < 70; shift += 7) {
        const auto byte = input.take(1);
        if (!byte)
            return std::nullopt;
        value |= std::uint64_t{byte->front() & 0x7fU} << shift;
        if (byte->front() < 0x80)
            return value;
    }
    // The tenth byte still announced another one, so this is no 64-bit number.
    return std::nullopt;
}

void put_varint(base::Bytes& out, std::uint64_t value)
{
    // Writes the low seven bits first and stops as soon as the rest fits, which is the shortest
    // form: 300 gives AC 02, and 0 a single 00.
    for (; value >= 0x80; value >>= 7)
        out.push_back(static_cast<std::uint8_t>(value) | 0x80);
    out.push_back(static_cast<std::uint8_t>(value));
}

struct Tag {
    std::uint32_t number;
    std::uint8_t wire;
};

std::optional<Tag> take_tag(base::Cursor& input)
{
    const auto tag = take_varint(input);
    // Below 8 the field number would be 0, and the wire types 6 and 7 don't exist. The tag 1A is
    // 26, which means field 3 with wire type 2.
    if (!tag || *tag > 0xffff'ffff || *tag < 8 || (*tag & 7) > Fixed32)
        return std::nullopt;
    return Tag{static_cast<std::uint32_t>(*tag >> 3), static_cast<std::uint8_t>(*tag & 7)};
}

std::optional<Value> take_value(base::Cursor& input, Tag tag)
{
    // An empty view, taken for its address: Writer sorts by it, and a number has no bytes of its
    // own to point to.
    const auto place = input.rest().first(0);
    // For a sized value this is replaced by the length read below. Groups must not get here; skip
    // handles them first.
    std::uint64_t size = tag.wire == Fixed64 ? 8 : 4;
    if (tag.wire == Varint || tag.wire == Sized) {
        const auto number = take_varint(input);
        if (!number)
            return std::nullopt;
        if (tag.wire == Varint)
            return Value{tag.number, *number, place};
        size = *number;
    }
    const auto bytes = input.take(size);
    return bytes ? std::optional(Value{tag.number, 0, *bytes}) : std::nullopt;
}

// Passes over a field that isn't known. A group holds fields up to its end, which may be groups, too.
bool skip(base::Cursor& input, Tag tag, int levels)
{
    // The numbers of the groups that are still open, innermost last. Keeping them in a list avoids
    // recursion on input of any depth.
    std::vector<std::uint32_t> open;
    for (;;) {
        if (tag.wire == GroupStart) {
            open.push_back(tag.number);
            if (open.size() > static_cast<std::size_t>(levels))
                return false;
        } else if (tag.wire == GroupEnd) {
            if (open.empty() || open.back() != tag.number)
                return false;
            open.pop_back();
        } else if (!take_value(input, tag)) {
            return false;
        }
        // A plain value ends here after one round, a group only when its own end has come. In 2B
        // 08 01 2C, group 5 opens, field 1 is passed over, and the end of group 5 empties the
        // list.
        if (open.empty())
            return true;
        const auto next = take_tag(input);
        if (!next)
            return false;
        tag = *next;
    }
}

// Cuts a number to the range of its type, and gives it as the encoding writes it.
std::uint64_t normal(Type type, std::uint64_t value)
{
    switch (type) {
    case Type::Uint32:
        return value & 0xffff'ffff;
    case Type::Int32:
        // Keeps the low 32 bits and extends the sign, so 0xffffffff becomes -1, which is written
        // in ten bytes. A shorter spelling of -1 thus isn't canonical.
        return static_cast<std::uint64_t>(std::int64_t{static_cast<std::int32_t>(value)});
    case Type::Bool:
        return value != 0 ? 1 : 0;
    default:
        return value;
    }
}

} // namespace

Result<Record> Record::read(base::ByteView bytes, const Table& table, int levels)
{
    Record record;
    auto field = table.fields.begin(); // most often the one of the value before
    for (base::Cursor input(bytes); !input.done();) {
        const auto tag = take_tag(input);
        if (!tag)
            return std::unexpected(Unreadable());
        if (field == table.fields.end() || field->number != tag->number)
            field = std::ranges::find(table.fields, tag->number, &Field::number);
        if (field == table.fields.end()) {
            // Unknown fields must still be well formed, or the whole record is refused.
            if (!skip(input, *tag, levels))
                return std::unexpected(Unreadable());
            continue;
        }
        // A known field with another wire type makes the record unreadable; it isn't treated as
        // unknown.
        auto value = tag->wire == wire_of(field->type) ? take_value(input, *tag) : std::nullopt;
        if (!value || (field->type == Type::Text && !base::is_utf8(base::text_of(value->bytes))))
            return std::unexpected(Unreadable());
        value->integer = normal(field->type, value->integer);
        record.values_.push_back(*value);
    }
    return record;
}

const Value* Record::find(std::uint32_t number) const
{
    // Takes the first match, though the last one counts when a field is repeated. The getters are
    // therefore meant for canonical records, where a field that is no list stands once.
    const auto found = std::ranges::find(values_, number, &Value::number);
    return found == values_.end() ? nullptr : &*found;
}

std::uint64_t Record::integer(std::uint32_t number) const
{
    const auto* value = find(number);
    return value != nullptr ? value->integer : 0;
}

base::ByteView Record::bytes(std::uint32_t number) const
{
    const auto* value = find(number);
    return value != nullptr ? value->bytes : base::ByteView();
}

std::vector<base::ByteView> Record::list(std::uint32_t number) const
{
    std::vector<base::ByteView> items;
    for (const auto& value : values_) {
        if (value.number == number)
            items.push_back(value.bytes);
    }
    return items;
}

class Writer
{
public:
    static Result<base::Bytes> write(base::ByteView bytes, const Table& table, int levels)
    {
        if (levels == 0)
            return std::unexpected(Unreadable());
        auto values = TRY(Record::read(bytes, table, levels)).values_;
        // The field given last wins, and the values of all others go.
        if (table.is_choice && !values.empty())
            std::erase_if(values, [last = values.back().number](const Value& value) { return value.number != last; });
        // The sort isn't stable, so the address is the second key: values of one field keep the
        // order they had in the input.
        std::ranges::sort(values, {}, [](const Value& value) { return std::pair(value.number, value.bytes.data()); });

        base::Bytes out;
        out.reserve(bytes.size());
        for (auto value = values.begin(); value != values.end();) {
            const auto& field = *std::ranges::find(table.fields, value->number, &Field::number);
            // Entries of a list are written one by one, while repeated values of another field go
            // to put together.
            const auto end = field.is_list ? value + 1 : std::find_if(value, values.end(), [&](const Value& other) {
                return other.number != field.number;
            });
            TRY(put(out, field, {value, end}, levels));
            value = end;
        }
        return out;
    }

private:
    // Of a field that is given more than once, the last counts; records are taken together.
    static Result<void> put(base::Bytes& out, const Field& field, std::span<const Value> values, int levels)
    {
        const auto& last = values.back();
        if (field.type == Type::Record) {
            base::Bytes joined;
            // Joined bytes read as one record. If one height gives revision 1 as 08 01 and a
            // second gives height 500 as 10 F4 03, the result holds both. A single value needs no
            // copy.
            for (const auto& value : values.size() > 1 ? values : std::span<const Value>())
                base::append(joined, value.bytes);
            // A nested record is written even when it is empty, because its presence alone can
            // mean something.
            put_bytes(out, field, TRY(write(values.size() > 1 ? joined : last.bytes, *field.within, levels - 1)));
        } else if (wire_of(field.type) == Sized) {
            // Empty text equals missing text, except in a list, where an empty entry still counts
            // as one.
            if (!last.bytes.empty() || field.is_list)
                put_bytes(out, field, last.bytes);
        } else if (last.integer != 0) {
            put_varint(out, std::uint64_t{field.number} << 3);
            put_varint(out, last.integer);
        }
        return {};
    }

    static void put_bytes(base::Bytes& out, const Field& field, base::ByteView bytes)
    {
        // Text "abc" in field 3 becomes 1A 03 61 62 63: the tag, the length, the bytes.
        put_varint(out, std::uint64_t{field.number} << 3 | Sized);
        put_varint(out, bytes.size());
        base::append(out, bytes);
    }
};

Result<base::Bytes> canonical(base::ByteView bytes, const Table& table)
{
    return Writer::write(bytes, table, deepest);
}

Record read(base::ByteView bytes, const Table& table)
{
    // Reading the value of a failed result is undefined behaviour, so bytes that haven't passed
    // canonical with this table must not come here. Empty bytes are fine and give a record without
    // fields.
    return *Record::read(bytes, table, deepest);
}

} // namespace keldo_decode::cosmos::proto
