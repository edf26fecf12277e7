/*
 * Checks the top-level keys of a JSON text, either against a declared list or for signs that it
 * was meant as intents. Both questions go through the same lenient `parse`, and nested objects are
 * not looked into.
 */
#include "quorvant_intents/strict.h"

#include "base/json.h"
#include "base/result.h"

#include <algorithm>
#include <vector>

#include <fmt/format.h>
#include <fmt/ranges.h>
#include <nlohmann/json.hpp>

namespace quorvant_intents::strict
{
namespace
{

// As tolerant as the verifier's reader, so that no text that the verifier would run passes for an ordinary one.
std::expected<base::json::Value, std::string> parse(std::string_view json)
{
    return base::json::parse(json, base::json::Numbers::Any, base::json::Repeats::Replace);
}

std::expected<std::vector<std::string>, std::string> undeclared_keys(std::string_view json, Keys declared)
{
    const auto value = TRY(parse(json));
    if (!value.is_object())
        return std::unexpected("not a JSON object");
    std::vector<std::string> keys;
    for (const auto& [key, content] : value.items())
        if (std::ranges::find(declared, key) == declared.end())
            keys.push_back(key);
    return keys;
}

} // namespace

std::expected<void, std::string> require_declared_keys(std::string_view json, Keys declared)
{
    // With `intents` declared, `{"intents":[],"memo":1}` is refused and `memo` is named. A
    // declared key that is missing is no error here.
    const auto keys = TRY(undeclared_keys(json, declared));
    if (!keys.empty())
        return std::unexpected(fmt::format("fields this payload does not declare: {}", fmt::join(keys, ", ")));
    return {};
}

bool looks_like_intents(std::string_view json)
{
    // One of the three keys is enough. Text that doesn't parse, or an array, gives false.
    const auto value = parse(json);
    return value && value->is_object() &&
           (value->contains("intents") || value->contains("signer_id") || value->contains("verifying_contract"));
}

} // namespace quorvant_intents::strict
