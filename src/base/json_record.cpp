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

std::unexpected<Fault> mismatch(const Value& value, std::string_view expected)
{
    return refuse(fmt::format("invalid type: {}, expected {}", description(value), expected));
}

std::unexpected<Fault> bad_value(const Value& value, std::string_view expected)
{
    return refuse(fmt::format("invalid value: {}, expected {}", description(value), expected));
}

// "`a` or `b`", or "one of `a`, `b`, `c`".
std::string choice(auto&& names)
{
    const auto* const separator = names.size() == 2 ? "` or `" : "`, `";
    return fmt::format("{}`{}`", names.size() > 2 ? "one of " : "", fmt::join(names, separator));
}

std::string unknown_field(std::string_view key, const Record& table)
{
    std::vector<std::string_view> keys;
    for (const auto& field : table.fields)
        keys.push_back(field.key);
    return fmt::format("unknown field `{}`, {}", neutralize(key),
                       keys.empty() ? "there are no fields" : "expected " + choice(keys));
}

Result<void> read_members(void* record, const Record& table, Value::object_t& members)
{
    std::vector<bool> met(table.fields.size());
    for (std::size_t i = 0; i < members.size(); ++i) {
        auto& [key, value] = members.data()[i];
        const auto field = std::ranges::find(table.fields, key, &Field::key);
        if (field != table.fields.end()) {
            met[field - table.fields.begin()] = true;
            TRY(within(i, field->read(record, std::move(value))));
        } else if (!table.skips_unknown) {
            return within<void>(i, refuse(unknown_field(key, table)));
        }
    }
    for (std::size_t i = 0; i < met.size(); ++i)
        if (!met[i] && table.fields[i].required)
            return refuse(fmt::format("missing field `{}`", table.fields[i].key));
    return {};
}

// The fields' values alone, in the order of the table.
Result<void> read_items(void* record, const Record& table, Value::array_t& items)
{
    for (std::size_t i = 0; i < table.fields.size(); ++i) {
        if (i < items.size())
            TRY(within(i, table.fields[i].read(record, std::move(items[i]))));
        else if (!table.fields[i].may_end)
            return refuse(fmt::format("invalid length {}, expected struct {} with {} elements", items.size(),
                                      table.name, table.fields.size()));
    }
    if (items.size() > table.fields.size())
        return refuse(fmt::format("invalid length {}, expected fewer elements in array", items.size()));
    return {};
}

} // namespace

Result<void> read_record(void* record, const Record& table, Value&& value)
{
    if (value.is_object())
        return read_members(record, table, value.get_ref<Value::object_t&>());
    if (value.is_array())
        return read_items(record, table, value.get_ref<Value::array_t&>());
    return mismatch(value, fmt::format("struct {}", table.name));
}

Value write_record(const void* record, const Record& table)
{
    Value::object_t members;
    members.reserve(table.fields.size());
    for (const auto& field : table.fields)
        members.emplace_back(field.key, field.write(record));
    return members;
}

Result<std::string> read_text(Value&& value)
{
    if (!value.is_string())
        return mismatch(value, "a string");
    return std::move(value.get_ref<std::string&>());
}

Result<Value::array_t> read_list(Value&& value)
{
    if (!value.is_array())
        return mismatch(value, "a sequence");
    return std::move(value.get_ref<Value::array_t&>());
}

Result<bool> read_boolean(const Value& value)
{
    if (!value.is_boolean())
        return mismatch(value, "a boolean");
    return value.get<bool>();
}

Result<std::uint64_t> read_unsigned(const Value& value, int bits)
{
    const auto expected = fmt::format("u{}", bits);
    if (!value.is_number_integer())
        return mismatch(value, expected);
    const auto number = value.get<std::uint64_t>();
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
