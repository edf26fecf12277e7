/*
 * Turns a decoded confidential withdrawal or transfer into a title, condensed rows and expanded
 * rows. The entry point, confidential_transfer, decodes the instruction and hands the result to
 * the matching overload of show, which closes its expanded rows with append_end. An empty result
 * means that the decoder recognised neither kind; an error comes from the decoder or from decimals
 * out of range.
 */
#include "quorvant_solana/confidential_transfer.h"

#include "base/result.h"
#include "quorvant/field_builders.h"
#include "quorvant_solana/presets/token_2022.h"
#include "quorvant_solana/tokens.h"

#include <utility>
#include <vector>

#include <fmt/format.h>

namespace quorvant_solana::presets
{
namespace
{

using namespace quorvant::field_builders;

// Adds a row for a text from the data or the accounts, if there is one.
void append(Rows& rows, std::string_view label, const std::optional<std::string>& text)
{
    if (!text)
        return;
    auto row = create_text_field(label, *text);
    // The text itself decides whether the row is complete: one that starts with "unresolved(" is
    // marked partial. If that wording changes where the texts are made, such rows will pass as
    // complete.
    rows.push_back(text->starts_with("unresolved(") ? marked(quorvant::Completeness::Partial, std::move(row))
                                                    : std::move(row));
}

Shown show(const Instruction& instruction, const ConfidentialWithdraw& withdraw)
{
    // One text serves the title and both Amount rows, so they can't disagree. The expanded rows
    // add the two numbers that it is computed from.
    const auto tokens = in_tokens(withdraw.amount, withdraw.decimals, withdraw.mint);
    Shown shown{"Confidential Withdraw: " + tokens,
                {create_text_field("Action", "Confidential Withdraw"), create_text_field("Amount", tokens)},
                {create_text_field("Instruction", "Confidential Withdraw"), create_text_field("Amount", tokens),
                 *create_number_field("Raw Amount", std::to_string(withdraw.amount), ""),
                 *create_number_field("Decimals", std::to_string(withdraw.decimals), "")}};
    auto& rows = shown.expanded;
    append(rows, "Mint", withdraw.mint);
    append(rows, "Source Token Account", withdraw.source);
    append(rows, "Owner", withdraw.owner);
    append(rows, "Equality Proof Context Account", withdraw.equality_proof_context);
    append(rows, "Range Proof Context Account", withdraw.range_proof_context);
    append(rows, "New Decryptable Available Balance (encrypted; wallet decrypts)",
           withdraw.new_decryptable_available_balance);
    append_end(rows, instruction);
    return shown;
}

Shown show(const Instruction& instruction, const ConfidentialTransfer& transfer)
{
    Shown shown{"Confidential Transfer",
                {create_text_field("Action", "Confidential Transfer")},
                {create_text_field("Instruction", "Confidential Transfer")}};
    auto& rows = shown.expanded;
    // The number comes from the hint and not from the decoded transfer, so title and label say
    // "wallet supplied". The test is for presence: a hint of 0 is still shown as 0 base units.
    if (const auto& hint = instruction.confidential_transfer_hint) {
        shown.title = fmt::format("Confidential Transfer: {} base units (wallet supplied)", *hint);
        shown.condensed.push_back(create_text_field("Amount (base units; wallet supplied)", std::to_string(*hint)));
        rows.push_back(shown.condensed.back());
    } else {
        // Without a hint the title and the condensed rows name no amount, and the expanded view
        // marks this row as partial.
        rows.push_back(marked(quorvant::Completeness::Partial, create_text_field("Amount", "encrypted")));
    }
    append(rows, "Mint", transfer.mint);
    append(rows, "Source Token Account", transfer.source);
    append(rows, "Destination Token Account", transfer.destination);
    append(rows, "Owner", transfer.owner);
    append(rows, "Equality Proof Context Account", transfer.equality_proof_context);
    append(rows, "Validity Proof Context Account", transfer.ciphertext_validity_proof_context);
    append(rows, "Range Proof Context Account", transfer.range_proof_context);
    // Unlike the optional texts around it, this row always appears, since "no" is a text, too.
    append(rows, "Auditor Ciphertext Present", transfer.has_auditor_ciphertext ? "yes" : "no");
    append(rows, "New Source Decryptable Available Balance (encrypted; wallet decrypts)",
           transfer.new_source_decryptable_available_balance);
    append_end(rows, instruction);
    return shown;
}

} // namespace

std::string in_tokens(std::uint64_t amount, std::uint64_t decimals, std::string_view mint)
{
    const auto* token = lookup_token(mint);
    // The cast keeps the low eight bits, so 262 decimals would count as 6. Callers must check the
    // range first, as confidential_transfer does.
    return fmt::format("{} {}", format_token_amount(amount, static_cast<std::uint8_t>(decimals)),
                       token != nullptr ? token->symbol : "tokens");
}

void append_end(Rows& rows, const Instruction& instruction)
{
    rows.push_back(create_text_field("Program ID", instruction.program.text));
    rows.push_back(create_raw_data_field(instruction.data));
}

std::expected<std::optional<Shown>, std::string> confidential_transfer(const Instruction& instruction)
{
    // The decoder gets one text per account, so an account without a known address still holds its
    // place in the order.
    std::vector<std::string> accounts;
    for (const auto& account : instruction.accounts)
        accounts.emplace_back(account.text);
    const auto decoded =
        TRY(try_decode_confidential_transfer(instruction.data, accounts, instruction.siblings, instruction.index));
    if (!decoded)
        return std::nullopt;
    // A withdrawal scales its amount by the decimals, so they are checked before show runs. A
    // transfer shows base units and needs no such check.
    const auto* withdraw = std::get_if<ConfidentialWithdraw>(&*decoded);
    if (withdraw != nullptr && withdraw->decimals > max_decimals)
        return std::unexpected(fmt::format("Confidential withdraw decimals {} exceeds maximum supported value {}",
                                           withdraw->decimals, max_decimals));
    // The lambda is instantiated for each alternative of the variant, so a new kind of instruction
    // needs its own overload of show that returns Shown.
    return std::visit([&](const auto& ix) { return show(instruction, ix); }, *decoded);
}

} // namespace quorvant_solana::presets
