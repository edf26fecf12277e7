/*
 * Reads and writes JSON records by walking tables of fields, so that the code isn't repeated for
 * each record type. `read_record` first lays the table and its flattened tables out as one list of
 * slots, then fills them by key from an object or by position from an array. A failure returns as
 * a `Fault`, and the positions passed on the way out are added to its path. `write_record` walks
 * the same tables and builds an object in their order. The other functions check a value's kind
 * first and refuse a wrong one through `mismatch`.
 */
#include "base/json_record.h"

#include "base/text.h"

#include <algorithm>

#include <fmt/format.h>
#include <fmt/ranges.h>

namespace base::json
{
namespace
{

// A value as refusals describe it.
std::string description(const Value& value)
{
    switch (value.type()) {
    case Value::value_t::null:
        return "null";
    case Value::value_t::boolean:
        return fmt::format("boolean `{}`", value.get<bool>());
    case Value::value_t::number_integer:
    case Value::value_t::number_unsigned:
        return fmt::format("integer `{}`", value.dump());
    case Value::value_t::number_float:
        return fmt::format("floating point `{}`", value.dump());
    case Value::value_t::string:
        return "string " + quote(value.get_ref<const std::string&>());
    case Value::value_t::array:
        return "sequence";
    default:
        return "map";
    }
}

// For a value of the right kind whose content doesn't fit, such as a number out of range;
// `mismatch` is for the wrong kind.
std::unexpected<Fault> bad_value(const Value& value, std::string_view expected)
{
    return refuse(fmt::format("invalid value: {}, expected {}", description(value), expected));
}

// "`a` or `b`", or "one of `a`, `b`, `c`".
std::string choice(auto&& names)
{
    // A single name gives `a` and leaves the separator unused. No names at all would give an empty
    // pair of backticks, which is why `unknown_field` handles that case itself.
    const auto* const separator = names.size() == 2 ? "` or `" : "`, `";
    return fmt::format("{}`{}`", names.size() > 2 ? "one of " : "", fmt::join(names, separator));
}

// A field and the record that holds it: the record that is read, or one that is flattened into it.
struct Slot {
    const Field* field;
    void* record;
    // Set when a member with the field's key turns up; `read_members` uses it to find required
    // fields that are missing.
    bool met = false;
};

// Appends the slots depth first, so a flattened record's fields take the place of its own entry in
// the table. That order decides which array item belongs to which field in `read_items`. Slots
// point into the tables and records, which must outlive them.
void collect(std::vector<Slot>& slots, void* record, const Record& table)
{
    for (const auto& field : table.fields) {
        if (field.flattened != nullptr)
            collect(slots, field.within(record), *field.flattened);
        else
            slots.push_back({&field, record});
    }
}

std::string unknown_field(std::string_view key, std::span<const Slot> slots)
{
    std::vector<std::string_view> keys;
    for (const auto& slot : slots)
        keys.push_back(slot.field->key);
    return fmt::format("unknown field `{}`, {}", neutralize(key),
                       keys.empty() ? "there are no fields" : "expected " + choice(keys));
}

// `passed_over` is a key that is accepted without a field, such as the member that names a
// variant's kind; empty means there is none. A field with that same key is still read, because the
// slots are searched first.
Result<void> read_members(std::span<Slot> slots, const Record& table, Value::object_t& members,
                          std::string_view passed_over)
{
    for (std::size_t i = 0; i < members.size(); ++i) {
        // Indexing the object itself would look up a key, so `data()` is used to reach the member
        // by its position, which the fault's path needs.
        auto& [key, value] = members.data()[i];
        const auto slot =
            std::ranges::find_if(slots, [&](const Slot& candidate) { return candidate.field->key == key; });
        if (slot != slots.end()) {
            slot->met = true;
            TRY(within(i, slot->field->read(slot->record, std::move(value))));
        } else if (!table.skips_unknown && (passed_over.empty() || key != passed_over)) {
            return within<void>(i, refuse(unknown_field(key, slots)));
        }
    }
    // Only after all members are seen can a field count as missing. This refusal adds no position,
    // so the path ends at the record itself.
    for (const auto& slot : slots)
        if (!slot.met && slot.field->required)
            return refuse(fmt::format("missing field `{}`", slot.field->key));
    return {};
}

// Reads a record that is written as an array: its fields' values without their keys, in the order of the table.
Result<void> read_items(std::span<const Slot> slots, const Record& table, Value::array_t& items)
{
    // With three slots and two items, the third field must have `may_end`, or the refusal reads
    // "invalid length 2". Surplus items are noticed after the loop, so a bad item is reported
    // before a surplus one.
    for (std::size_t i = 0; i < slots.size(); ++i) {
        if (i < items.size())
            TRY(within(i, slots[i].field->read(slots[i].record, std::move(items[i]))));
        else if (!slots[i].field->may_end)
            return refuse(fmt::format("invalid length {}, expected struct {} with {} element{}", items.size(),
                                      table.name, slots.size(), slots.size() == 1 ? "" : "s"));
    }
    if (items.size() > slots.size())
        return refuse(fmt::format("invalid length {}, expected fewer elements in array", items.size()));
    return {};
}

} // namespace

std::unexpected<Fault> mismatch(const Value& value, std::string_view expected)
{
    return refuse(fmt::format("invalid type: {}, expected {}", description(value), expected));
}

// Fields are written straight into `record`, so after a failure it may be partly filled and
// shouldn't be used. An array is accepted only without `passed_over`, since an array has no keys
// among which that member could stand.
Result<void> read_record(void* record, const Record& table, Value&& value, std::string_view passed_over)
{
    std::vector<Slot> slots;
    slots.reserve(table.fields.size());
    collect(slots, record, table);
    if (value.is_object())
        return read_members(slots, table, value.get_ref<Value::object_t&>(), passed_over);
    if (value.is_array() && passed_over.empty())
        return read_items(slots, table, value.get_ref<Value::array_t&>());
    return mismatch(value, fmt::format("struct {}", table.name));
}

Value write_record(const void* record, const Record& table)
{
    Value::object_t members;
    members.reserve(table.fields.size());
    for (const auto& field : table.fields) {
        if (field.flattened != nullptr) {
            // `Field::within` also serves reading and therefore takes a mutable pointer; here the
            // record is only read through it.
            auto within = write_record(field.within(const_cast<void*>(record)), *field.flattened);
            // Appending doesn't look for an equal key, so the keys of a record and of those
            // flattened into it must differ.
            std::ranges::move(within.get_ref<Value::object_t&>(), std::back_inserter(members));
            continue;
        }
        // Fields made with `readable` have no writer and are left out.
        if (field.write == nullptr)
            continue;
        auto value = field.write(record);
        if (!field.omits_null || !value.is_null())
            members.emplace_back(field.key, std::move(value));
    }
    return members;
}

Result<std::string> read_text(Value&& value)
{
    if (!value.is_string())
        return mismatch(value, "a string");
    // The text is moved out rather than copied, so the caller can't rely on what the value holds
    // afterwards.
    return std::move(value.get_ref<std::string&>());
}

Result<Value::array_t> read_list(Value&& value)
{
    if (!value.is_array())
        return mismatch(value, "a sequence");
    return std::move(value.get_ref<Value::array_t&>());
}

Result<Value::object_t> read_map(Value&& value)
{
    if (!value.is_object())
        return mismatch(value, "a map");
    return std::move(value.get_ref<Value::object_t&>());
}

// Returns the index of the kind and leaves the value intact, because `read_variant` still has to
// move the content out of it. With names `a` and `b` and the member `kind`, {"kind": "b"} gives 1;
// with an empty member, {"b": {}} does.
Result<std::size_t> read_choice(const Value& value, const Choice& choice)
{
    if (!value.is_object())
        return mismatch(value, choice.member.empty() ? "map with a single key" : "a map");
    if (choice.member.empty()) {
        if (value.size() != 1)
            return refuse("invalid value: map, expected map with a single key");
        return read_name(Value(value.begin().key()), choice.names);
    }
    const auto name = value.find(choice.member);
    if (name == value.end())
        return refuse(fmt::format("missing field `{}`", choice.member));
    // The name is copied because `read_name` takes an rvalue. Its position goes into the path, so
    // the refusal points at the name and not at the whole object.
    return within(static_cast<std::size_t>(std::distance(value.begin(), name)), read_name(Value(*name), choice.names));
}

// `kind` must be a valid index into the names. If `member` is set, `content` must be an object,
// because its members are moved in behind the name; `get_ref` throws for another kind.
Value write_choice(const Choice& choice, std::size_t kind, Value&& content)
{
    Value::object_t members;
    if (choice.member.empty()) {
        members.emplace_back(choice.names[kind], std::move(content));
        return members;
    }
    members.emplace_back(choice.member, choice.names[kind]);
    std::ranges::move(content.get_ref<Value::object_t&>(), std::back_inserter(members));
    return members;
}

Result<bool> read_boolean(const Value& value)
{
    if (!value.is_boolean())
        return mismatch(value, "a boolean");
    return value.get<bool>();
}

// `bits` must lie between 1 and 64, since the limit comes from a shift by 64 - bits: for 8 bits
// the shift is 56 and the limit 255, so 256 is refused.
Result<std::uint64_t> read_unsigned(const Value& value, int bits)
{
    const auto expected = fmt::format("u{}", bits);
    if (!value.is_number_integer())
        return mismatch(value, expected);
    const auto number = value.get<std::uint64_t>();
    // -1 passes the check for whole numbers and wraps to a huge value in `get`, but it is stored
    // as signed, so it is refused here as a bad value.
    if (!value.is_number_unsigned() || number > std::numeric_limits<std::uint64_t>::max() >> (64 - bits))
        return bad_value(value, expected);
    return number;
}

Result<std::size_t> read_name(Value&& value, std::span<const std::string_view> names)
{
    // {"name": null} means the same as "name".
    if (value.is_object()) {
        if (value.size() != 1)
            return refuse("invalid value: map, expected map with a single key");
        // The key is wrapped as a string, so the recursion ends after one step. With names `a` and
        // `b`, {"b": null} gives 1, while {"b": 1} is refused because the content must be null.
        const auto name = TRY(read_name(Value(value.begin().key()), names));
        if (!value.begin()->is_null())
            return mismatch(*value.begin(), "unit");
        return name;
    }
    if (!value.is_string())
        return mismatch(value, "string or map");
    const auto& text = value.get_ref<const std::string&>();
    const auto found = std::ranges::find(names, text);
    if (found == names.end())
        return refuse(fmt::format("unknown variant `{}`, expected {}", neutralize(text), choice(names)));
    return found - names.begin();
}

} // namespace base::json
