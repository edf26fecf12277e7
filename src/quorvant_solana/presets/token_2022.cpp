/*
 * Turns a Token-2022 instruction into the rows and title that a person sees. The first byte or two
 * of the data pick a row of one table, and the same row then drives the reading of the arguments,
 * the checks on accounts and decimals, and the display. Data that matches no row is offered to the
 * confidential transfer reader. Each step hands back either its result or a reason as text, and
 * the entry point turns a reason into an undecoded display, so the caller gets something to show
 * in both cases.
 */
#include "quorvant_solana/presets/token_2022.h"

#include "base/hex.h"
#include "base/result.h"
#include "quorvant/field_builders.h"
#include "quorvant_solana/presets.h"
#include "quorvant_solana/presets/rows.h"
#include "quorvant_solana/tokens.h"

#include <algorithm>
#include <expected>
#include <string_view>
#include <utility>

#include <fmt/format.h>

namespace quorvant_solana::presets
{
namespace
{

using namespace quorvant::field_builders;
using quorvant::Completeness;
namespace layout = trenvik::layout;
using enum layout::Kind;

constexpr layout::Argument amount{"Amount", Word64};
constexpr layout::Argument decimals{"Decimals", Byte};
constexpr layout::Argument fee{"Fee", Word64};
constexpr layout::Role mint{"Mint", 1};

// The tag has a second byte where the first stands for an extension. The row's name is the one that reasons give.
struct Form {
    // Role positions index the instruction's account list. Its argument and role slots may be left
    // unfilled, so code that walks them has to skip empty names.
    layout::Instruction row;
    std::string_view action, instruction;
    // Has to equal a role name in the same row, because show_form looks the account up by it.
    std::string_view brief = {}; // the account that the short form names as well
};

// Argument order matters: the amount is read as number 0, the decimals as number 1 and the fee as
// number 2. The shared mint role stands at position 1, so rows whose mint comes first spell out
// their own with position 0. Both transferChecked rows carry the same row name on purpose of the
// checks in decode, which go by name and so cover the two alike.
constexpr Form forms[] = {
    {{3, "transfer", "Transfer: {0}", {amount}, {{{"Source", 0}, {"Destination", 1}, {"Owner/Delegate", 2}}}},
     "Transfer",
     "Transfer"},
    {{4, "approve", "Approve: {0}", {amount}, {{{"Source", 0}, {"Delegate", 1}, {"Owner", 2}}}},
     "Approve",
     "Approve",
     "Delegate"},
    {{5, "revoke", "Revoke Delegate", {}, {{{"Source", 0}, {"Owner", 1}}}}, "Revoke", "Revoke"},
    {{6,
      "setAuthority",
      "Set Authority: {0}",
      {{{"Authority Type", Byte}, {"New Authority", OptionalKey}}},
      {{{"Account", 0}, {"Current Authority", 1}}}},
     "Set Authority",
     "Set Authority"},
    {{7, "mintTo", "Mint To: {0}", {amount}, {{{"Mint", 0}, {"Destination Account", 1}, {"Mint Authority", 2}}}},
     "Mint To",
     "Mint To"},
    {{8, "burn", "Burn: {0}", {amount}, {{{"Token Account", 0}, mint, {"Authority", 2}}}}, "Burn", "Burn"},
    {{9, "closeAccount", "Close Account", {}, {{{"Token Account", 0}, {"Destination", 1}, {"Owner", 2}}}, {}, 1},
     "Close Account",
     "Close Account"},
    {{10, "freezeAccount", "Freeze Account", {}, {{{"Token Account", 0}, mint, {"Freeze Authority", 2}}}},
     "Freeze Account",
     "Freeze"},
    {{11, "thawAccount", "Thaw Account", {}, {{{"Token Account", 0}, mint, {"Freeze Authority", 2}}}},
     "Thaw Account",
     "Thaw"},
    {{12,
      "transferChecked",
      "Transfer Checked: {0}",
      {{amount, decimals}},
      {{mint, {"Source", 0}, {"Destination", 2}, {"Owner/Delegate", 3}}}},
     "Transfer Checked",
     "Transfer Checked",
     "Destination"},
    {{13,
      "approveChecked",
      "Approve Checked: {0}",
      {{amount, decimals}},
      {{mint, {"Source", 0}, {"Delegate", 2}, {"Owner", 3}}}},
     "Approve Checked",
     "Approve Checked",
     "Delegate"},
    {{14,
      "mintToChecked",
      "Mint To Checked: {0}",
      {{amount, decimals}},
      {{{"Mint", 0}, {"Destination Account", 1}, {"Mint Authority", 2}}}},
     "Mint To Checked",
     "Mint To Checked"},
    {{15, "burnChecked", "Burn Checked: {0}", {{amount, decimals}}, {{{"Token Account", 0}, mint, {"Authority", 2}}}},
     "Burn Checked",
     "Burn Checked"},
    {{0x011A,
      "transferChecked",
      "Transfer Checked With Fee: {0}",
      {{amount, decimals, fee}},
      {{mint, {"Source", 0}, {"Destination", 2}, {"Owner/Delegate", 3}}}},
     "Transfer Checked With Fee",
     "Transfer Checked With Fee",
     "Destination"},
    {{0x012C, "pause", "Pause Token", {}, {{{"Mint", 0}, {"Pause Authority", 1}}}}, "Pause Token", "Pause"},
    {{0x022C, "resume", "Resume Token", {}, {{{"Mint", 0}, {"Pause Authority", 1}}}}, "Resume Token", "Resume"},
};

// The position in this list is the number in the instruction, so entries can't be reordered or
// dropped. The last one is 16, and 17 becomes "Unknown(17)".
constexpr std::string_view authority_types[] = {"MintTokens",
                                                "FreezeAccount",
                                                "AccountOwner",
                                                "CloseAccount",
                                                "TransferFeeConfig",
                                                "WithheldWithdraw",
                                                "CloseMint",
                                                "InterestRate",
                                                "PermanentDelegate",
                                                "ConfidentialTransferMint",
                                                "TransferHookProgramId",
                                                "ConfidentialTransferFeeConfig",
                                                "MetadataPointer",
                                                "GroupPointer",
                                                "GroupMemberPointer",
                                                "ScaledUiAmount",
                                                "Pause"};

template<class T>
using Read = std::expected<T, std::string>; // or why the instruction isn't decoded

std::string get_authority_type_name(std::uint64_t type)
{
    return type < std::size(authority_types) ? std::string(authority_types[type]) : fmt::format("Unknown({})", type);
}

const Form* find_form(base::ByteView data)
{
    const auto tag = [&](const Form& form) {
        const auto& wanted = form.row.tag;
        // A two-byte tag keeps the first data byte in its low half: data that starts 26, 1 gives
        // 26 | 1 << 8 = 0x011A. The size is tested first, so a lone 26 matches nothing instead of
        // reading past the end.
        return wanted < 0x100 ? data[0] == wanted
                              : data.size() > 1 && (data[0] | data[1] << 8) == static_cast<int>(wanted);
    };
    const auto* form = data.empty() ? std::end(forms) : std::ranges::find_if(forms, tag);
    return form == std::end(forms) ? nullptr : form;
}

std::string unknown_instruction(base::ByteView data)
{
    // Reached for byte 26 only when the second byte is absent or isn't 1, or when the arguments of
    // the 0x011A row can't be read.
    if (!data.empty() && data[0] == 26)
        return "Unsupported Token 2022 transfer fee instruction";
    return fmt::format("Unsupported Token 2022 instruction: unknown discriminator {}",
                       data.empty() ? "empty" : base::prefixed_hex(data.first(1)));
}

std::string unreadable(const Form& form, layout::Fault fault, base::ByteView data)
{
    // Only setAuthority, tag 6, has reasons of its own. Any other form with unreadable arguments
    // gets the text for its first byte, as if no row had matched.
    if (form.row.tag != 6)
        return unknown_instruction(data);
    return fmt::format("Invalid setAuthority: {}", fault == layout::Fault::BadValue ? "invalid option flag"
                                                   : data.size() == 1               ? "insufficient data"
                                                                                    : "incomplete pubkey data");
}

Read<layout::Decoded> decode(const Form& form, const Instruction& instruction)
{
    const auto& name = form.row.name;
    // Skips the tag bytes. This relies on the form having come from find_form for the same data,
    // which proves that these one or two bytes exist.
    const auto decoded = layout::decode_arguments(form.row, instruction.data.subspan(form.row.tag < 0x100 ? 1 : 2));
    if (!decoded)
        return std::unexpected(unreadable(form, decoded.error(), instruction.data));
    // The highest named position plus one: transferChecked uses positions 0 to 3, so it needs four
    // accounts. Counting the roles instead would break for a row that leaves a position unnamed.
    std::size_t needed = 0;
    for (const auto& role : form.row.roles)
        needed = std::max<std::size_t>(needed, role.name.empty() ? 0 : role.position + 1);
    if (instruction.accounts.size() < needed)
        return std::unexpected(fmt::format("Invalid {}: insufficient accounts", name));
    // Tells by the second argument's name whether the row has decimals at all. A value of 18
    // passes and 19 is refused, before any amount is scaled with it.
    if (form.row.arguments[1].name == decimals.name && decoded->number(1) > max_decimals)
        return std::unexpected(fmt::format("Invalid {}: decimals {} exceeds maximum supported value {}", name,
                                           decoded->number(1), max_decimals));
    // Other forms let additional accounts through, but here six accounts where four are needed are
    // refused as two extra. This holds for the variant with a fee too.
    if (name == "transferChecked" && instruction.accounts.size() > needed)
        return std::unexpected(
            fmt::format("transferChecked with {} extra accounts (transfer hook or multisig signers) is not decoded",
                        instruction.accounts.size() - needed));
    return *decoded;
}

// Both return what the title names.
std::string append_amount(Shown& shown, const layout::Instruction& row, const layout::Decoded& decoded,
                          std::string_view mint_address)
{
    const auto number = decoded.number(0);
    // Rows with decimals scale the amount by what the instruction itself says. The others depend
    // on the table of known tokens, and an unlisted mint leaves the amount in base units.
    const bool is_scaled = row.arguments[1].name == decimals.name;
    const auto text =
        is_scaled ? in_tokens(number, decoded.number(1), mint_address) : amount_with_unit(mint_address, number);
    auto& rows = shown.expanded;
    shown.condensed.push_back(create_text_field("Amount", text));
    rows.push_back(shown.condensed.back());
    rows.push_back(*create_number_field("Raw Amount", std::to_string(number), ""));
    if (is_scaled)
        rows.push_back(*create_number_field("Decimals", std::to_string(decoded.number(1)), ""));
    else if (row.name == "transfer")
        rows.push_back(create_text_field("Decimals", "not in instruction (deprecated Transfer)"));
    // The fee is in the same token as the amount, so it is scaled with the same decimals.
    if (row.arguments[2].name == fee.name)
        rows.push_back(create_text_field("Fee", in_tokens(decoded.number(2), decoded.number(1), mint_address)));
    return text;
}

std::string append_authority(Shown& shown, const layout::Decoded& decoded)
{
    const auto type = get_authority_type_name(decoded.number(0));
    const bool has_successor = std::get<std::optional<Address>>(decoded.arguments[1]).has_value();
    auto& rows = shown.expanded;
    // Only the expanded row is marked as undecoded for an unknown number; the condensed one shows
    // the same text without the mark.
    const bool is_known = decoded.number(0) < std::size(authority_types);
    shown.condensed.push_back(create_text_field("Authority Type", type));
    rows.push_back(marked(is_known ? Completeness::Complete : Completeness::Undecoded, shown.condensed.back()));
    rows.push_back(*create_number_field("Authority Type ID", std::to_string(decoded.number(0)), ""));
    rows.push_back(
        create_text_field("New Authority", has_successor ? text_of(decoded.arguments[1]) : "None (Remove Authority)"));
    return type;
}

Shown show_form(const Form& form, const Instruction& instruction, const layout::Decoded& decoded)
{
    const auto& row = form.row;
    const auto account = [&](std::string_view role) {
        const auto found = std::ranges::find(row.roles, role, &layout::Role::name);
        // For a role that the row lacks, this is the index just past the last account. Transfer
        // and Approve have no mint role, so their amount is looked up that way.
        return found == row.roles.end() ? instruction.accounts.size() : found->position;
    };
    Shown shown{{}, {create_text_field("Action", form.action)}, {create_text_field("Instruction", form.instruction)}};
    std::string subject;
    // Of the rows that don't start with an amount, only setAuthority has arguments. A new row with
    // other arguments needs a branch here, or append_authority would take its second argument for
    // an optional key and std::get would throw.
    if (row.arguments[0].name == amount.name)
        subject = append_amount(shown, row, decoded, instruction.account(account("Mint")));
    else if (!decoded.arguments.empty())
        subject = append_authority(shown, decoded);
    append_accounts(shown.expanded, instruction, row);
    append_end(shown.expanded, instruction);
    if (!form.brief.empty())
        shown.condensed.push_back(create_account_field(form.brief, instruction, account(form.brief)));
    // The subject fills the {0} of the title. It stays empty for forms without arguments, whose
    // titles have no such place.
    shown.title = title_of(row, {&subject, 1});
    return shown;
}

Read<Shown> try_show(const Instruction& instruction)
{
    // A matching row settles the matter: if its decoding fails, TRY returns that reason at once
    // and the confidential transfer reader isn't asked.
    if (const auto* form = find_form(instruction.data))
        return show_form(*form, instruction, TRY(decode(*form, instruction)));
    if (auto confidential = TRY(confidential_transfer(instruction)))
        return *std::move(confidential);
    return std::unexpected(unknown_instruction(instruction.data));
}

} // namespace

quorvant::Result<Shown> token_2022(const Instruction& instruction)
{
    auto shown = try_show(instruction);
    if (!shown)
        return undecoded(instruction, "Token 2022 (unparsed)", shown.error(), "Raw Data");
    shown->fallback_text = fmt::format("Token 2022: {}\nProgram ID: {}", shown->title, instruction.program.text);
    return *std::move(shown);
}

} // namespace quorvant_solana::presets
