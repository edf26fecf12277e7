/*
 * Shows a call as a preview field with one row for each argument. The selector finds the function
 * in the ABI, the function's types are all parsed, and only then are the arguments read in order.
 * If any step fails, the whole call is refused with a reason, so no partial list of rows comes
 * out.
 */
#include "quorvant_ethereum/abi_decoder.h"

#include "base/hex.h"
#include "base/result.h"
#include "quorvant/field_builders.h"
#include "quorvant_ethereum/abi/type.h"

#include <vector>

#include <fmt/format.h>

namespace quorvant_ethereum::abi_decoder
{
namespace
{

using quorvant::AnnotatedPayloadField;
using Types = std::vector<abi::Type>;

std::expected<Types, std::string> parse_types(const abi::Function& function)
{
    Types types;
    for (const auto& input : function.inputs) {
        auto type = abi::parse_type(input.type);
        if (!type)
            return std::unexpected(fmt::format("Failed to parse type '{}': {}", input.type, type.error()));
        // Keeps the order of the inputs, since decode matches types and names by their index.
        types.push_back(*std::move(type));
    }
    return types;
}

std::expected<std::vector<AnnotatedPayloadField>, std::string> decode(const abi::Function& function, const Types& types,
                                                                      base::ByteView arguments)
{
    // The reader, and the ones it opens, hold a pointer to this, so it must outlive them.
    std::size_t allowance = arguments.size();
    abi::Reader reader(arguments, allowance);
    std::vector<AnnotatedPayloadField> rows;
    for (std::size_t i = 0; i < types.size(); ++i) {
        const auto text = abi::format_dyn_sol_value(types[i], reader);
        if (!text)
            return std::unexpected(
                fmt::format("Failed to decode parameters: argument {} isn't there. Data length: {}, Data: {}", i,
                            arguments.size(), base::prefixed_hex(arguments)));
        const auto& name = function.inputs[i].name;
        // An argument without a name is called by its position, from "param0" on.
        rows.push_back(
            quorvant::field_builders::create_text_field(name.empty() ? fmt::format("param{}", i) : name, *text));
    }
    return rows;
}

// For display only. It has the types as the document writes them, so it can differ from the text
// behind the selector, where tuples are written out.
std::string signature(const abi::Function& function)
{
    std::string types;
    for (const auto& input : function.inputs)
        types.append(types.empty() ? "" : ",").append(input.type);
    return fmt::format("{}({})", function.name, types);
}

} // namespace

std::expected<quorvant::SignablePayloadField, std::string> visualize(const abi::JsonAbi& contract,
                                                                     base::ByteView calldata)
{
    const auto selector = abi::selector(calldata);
    if (!selector)
        return std::unexpected("Calldata too short");
    const auto* function = contract.find_function_by_selector(*selector);
    if (function == nullptr)
        return std::unexpected("Function not found");
    const auto types = TRY(parse_types(*function));
    // The selector was read, so there are at least four bytes. They are cut off because offsets
    // count from the first argument.
    auto rows = TRY(decode(*function, types, calldata.subspan(4)));
    return quorvant::field_builders::create_preview_field(function->name, signature(*function), std::move(rows));
}

} // namespace quorvant_ethereum::abi_decoder
