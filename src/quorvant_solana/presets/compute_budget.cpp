/*
 * Decodes the instruction with the shared layout and shows the one number that it sets, with its
 * unit and the raw data. The unit limit and price are also kept as numbers, for use beyond this
 * instruction.
 */
#include "quorvant/field_builders.h"
#include "quorvant_solana/presets.h"
#include "quorvant_solana/presets/rows.h"
#include "trenvik/compute_budget_program.h"

namespace quorvant_solana::presets
{
namespace
{

using namespace quorvant::field_builders;
namespace program = trenvik::compute_budget_program;

// The number that each instruction sets, by its tag.
constexpr struct {
    std::string_view label, unit;
} numbers[] = {{},
               {"Heap Frame Size", "bytes"},
               {"Compute Unit Limit", "units"},
               {"Price per Compute Unit", "micro-lamports"},
               {"Data Size Limit", "bytes"}};

} // namespace

quorvant::Result<Shown> compute_budget(const Instruction& instruction)
{
    const auto decoded = trenvik::layout::decode(program::program, instruction.data);
    if (!decoded)
        return refuse("Failed to parse compute budget instruction: " +
                      program::describe(decoded.error(), instruction.data));
    const auto& row = *decoded->instruction;
    const auto title = title_of(row, texts_of(*decoded));
    Shown shown{
        title, {create_text_field("Instruction", title)}, {create_text_field("Program ID", instruction.program.text)}};
    shown.is_infrastructure = true;
    if (row.tag != program::Unused) {
        const auto& [label, unit] = numbers[row.tag];
        // The result can be dereferenced because std::to_string of an integer yields a plain
        // decimal number.
        shown.expanded.push_back(*create_number_field(label, std::to_string(decoded->number(0)), unit));
    }
    shown.expanded.push_back(create_raw_data_field(instruction.data));
    // One instruction sets at most one of the two, so the other stays empty rather than 0.
    if (row.tag == program::SetComputeUnitLimit)
        shown.compute_budget.unit_limit = decoded->number(0);
    if (row.tag == program::SetComputeUnitPrice)
        shown.compute_budget.unit_price = decoded->number(0);
    return shown;
}

} // namespace quorvant_solana::presets
