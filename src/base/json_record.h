#pragma once

#include "base/json.h"
#include "base/result.h"

#include <concepts>
#include <cstdint>
#include <limits>
#include <map>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>
#include <variant>
#include <vector>

#include <nlohmann/json.hpp>

// Strict records in JSON. A record is declared as the table of its fields, which one reader and one writer walk:
//
//     constexpr json::Field signature_fields[] = {
//         json::field<&Signature::r>("r"),
//         json::field<&Signature::s>("s"),
//         json::field<&Signature::v>("v"),
//     };
//     constinit const json::Record Signature::record{"Signature", signature_fields};
//
// Fields are texts, booleans, unsigned integers, records, boxed values of any kind, and optionals and lists of these;
// also maps by text, enumerations with a function `json_names` beside them that gives their values' names in order, and
// variants of records with a function `json_choice` that says how they are told apart, and types with a function
// `Result<void> read_json(Value&&, T& out)`. This header brings the whole JSON library with it, so include it in source
// files where that is possible.
namespace base::json
{

// Why a value is no record, and the positions of the members and elements that lead to the fault, the innermost first.
struct Fault {
    std::string reason;
    std::vector<std::size_t> path = {};
};

template<class T>
using Result = std::expected<T, Fault>;

inline std::unexpected<Fault> refuse(std::string reason)
{
    return std::unexpected(Fault{std::move(reason)});
}

// Refuses a value of another kind than the expected one.
std::unexpected<Fault> mismatch(const Value& value, std::string_view expected);

template<class T>
Result<T> within(std::size_t position, Result<T>&& result)
{
    if (!result)
        result.error().path.push_back(position);
    return std::move(result);
}

struct Record;

struct Field {
    std::string_view key;
    bool required;           // if false, an absent field keeps the record's default
    bool may_end = false;    // if the record is written as an array, the array may end before this field
    bool omits_null = false; // an empty optional is left out instead of written as null
    Result<void> (*read)(void* record, Value&& value);
    Value (*write)(const void* record);

