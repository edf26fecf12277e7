/*
 * Decodes System Program instructions into titles and rows. The parsing is left to a shared layout
 * table; account creation and transfers then have functions of their own, and a general one shows
 * the others. Those two take arguments by fixed position and so depend on the layout's order,
 * while the general one looks for its amount by name. Data that doesn't parse is refused with a
 * reason.
 */
#include "base/text.h"
#include "quorvant/field_builders.h"
#include "quorvant_solana/presets.h"
#include "quorvant_solana/presets/rows.h"
#include "quorvant_solana/tokens.h"
#include "trenvik/system_program.h"

#include <algorithm>
#include <utility>

#include <fmt/format.h>
#include <fmt/ranges.h>

namespace quorvant_solana::presets
{
namespace
{

using namespace quorvant::field_builders;
namespace layout = trenvik::layout;
namespace system_program = trenvik::system_program;

// Gives the number without its unit, which the callers add: 1500000000 becomes 1.5.
std::string in_sol(std::uint64_t lamports)
{
    return format_token_amount(lamports, 9);
}

// "Allocate { space: 165 }", or "WithdrawNonceAccount(5000)".
std::string notation(const layout::Decoded& decoded)
{
    using namespace system_program;
    const auto& row = *decoded.instruction;
    if (decoded.arguments.empty())
        return std::string(row.name);
    std::vector<std::string> members;
    // The values and the row's arguments run in parallel, so one index gives both a value and its
    // name.
    for (std::size_t i = 0; i < decoded.arguments.size(); ++i) {
        const auto* text = std::get_if<std::string>(&decoded.arguments[i]);
        members.push_back(
            fmt::format("{}: {}", row.arguments[i].name, text ? base::quote(*text) : text_of(decoded.arguments[i])));
    }
    // These three are written with their first argument alone, in round brackets and without its
    // name.
    if (row.tag == WithdrawNonceAccount || row.tag == InitializeNonceAccount || row.tag == AuthorizeNonceAccount)
        return fmt::format("{}({})", row.name, text_of(decoded.arguments[0]));
    return fmt::format("{} {{ {} }}", row.name, fmt::join(members, ", "));
}

void append_roles(Rows& rows, const Instruction& instruction, const layout::Instruction& row)
{
    for (const auto& role : row.roles) {
        // Where the payer is the base as well, the account isn't named twice.
        const bool is_optional = role.name == "Base Account" && role.position >= instruction.accounts.size();
        // Roles without a name are skipped. Any other role whose account is missing still goes to
        // create_account_field, so it isn't left out here.
        if (!role.name.empty() && !is_optional)
            rows.push_back(create_account_field(role.name, instruction, role.position));
    }
}

Shown show_create_account(const Instruction& instruction, const layout::Decoded& decoded)
{
    // Arguments 0, 1 and 2 are the lamports, the space and the owner program.
    const auto lamports = decoded.number(0);
    const auto space = std::to_string(decoded.number(1));
    Shown shown{"Create Account",
                {create_text_field("Action", "Create Account"), create_text_field("Space", space + " bytes"),
                 create_text_field("Funding", in_sol(lamports) + " SOL")},
                {create_text_field("Action", "Create Account")}};
    auto& rows = shown.expanded;
    append_roles(rows, instruction, *decoded.instruction);
    // The dereference, here and in the next line, counts on the text being a number, which
    // std::to_string provides.
    rows.push_back(*create_number_field("Space (bytes)", space, ""));
    rows.push_back(*create_number_field("Funding (lamports)", std::to_string(lamports), ""));
    rows.push_back(create_text_field("Funding (SOL)", in_sol(lamports)));
    rows.push_back(create_text_field("Owner Program", text_of(decoded.arguments[2])));
    rows.push_back(create_text_field("Program", "System Program"));
    return shown;
}

Shown show_transfer(const Instruction& instruction, const layout::Decoded& decoded, std::string title)
{
    // The title is needed twice, as the title itself and as the value of the Instruction row, so
    // it isn't moved.
    Shown shown{
        title, {create_text_field("Instruction", title)}, {create_text_field("Program ID", instruction.program.text)}};
    append_roles(shown.expanded, instruction, *decoded.instruction);
    shown.expanded.push_back(*create_amount_field("Transfer Amount", in_sol(decoded.number(0)), "SOL"));
    shown.expanded.push_back(create_raw_data_field(instruction.data));
    return shown;
}

Shown show_other(const Instruction& instruction, const layout::Decoded& decoded, std::string title)
{
    const auto& row = *decoded.instruction;
    // Must be built before the title is moved away in the next line. Both lists of rows start as
    // copies of it, and what follows is added to the expanded one.
    Rows rows{create_text_field("Action", title), create_text_field("Program", "System Program")};
    Shown shown{std::move(title), rows, rows};
    append_roles(shown.expanded, instruction, row);
    // Looked up by name because this function serves many layouts. The position found is also the
    // index of the decoded value. A layout without lamports gets no amount row.
    const auto lamports = std::ranges::find(row.arguments, "lamports", &layout::Argument::name);
    if (lamports != row.arguments.end())
        shown.expanded.push_back(
            create_text_field(row.tag == system_program::CreateAccountWithSeed ? "Funding" : "Transfer Amount",
                              in_sol(decoded.number(lamports - row.arguments.begin())) + " SOL"));
    shown.expanded.push_back(create_text_field("Instruction Data", notation(decoded)));
    // A transaction with a durable nonce starts with this instruction, so it says little about
    // what the transaction is for.
    shown.is_infrastructure = row.tag == system_program::AdvanceNonceAccount;
    return shown;
}

std::string_view reason(layout::Fault fault)
{
    switch (fault) {
    case layout::Fault::TooShort:
        return "unexpected end of file";
    case layout::Fault::UnknownTag:
        return "invalid value, expected variant index 0 <= i < 14";
    // Leaves the switch for the text behind it, so that every path returns one.
    case layout::Fault::BadValue:
        break;
    }
    return "a seed isn't valid UTF-8";
}

} // namespace

quorvant::Result<Shown> system(const Instruction& instruction)
{
    const auto decoded = layout::decode(system_program::program, instruction.data);
    if (!decoded)
        return refuse(fmt::format("Failed to parse system instruction: {}", reason(decoded.error())));
    // Filled from the decoded arguments. Account creation doesn't use it and has a fixed title.
    auto title = title_of(*decoded->instruction, texts_of(*decoded));
    switch (decoded->instruction->tag) {
    case system_program::CreateAccount:
        return show_create_account(instruction, *decoded);
    case system_program::Transfer:
        return show_transfer(instruction, *decoded, std::move(title));
    // This one can be decoded, so it needs its own case: without it the default would show it like
    // the others.
    case system_program::CreateAccountAllowPrefund:
        return refuse("Failed to parse system instruction: CreateAccountAllowPrefund is not supported");
    default:
        return show_other(instruction, *decoded, std::move(title));
    }
}

} // namespace quorvant_solana::presets
