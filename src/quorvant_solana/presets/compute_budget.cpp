#include "quorvant/field_builders.h"
#include "quorvant_solana/presets.h"
#include "quorvant_solana/presets/rows.h"

#include <utility>

#include <fmt/format.h>

namespace quorvant_solana::presets
{
namespace
{

using namespace quorvant::field_builders;
using enum trenvik::layout::Kind;

constexpr trenvik::layout::Instruction instructions[] = {
    {0, "Unused Compute Budget Instruction"},
    {1, "bytes", "Request Heap Frame: {0} bytes", {{{"Heap Frame Size", Word32}}}},
    {2, "units", "Set Compute Unit Limit: {0} units", {{{"Compute Unit Limit", Word32}}}},
    {3,
     "micro-lamports",
     "Set Compute Unit Price: {0} micro-lamports per compute unit",
     {{{"Price per Compute Unit", Word64}}}},
    {4, "bytes", "Set Loaded Accounts Data Size Limit: {0} bytes", {{{"Data Size Limit", Word32}}}},
};

std::string reason(trenvik::layout::Fault fault, base::ByteView data)
{
    return fault == trenvik::layout::Fault::UnknownTag ? fmt::format("Unexpected variant tag: {}", data[0])
                                                       : "Unexpected length of input";
}

} // namespace

quorvant::Result<Shown> compute_budget(const Instruction& instruction)
{
    const auto decoded = trenvik::layout::decode({instructions, 1}, instruction.data);
    if (!decoded)
        return refuse("Failed to parse compute budget instruction: " + reason(decoded.error(), instruction.data));
    const auto& row = *decoded->instruction;
    const auto title = title_of(row, texts_of(*decoded));
    Shown shown{
        title, {create_text_field("Instruction", title)}, {create_text_field("Program ID", instruction.program.text)}};
    shown.is_infrastructure = true;
    if (!decoded->arguments.empty())
        shown.expanded.push_back(
            *create_number_field(row.arguments[0].name, std::to_string(decoded->number(0)), row.name));
    shown.expanded.push_back(create_raw_data_field(instruction.data));
    if (row.tag == 2)
        shown.compute_budget.unit_limit = decoded->number(0);
    if (row.tag == 3)
        shown.compute_budget.unit_price = decoded->number(0);
    return shown;
}

} // namespace quorvant_solana::presets
