/*
 * Checks JSON against declared shapes and builds the canonical tree from what passes. read does
 * the walking: keys settles which members may be there, the form of each field checks its value,
 * and ordered arranges the results. object and list call read again for nested shapes, so the same
 * code handles every level. The first error ends the walk.
 */
#include "keldo_hypercore/action/fields.h"

#include "base/text.h"

#include <algorithm>
#include <string>

#include <fmt/format.h>

namespace keldo_hypercore::action
{
namespace
{

std::unexpected<Error> must_be(const Found& found, std::string_view kind)
{
    return bad(fmt::format("{} must be {}", found.key, kind));
}

// The members that an object has, in the order of the keys given.
Node ordered(Node&& object, std::string_view keys)
{
    // A member that keys doesn't name is dropped without an error, so the tree of a shape has to
    // name all of its fields.
    auto out = Node::object();
    for (const auto key : base::split_whitespace(keys))
        if (const auto found = object.find(key); found != object.end())
            out.emplace(key, std::move(*found));
    return out;
}

} // namespace

// Dereferences the value, so a field that may be filled in needs a reader that handles null before
// calling this one.
Result<Node> text(const Found& found)
{
    if (!found.value->is_string())
        return found.form.refusal.empty() ? must_be(found, "a string") : bad(found.form.refusal);
    if (found.form.check != nullptr)
        TRY(found.form.check(found.value->get_ref<const std::string&>()));
    return *found.value;
}

Result<Node> boolean(const Found& found)
{
    if (!found.value->is_boolean())
        return must_be(found, "boolean");
    return *found.value;
}

Result<Node> uint(const Found& found)
{
    // A negative number or one with a fraction, even 5.0, isn't stored as unsigned and fails here.
    if (!found.value->is_number_unsigned())
        return must_be(found, "an unsigned integer");
    const auto number = found.value->get<std::uint64_t>();
    // Both bounds are allowed. A form of uint alone has the full range and can't get here with its
    // empty refusal.
    if (number < found.form.min || number > found.form.max)
        return bad(found.form.refusal);
    return *found.value;
}

Result<Node> any(const Found& found)
{
    return *found.value;
}

Result<Node> one_of(const Found& found)
{
    if (!found.value->is_string())
        return must_be(found, "a string");
    const auto words = base::split_whitespace(found.form.words);
    if (std::ranges::find(words, found.value->get_ref<const std::string&>()) == words.end())
        return bad(found.form.refusal);
    return *found.value;
}

// Finds unknown members by counting: for the fields a and b, the object {a, b, x} has 2 known
// members but a size of 3 and is refused. This works as long as no key is declared twice.
Result<void> keys(const Node& object, std::span<const Field> fields)
{
    if (!object.is_object())
        return bad("action field must be object");
    std::size_t known = 0;
    for (const auto& field : fields) {
        const bool there = object.contains(field.key);
        known += there ? 1 : 0;
        if (!there && field.presence == Presence::Required)
            return bad("missing or unknown action fields");
    }
    if (known != object.size())
        return bad("missing or unknown action fields");
    return {};
}

Result<Node> read(const Request& request, const Node& object, const Shape& shape)
{
    TRY(keys(object, shape.fields));
    auto checked = Node::object();
    for (const auto& [key, form, presence] : shape.fields) {
        const auto found = object.find(key);
        // A null pointer means that the member is missing, while a JSON null is a value like
        // others. Missing members reach a reader only if they are Filled; missing optional ones
        // are skipped and stay out of the tree.
        const Node* const value = found == object.end() ? nullptr : &*found;
        if (value != nullptr || presence == Presence::Filled)
            checked.emplace(key, TRY(form.read({request, key, value, form})));
    }
    return ordered(std::move(checked), shape.tree);
}

Result<Node> object(const Found& found)
{
    return read(found.request, *found.value, *found.form.shape);
}

Result<Node> list(const Found& found)
{
    if (!found.value->is_array())
        return bad("expected list");
    // An empty list is refused as well, and 100 entries still pass.
    if (found.value->empty() || found.value->size() > 100)
        return bad("action list must contain 1..100 entries");
    auto items = Node::array();
    for (const auto& item : *found.value)
        items.push_back(TRY(read(found.request, item, *found.form.shape)));
    return items;
}

} // namespace keldo_hypercore::action
