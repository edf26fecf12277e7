#pragma once

#include "keldo_hypercore/encoding.h"
#include "keldo_hypercore/error.h"
#include "keldo_hypercore/request.h"

#include <cstdint>
#include <limits>
#include <span>
#include <string_view>

// The types in which actions are declared, and the one reader that walks the declarations.
namespace keldo_hypercore::action
{

using encoding::Node;

struct Shape;
struct Form;

// A field that is being read. `value` is null when the request left out a field that its form fills in.
struct Found {
    const Request& request;
    std::string_view key;
    const Node* value;
    const Form& form;
};

// What a field may hold. `read` checks the field and returns its value for the canonical tree; the other members are
// settings for `read`.
struct Form {
    Result<Node> (*read)(const Found& found);
    std::string_view refusal = {};
    Result<void> (*check)(std::string_view text) = nullptr;
    std::string_view words = {};
    std::uint64_t min = 0;
    std::uint64_t max = std::numeric_limits<std::uint64_t>::max();
    const Shape* shape = nullptr;
};

enum class Presence : std::uint8_t { Required, Optional, Filled };

struct Field {
    std::string_view key;
    Form form;
    Presence presence = Presence::Required;
};

// An object's fields in the order in which they are checked, and its keys in the order of the canonical tree.
struct Shape {
    std::span<const Field> fields;
    std::string_view tree;
};

// Checks an object and returns it in the form of the canonical tree.
Result<Node> read(const Request& request, const Node& object, const Shape& shape);
Result<void> keys(const Node& object, std::span<const Field> fields);

// Readers of single values.
Result<Node> any(const Found& found);
Result<Node> text(const Found& found);
Result<Node> one_of(const Found& found);
Result<Node> boolean(const Found& found);
Result<Node> uint(const Found& found);
Result<Node> object(const Found& found);
Result<Node> list(const Found& found);

constexpr Form text_of(Result<void> (*check)(std::string_view), std::string_view refusal = {})
{
    return {.read = text, .refusal = refusal, .check = check};
}

constexpr Form words(std::string_view words, std::string_view refusal)
{
    return {.read = one_of, .refusal = refusal, .words = words};
}

constexpr Form between(std::uint64_t min, std::uint64_t max, std::string_view refusal)
{
    return {.read = uint, .refusal = refusal, .min = min, .max = max};
}

constexpr Form asset(std::string_view refusal)
{
    return between(0, 0xffffffff, refusal);
}

constexpr Form object_of(const Shape& shape)
{
    return {.read = object, .shape = &shape};
}

constexpr Form list_of(const Shape& shape)
{
    return {.read = list, .shape = &shape};
}

} // namespace keldo_hypercore::action
