/*
 * Names the instruction by its first byte and labels its accounts from a table of roles. Unknown
 * tags are refused, which `show` turns into an undecoded instruction.
 */
#include "quorvant/field_builders.h"
#include "quorvant_solana/presets.h"
#include "quorvant_solana/presets/rows.h"

#include <algorithm>

namespace quorvant_solana::presets
{
namespace
{

using namespace quorvant::field_builders;

// The array has seven places because recovery names seven accounts; creation fills six and leaves
// the last empty.
constexpr std::array<trenvik::layout::Role, 7> creation = {{{"Payer", 0},
                                                            {"Token Account", 1},
                                                            {"Wallet", 2},
                                                            {"Token Mint", 3},
                                                            {"System Program", 4},
                                                            {"Token Program", 5}}};

constexpr trenvik::layout::Instruction instructions[] = {
    {0, "Create Associated Token Account", {}, {}, creation},
    {1, "Create Associated Token Account (Idempotent)", {}, {}, creation},
    {2,
     "Recover Nested Associated Token Account",
     {},
     {},
     {{{"Nested Token Account", 0},
       {"Nested Token Mint", 1},
       {"Destination", 2},
       {"Owner Token Account", 3},
       {"Owner Token Mint", 4},
       {"Wallet", 5},
       {"Token Program", 6}}}},
};

} // namespace

quorvant::Result<Shown> associated_token_account(const Instruction& instruction)
{
    const std::uint32_t tag = instruction.data.empty() ? 0 : instruction.data[0]; // the oldest form has no data
    // Searches by tag, so the order of the table's rows doesn't matter.
    const auto* row = std::ranges::find(instructions, tag, &trenvik::layout::Instruction::tag);
    if (row == std::end(instructions))
        return refuse("Unknown ATA instruction");
    const auto name = create_text_field("Instruction", row->name);
    Shown shown{std::string(row->name), {name}, {create_text_field("Program ID", instruction.program.text), name}};
    append_accounts(shown.expanded, instruction, *row);
    // Creating an account counts as mere preparation only when the sender both pays for it and
    // owns the wallet. An account made for somebody else, or paid for by somebody else, stays
    // visible in a summary, as does recovery with tag 2. The size is tested before positions 0 and
    // 2 are read.
    shown.is_infrastructure = tag < 2 && instruction.accounts.size() > 2 &&
                              instruction.accounts[0].text == instruction.sender &&
                              instruction.accounts[2].text == instruction.sender;
    return shown;
}

} // namespace quorvant_solana::presets
