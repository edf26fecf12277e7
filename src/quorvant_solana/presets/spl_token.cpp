/*
 * Decodes an SPL Token instruction by a table and shows its title, arguments and accounts. The
 * table's row gives the names, the types of the arguments and the roles of the accounts. The texts
 * of the arguments are made first, then an amount or an authority type is replaced by a more
 * readable text, and the title is filled in last so that it has the same wording. Data that
 * doesn't fit the table, or has an authority type without a known name, is shown as undecoded.
 */
#include "quorvant/field_builders.h"
#include "quorvant_solana/presets.h"
#include "quorvant_solana/presets/rows.h"
#include "quorvant_solana/tokens.h"

#include <algorithm>
#include <string_view>

namespace quorvant_solana::presets
{
namespace
{

using namespace quorvant::field_builders;
namespace layout = trenvik::layout;
using enum layout::Kind;

// `spl_token` recognises this argument by its name when it comes first, and then shows it with the
// token's unit. An amount under another name, like "UI Amount", is left as it was decoded.
constexpr layout::Argument amount{"Amount", Word64};
constexpr layout::Argument decimals{"Decimals", Byte};
constexpr layout::Argument owner{"Owner", Key};
constexpr layout::Argument signers_needed{"Required Signers", Byte};
// Also recognised by its name: as first argument, it is shown as a word from `authority_types`.
constexpr layout::Argument authority_type{"Authority Type", Byte};
// Shared by both forms of "Initialize Mint", which differ in their accounts but not in their
// arguments.
constexpr std::array<layout::Argument, 5> new_mint = {
    {decimals, {"Mint Authority", Key}, {"Freeze Authority", OptionalKey}}};

// A row holds the instruction's number, its name, a pattern for the title, the arguments, the
// roles by account position, a label for further accounts, and the position that is paid out to.
// An empty pattern means that the name is the title. "Close Account" ends in 1, the position of
// its "Destination", which makes `append_accounts` add a "Pays Out" row.
constexpr layout::Instruction instructions[] = {
    {0, "Initialize Mint", {}, new_mint, {{{"Token Mint", 0}, {"Rent Sysvar", 1}}}},
    {1, "Initialize Token Account", {}, {}, {{{"Account", 0}, {"Token Mint", 1}, {"Owner", 2}, {"Rent Sysvar", 3}}}},
    {2, "Initialize Multisig", {}, {signers_needed}, {{{"Multisig", 0}, {"Rent Sysvar", 1}}}, "Multisig Signer"},
    {3, "Transfer", {}, {amount}, {{{"Source", 0}, {"Destination", 1}, {"Owner", 2}}}},
    {4, "Approve", {}, {amount}, {{{"Source", 0}, {"Delegate", 1}, {"Owner", 2}}}},
    {5, "Revoke", {}, {}, {{{"Source", 0}, {"Owner", 1}}}},
    {6,
     "Set Authority",
     "Set Authority: {0}",
     {{authority_type, {"New Authority", OptionalKey}}},
     {{{"Account", 0}, {"Current Authority", 1}}}},
    {7, "Mint To", "Mint To: {0}", {amount}, {{{"mint", 0}, {"account", 1}, {"mintAuthority", 2}}}},
    {8, "Burn", {}, {amount}, {{{"Account", 0}, {"Token Mint", 1}, {"Owner", 2}}}},
    {9, "Close Account", {}, {}, {{{"Account", 0}, {"Destination", 1}, {"Owner", 2}}}, {}, 1},
    {10, "Freeze Account", {}, {}, {{{"Account", 0}, {"Token Mint", 1}, {"Freeze Authority", 2}}}},
    {11, "Thaw Account", {}, {}, {{{"Account", 0}, {"Token Mint", 1}, {"Freeze Authority", 2}}}},
    {12,
     "Transfer (Checked)",
     {},
     {{amount, decimals}},
     {{{"Source", 0}, {"Token Mint", 1}, {"Destination", 2}, {"Owner", 3}}}},
    {13,
     "Approve (Checked)",
     {},
     {{amount, decimals}},
     {{{"Source", 0}, {"Token Mint", 1}, {"Delegate", 2}, {"Owner", 3}}}},
    {14,
     "Mint To (Checked)",
     "Mint To: {0} (decimals: {1})",
     {{amount, decimals}},
     {{{"mint", 0}, {"account", 1}, {"mintAuthority", 2}}}},
    {15, "Burn (Checked)", {}, {{amount, decimals}}, {{{"Account", 0}, {"Token Mint", 1}, {"Owner", 2}}}},
    {16, "Initialize Token Account (v2)", {}, {owner}, {{{"Account", 0}, {"Token Mint", 1}, {"Rent Sysvar", 2}}}},
    {17, "Sync Native", {}, {}, {{{"Account", 0}}}},
    {18, "Initialize Token Account (v3)", {}, {owner}, {{{"Account", 0}, {"Token Mint", 1}}}},
    {19, "Initialize Multisig (v2)", {}, {signers_needed}, {{{"Multisig", 0}}}, "Multisig Signer"},
    {20, "Initialize Mint (v2)", {}, new_mint, {{{"Token Mint", 0}}}},
    {21, "Get Account Data Size", {}, {}, {{{"Token Mint", 0}}}},
    {22, "Initialize Immutable Owner", {}, {}, {{{"Account", 0}}}},
    {23, "Amount To UI Amount", {}, {amount}, {{{"Token Mint", 0}}}},
    {24, "UI Amount To Amount", {}, {{{"UI Amount", Rest}}}, {{{"Token Mint", 0}}}},
};

// Indexed by the authority type in the data, so the order matters: type 2 gives "Set Authority:
// Account Owner".
constexpr std::string_view authority_types[] = {"Mint Tokens", "Freeze Account", "Account Owner", "Close Account"};

// The token that an instruction is about, where it names one.
std::string mint_of(const Instruction& instruction, const layout::Instruction& row)
{
    // Both spellings have to be tested, since the two "Mint To" rows call this role "mint" and the
    // others "Token Mint".
    const auto role = std::ranges::find_if(
        row.roles, [](const layout::Role& r) { return r.name == "Token Mint" || r.name == "mint"; });
    // Empty for instructions such as the unchecked "Transfer", which has no role for the mint.
    return role == row.roles.end() ? std::string() : instruction.account(role->position);
}

} // namespace

quorvant::Result<Shown> spl_token(const Instruction& instruction)
{
    const auto decoded = layout::decode({instructions, 1}, instruction.data);
    // Reading the first argument works for rows without arguments, too: the array has a fixed
    // size, and an unused entry has an empty name.
    const bool has_type = decoded && decoded->instruction->arguments[0].name == authority_type.name;
    // The range is tested here because the type is used as an index below. Type 3 is the last one
    // with a name, so 4 makes the whole instruction undecoded.
    if (!decoded || (has_type && decoded->number(0) >= std::size(authority_types)))
        return undecoded(instruction, "SPL Token (unparsed)", {}, "Raw Data");

    const auto& row = *decoded->instruction;
    auto texts = texts_of(*decoded);
    if (has_type)
        texts[0] = authority_types[decoded->number(0)];
    const auto mint = mint_of(instruction, row);
    // Takes the number from the decoded data again, as `texts[0]` already holds it as text. If the
    // first argument is the amount, `texts` has at least one entry.
    if (row.arguments[0].name == amount.name)
        texts[0] = amount_with_unit(mint, decoded->number(0));

    // Must come after both replacements, or the title would show the bare number instead of the
    // word or the amount with its unit.
    auto title = title_of(row, texts);
    Shown shown{
        title,
        {create_text_field("Instruction", title)},
        {create_text_field("Program ID", instruction.program.text), create_text_field("Instruction", row.name)}};
    // Runs over the texts, not over the row's arguments, whose unused entries would give rows
    // without a label.
    for (std::size_t i = 0; i < texts.size(); ++i)
        shown.expanded.push_back(create_text_field(row.arguments[i].name, texts[i]));
    append_accounts(shown.expanded, instruction, row);
    shown.expanded.push_back(create_raw_data_field(instruction.data));
    return shown;
}

} // namespace quorvant_solana::presets
