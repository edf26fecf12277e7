/*
 * Rebuilds a JSON value with sorted object keys, so that equal content gives equal text whatever
 * order its members came in. The functions recurse through objects and arrays:
 * {"b":1,"a":{"d":2,"c":3}} becomes {"a":{"c":3,"d":2},"b":1}. Array items keep their order.
 */
#include "quorvant/canonical_json.h"

#include <algorithm>
#include <string_view>
#include <vector>

#include <nlohmann/json.hpp>

namespace quorvant
{
namespace
{

using base::json::Value;

Value canonical_object(const Value& object)
{
    std::vector<Value::const_iterator> members;
    members.reserve(object.size());
    for (auto member = object.begin(); member != object.end(); ++member)
        members.push_back(member);
    // Sorts iterators, not members, so no value is copied until its place is known.
    std::ranges::sort(members, {}, [](const auto& member) -> std::string_view { return member.key(); });

    // Appending by hand: the object's own insertion looks for the key among all the members there are.
    Value sorted = Value::object();
    auto& content = sorted.get_ref<Value::object_t&>();
    content.reserve(members.size());
    // Skipping the duplicate check is sound because the keys come from an object that already
    // holds each once.
    for (const auto& member : members)
        content.Container::emplace_back(member.key(), canonicalize(member.value()));
    return sorted;
}

Value canonical_array(const Value& array)
{
    Value items = Value::array();
    for (const auto& item : array)
        items.push_back(canonicalize(item));
    return items;
}

} // namespace

Value canonicalize(const Value& value)
{
    if (value.is_object())
        return canonical_object(value);
    if (value.is_array())
        return canonical_array(value);
    return value;
}

std::string to_canonical_string(const Value& value)
{
    // With replace, invalid UTF-8 becomes U+FFFD instead of making dump throw.
    return canonicalize(value).dump(-1, ' ', false, Value::error_handler_t::replace);
}

} // namespace quorvant
