/*
 * Converts derivation paths between CBOR and the structs, and prints them as text. In CBOR a path
 * is a tag around a map whose first field is one flat array: index and hardened flag take turns,
 * so 44'/0 is 44, true, 0, false. Reading goes from the tag to the map to the components, and the
 * first refusal ends it. Lists of paths reuse the same steps for each item.
 */
#include "keldo_wire/urtypes/key_path.h"

#include "keldo_wire/urtypes/fields.h"

#include <limits>

#include <fmt/format.h>

namespace keldo_wire::urtypes
{
namespace
{

constexpr std::uint64_t keypath_tag = 304;
constexpr std::uint64_t hardened_bit = std::uint64_t{1} << 31;

Result<std::vector<PathComponent>> components(cbor::Value&& value)
{
    const auto* const items = value.as<cbor::Array>();
    // An odd count would leave the last index without its flag and the loop reading past the end.
    // An empty array passes and gives the path m.
    if (items == nullptr || items->size() % 2 != 0)
        return refuse(Kind::Cbor, "keypath components");
    std::vector<PathComponent> path;
    for (std::size_t i = 0; i < items->size(); i += 2) {
        const auto* const index = (*items)[i].as<cbor::Unsigned>();
        const auto* const hardened = (*items)[i + 1].as<bool>();
        // An index of 2147483648 or more is refused, so the cast below loses nothing and hardening
        // is told by the flag alone.
        if (index == nullptr || index->value >= hardened_bit || hardened == nullptr)
            return refuse(Kind::Cbor, "keypath component");
        path.push_back({static_cast<std::uint32_t>(index->value), *hardened});
    }
    return path;
}

Result<std::uint32_t> source_fingerprint(cbor::Value&& value)
{
    const auto number = TRY(at_most(std::numeric_limits<std::uint32_t>::max(), "fingerprint")(std::move(value)));
    if (number == 0)
        return refuse(Kind::Cbor, "fingerprint must be nonzero");
    return number;
}

Result<KeyPath> untagged_path(cbor::Value&& value)
{
    auto fields = TRY(Fields::of(std::move(value), keys(1, 3)));
    KeyPath path;
    path.components = TRY(fields.required(1, urtypes::components));
    path.source_fingerprint = TRY(fields.optional(2, urtypes::source_fingerprint));
    path.depth = TRY(fields.optional(3, at_most(std::numeric_limits<std::uint8_t>::max(), "depth")));
    return path;
}

} // namespace

Result<KeyPath> KeyPath::from_value(cbor::Value&& value)
{
    return tagged(keypath_tag, "expected tag 304 keypath", untagged_path)(std::move(value));
}

cbor::Value KeyPath::to_value() const
{
    cbor::Array items;
    for (const auto& [index, hardened] : components) {
        items.emplace_back(cbor::Unsigned{index});
        items.emplace_back(hardened);
    }
    return cbor::Tag(keypath_tag, Writer().put(1, std::move(items)).put(2, source_fingerprint).put(3, depth).value());
}

std::string KeyPath::to_string() const
{
    std::string out = "m";
    for (const auto& [index, hardened] : components)
        out += fmt::format("/{}{}", index, hardened ? "'" : "");
    return out;
}

Result<std::vector<KeyPath>> as_paths(cbor::Value&& value)
{
    const auto* const items = value.as<cbor::Array>();
    if (items == nullptr)
        return refuse(Kind::Cbor, "expected keypath array");
    // Checked here because list_of accepts an empty array. Looking at the items through a pointer
    // leaves the value whole for the move below.
    if (items->empty())
        return refuse(Kind::Cbor, "no derivation path");
    return list_of(KeyPath::from_value)(std::move(value));
}

cbor::Value paths_value(const std::vector<KeyPath>& paths)
{
    cbor::Array items;
    for (const auto& path : paths)
        items.push_back(path.to_value());
    return items;
}

} // namespace keldo_wire::urtypes
