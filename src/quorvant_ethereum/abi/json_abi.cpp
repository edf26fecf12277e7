/*
 * Turns a contract's JSON ABI into a sorted list of functions, each with the selector by which a
 * call names it. Each function entry is checked member by member, and the first refusal ends the
 * whole parse, so a caller gets all functions of a document or a reason. Selectors are computed
 * here from the name and the written-out types, not taken from the document.
 */
#include "quorvant_ethereum/abi/json_abi.h"

#include "base/hash.h"
#include "base/json.h"
#include "base/result.h"
#include "quorvant_ethereum/abi/type.h"

#include <algorithm>

#include <fmt/format.h>
#include <nlohmann/json.hpp>

namespace quorvant_ethereum::abi
{
namespace
{

using base::json::Value;
template<class T>
using Result = std::expected<T, std::string>;

Result<std::string> text(const Value& object, const char* key)
{
    const auto member = object.find(key);
    if (member == object.end() || !member->is_string())
        return std::unexpected(fmt::format("`{}` must be a string", key));
    return member->get<std::string>();
}

// The pointer leads into `object`, which must outlive it.
Result<const Value*> list(const Value& object, const char* key)
{
    const auto member = object.find(key);
    if (member == object.end() || !member->is_array())
        return std::unexpected(fmt::format("`{}` must be an array", key));
    return &*member;
}

// Names are shown beside the program's own words, so they must be identifiers: any other text could pass for a row of
// the program's own.
Result<std::string> name_of(const Value& object)
{
    auto name = TRY(text(object, "name"));
    if (!is_identifier(name))
        return std::unexpected("`name` must be an identifier");
    return name;
}

// Parameters may do without a name.
Result<std::string> name_of_parameter(const Value& parameter)
{
    // A missing name and an empty one count as the same, but a name that isn't a string is
    // refused.
    const bool has_name = parameter.contains("name") && !TRY(text(parameter, "name")).empty();
    return has_name ? name_of(parameter) : "";
}

// The types of a list of parameters as a signature has them: a tuple is written out.
Result<std::string> canonical_types(const Value& parameters)
{
    std::string types("(");
    for (const auto& parameter : parameters) {
        const auto type = TRY(text(parameter, "type"));
        const bool is_tuple = type.starts_with("tuple");
        // Only the opening bracket is there before the first type, so a size of 1 means that no
        // comma is due.
        types += types.size() == 1 ? "" : ",";
        if (is_tuple)
            types += TRY(canonical_types(*TRY(list(parameter, "components"))));
        // Cutting off the word "tuple" keeps the array suffix: a "tuple[]" of an address and a
        // uint256 becomes "(address,uint256)[]".
        types += is_tuple ? type.substr(5) : type;
    }
    return types + ")";
}

Result<Function> read_function(const Value& entry)
{
    const auto& inputs = *TRY(list(entry, "inputs"));
    Function function;
    function.name = TRY(name_of(entry));
    const auto signature = function.name + TRY(canonical_types(inputs));
    function.selector = base::to_array<4>(base::ByteView(base::keccak256(base::bytes_of(signature))).first(4));
    for (const auto& input : inputs) {
        auto name = TRY(name_of_parameter(input));
        // Keeps the type as the document has it. Only the signature above needs tuples written
        // out.
        auto type = TRY(text(input, "type"));
        function.inputs.push_back({std::move(name), std::move(type)});
    }
    return function;
}

} // namespace

const Function* JsonAbi::find_function_by_selector(const Selector& selector) const
{
    // If several functions share a selector, the first in the sorted order is found.
    const auto function = std::ranges::find(functions, selector, &Function::selector);
    return function == functions.end() ? nullptr : &*function;
}

Result<JsonAbi> parse_json_abi(std::string_view document)
{
    const auto entries = TRY(base::json::parse(document));
    if (!entries.is_array())
        return std::unexpected("expected an array");
    JsonAbi abi;
    for (const auto& entry : entries) {
        if (!entry.is_object())
            return std::unexpected("expected an object");
        // An entry without a type counts as a function. Entries of other types, such as events,
        // are passed over before their names are checked.
        if (!entry.contains("type") || TRY(text(entry, "type")) == "function")
            abi.functions.push_back(TRY(read_function(entry)));
    }
    std::ranges::stable_sort(abi.functions, {}, &Function::name);
    return abi;
}

} // namespace quorvant_ethereum::abi