    // A record whose fields stand among those of the record that holds it; it has no key.
    const Record* flattened = nullptr;
    void* (*within)(void* record) = nullptr;
};

struct Record {
    std::string_view name;
    std::span<const Field> fields;
    bool skips_unknown = false; // keys without a field are passed over, not refused
};

// How the kinds of a variant are told apart in JSON: by the text under `member`, as in {"kind": "b", …}, or, if
// `member` is empty, by the object's only key, as in {"b": {…}}. The names stand in the order of the variant's kinds.
struct Choice {
    std::string_view member;
    std::span<const std::string_view> names;
};

// The parts of reading and writing that need no template; `read` and `write` below choose among them.
Result<void> read_record(void* record, const Record& table, Value&& value, std::string_view passed_over = {});
Value write_record(const void* record, const Record& table);
Result<std::string> read_text(Value&& value);
Result<bool> read_boolean(const Value& value);
Result<std::uint64_t> read_unsigned(const Value& value, int bits);
Result<std::size_t> read_name(Value&& value, std::span<const std::string_view> names);
Result<Value::array_t> read_list(Value&& value);
Result<Value::object_t> read_map(Value&& value);
Result<std::size_t> read_choice(const Value& value, const Choice& choice);
Value write_choice(const Choice& choice, std::size_t kind, Value&& content);

template<class T>
inline constexpr bool is_optional = false;
template<class T>
inline constexpr bool is_optional<std::optional<T>> = true;
template<class T>
inline constexpr bool is_list = false;
template<class T>
inline constexpr bool is_list<std::vector<T>> = true;
template<class T>
inline constexpr bool is_map = false;
template<class T>
inline constexpr bool is_map<std::map<std::string, T>> = true;
template<class T>
inline constexpr bool is_variant = false;
template<class... Kinds>
inline constexpr bool is_variant<std::variant<Kinds...>> = true;

template<class T>
Result<T> read(Value&& value);

template<class T>
Result<T> read_variant(Value&& value)
{
    const Choice choice = json_choice(static_cast<const T*>(nullptr));
    const auto kind = TRY(read_choice(value, choice));
    T content;
    Result<void> done;
    const auto read_kind = [&]<std::size_t I>() {
        auto& record = content.template emplace<I>();
        auto& table = std::variant_alternative_t<I, T>::record;
        done = choice.member.empty() ? within(0, read_record(&record, table, std::move(*value.begin())))
                                     : read_record(&record, table, std::move(value), choice.member);
    };
    [&]<std::size_t... Is>(std::index_sequence<Is...>) {
        (void)((Is == kind && (read_kind.template operator()<Is>(), true)) || ...);
    }(std::make_index_sequence<std::variant_size_v<T>>());
    TRY(std::move(done));
    return content;
}

// Reads a value as a T: a record, or anything that a field of a record can hold.
template<class T>
Result<T> read(Value&& value)
{
    if constexpr (std::is_same_v<T, Value> || std::is_same_v<T, Boxed>) {
        return std::move(value);
    } else if constexpr (std::is_same_v<T, std::string>) {
        return read_text(std::move(value));
    } else if constexpr (std::is_same_v<T, bool>) {
        return read_boolean(value);
    } else if constexpr (std::unsigned_integral<T>) {
        return static_cast<T>(TRY(read_unsigned(value, std::numeric_limits<T>::digits)));
    } else if constexpr (std::is_enum_v<T>) {
        return static_cast<T>(TRY(read_name(std::move(value), json_names(T{}))));
    } else if constexpr (is_optional<T>) {
        if (value.is_null())
            return std::nullopt;
        return TRY(read<typename T::value_type>(std::move(value)));
    } else if constexpr (is_list<T>) {
        T items;
        for (auto& item : TRY(read_list(std::move(value))))
            items.push_back(TRY(within(items.size(), read<typename T::value_type>(std::move(item)))));
        return items;
    } else if constexpr (is_map<T>) {
        T members;
        std::size_t position = 0;
        for (auto& [key, item] : TRY(read_map(std::move(value))))
            members.insert_or_assign(key, TRY(within(position++, read<typename T::mapped_type>(std::move(item)))));
        return members;
    } else if constexpr (is_variant<T>) {
        return read_variant<T>(std::move(value));
    } else if constexpr (requires(T& out) { read_json(std::move(value), out); }) {
        T content;
        TRY(read_json(std::move(value), content));
        return content;
    } else {
        T record;
        TRY(read_record(&record, T::record, std::move(value)));
        return record;
    }
}

template<class T>
Value write(const T& content)
{
    if constexpr (std::is_same_v<T, Boxed>) {
        return *content;
    } else if constexpr (std::is_enum_v<T>) {
        return json_names(content)[static_cast<std::size_t>(content)];
    } else if constexpr (is_optional<T>) {
        return content ? write(*content) : Value();
    } else if constexpr (is_list<T>) {
        auto items = Value::array();
        for (const auto& item : content)
            items.push_back(write(item));
        return items;
    } else if constexpr (is_map<T>) {
        Value::object_t members; // filled with emplace_back, because emplace searches all members for the key
        members.reserve(content.size());
        for (const auto& [key, item] : content)
            members.emplace_back(key, write(item));
        return members;
    } else if constexpr (is_variant<T>) {
        return write_choice(json_choice(&content), content.index(),
                            std::visit([](const auto& record) { return write(record); }, content));
    } else if constexpr (requires { T::record; }) {
        return write_record(&content, T::record);
    } else {
        return content;
    }
}

// Reads a record from a value that has been parsed.
template<class T>
std::expected<T, std::string> from_value(Value&& value)
{
    auto record = read<T>(std::move(value));
    if (!record)
        return std::unexpected(std::move(record).error().reason);
    return *std::move(record);
}

// Reads a record from a whole document; every refusal names its place there.
template<class T>
std::expected<T, std::string> from_text(std::string_view text, Repeats repeats = Repeats::RefusedField)
{
    auto record = read<T>(TRY(parse(text, Numbers::Any, repeats)));
    if (!record)
        return std::unexpected(std::move(record).error().reason + place(text, record.error().path));
    return *std::move(record);
}

template<class Owner, class Content>
Content member_type(Content Owner::*);
template<class Owner, class Content>
Owner member_owner(Content Owner::*);

// The field for a member of a record that is read but never written.
template<auto Member>
constexpr Field readable(std::string_view key, bool required = !is_optional<decltype(member_type(Member))>)
{
    using Owner = decltype(member_owner(Member));
    using Content = decltype(member_type(Member));
    return {
        .key = key,
        .required = required,
        .may_end = !required && !is_optional<Content>,
        .read = [](void* record, Value&& value) -> Result<void> {
            static_cast<Owner*>(record)->*Member = TRY(read<Content>(std::move(value)));
            return {};
        },
        .write = nullptr,
    };
}

// The field for a member of a record.
template<auto Member>
constexpr Field field(std::string_view key, bool required = !is_optional<decltype(member_type(Member))>)
{
    using Owner = decltype(member_owner(Member));
    auto written = readable<Member>(key, required);
    written.write = [](const void* record) { return json::write(static_cast<const Owner*>(record)->*Member); };
    return written;
}

// The same for an optional that is left out when it is empty, where `field` writes null.
template<auto Member>
constexpr Field omittable(std::string_view key)
{
    auto omittable_field = field<Member>(key);
    omittable_field.omits_null = true;
    return omittable_field;
}

// A record whose fields stand among those of the record that holds it.
template<auto Member>
constexpr Field flattened()
{
    using Owner = decltype(member_owner(Member));
    return {
        .key = {},
        .required = false,
        .read = nullptr,
        .write = nullptr,
        .flattened = &decltype(member_type(Member))::record,
        .within = [](void* record) -> void* { return &(static_cast<Owner*>(record)->*Member); },
    };
}

} // namespace base::json
