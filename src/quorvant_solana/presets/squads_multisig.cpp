/*
 * Adds to the rows of a Squads instruction what is known of the transaction it is about. For the
 * two instructions that carry a vault message, it decodes the message and replaces the generic
 * "args" row with details and the inner instructions. For those that refer to a transaction held
 * elsewhere, it adds a row that says so. It works on rows that are already laid out and finds them
 * by label, so the labels used here must match those of the layout.
 */
#include "base/hex.h"
#include "quorvant/field_builders.h"
#include "quorvant_solana/arg_rendering.h"
#include "quorvant_solana/instructions.h"
#include "quorvant_solana/presets.h"
#include "quorvant_solana/presets/described.h"
#include "trenvik/vault_message.h"

#include <algorithm>
#include <string>
#include <string_view>
#include <vector>

#include <fmt/format.h>
#include <nlohmann/json.hpp>

namespace quorvant_solana::presets
{
namespace
{

using namespace quorvant::field_builders;
using base::json::Value;
using quorvant::AnnotatedPayloadField;
using quorvant::Completeness;

// Instructions whose effect is a transaction that their own data doesn't hold.
constexpr std::string_view without_contents[] = {
    "transactionBufferCreate", "transactionBufferExtend", "vaultTransactionCreateFromBuffer",
    "vaultTransactionExecute", "batchExecuteTransaction", "configTransactionExecute",
    "proposalApprove",
};

// Gives `end()` if no row has the label. Inserting there appends, but erasing needs a real row, so
// `show_message` relies on an "args" row in both views.
Rows::iterator find_row(Rows& rows, std::string_view label)
{
    return std::ranges::find(rows, label, [](const AnnotatedPayloadField& row) -> std::string_view {
        return row.signable_payload_field.common.label;
    });
}

void show_message(const Described& described, Shown& shown, const Value& args, const trenvik::Message& message)
{
    std::optional<std::uint8_t> vault_index;
    // The presence of `vaultIndex` tells the two kinds of message apart: with it the title says
    // "Vault", without it "Batch".
    if (const auto index = args.find("vaultIndex"); index != args.end())
        vault_index = index->get<std::uint8_t>();
    const auto count = message.instructions.size();
    shown.title = fmt::format("{}: {} Transaction ({} inner instruction(s))", described.program->name,
                              vault_index ? "Vault" : "Batch", count);

    Rows details;
    if (vault_index)
        details.push_back(create_text_field("Vault Index", std::to_string(*vault_index)));
    auto& condensed = shown.condensed;
    condensed.erase(find_row(condensed, "args"));
    // Copied before the memo joins `details`, so the condensed view doesn't show the memo.
    condensed.insert(condensed.end(), details.begin(), details.end());
    condensed.push_back(create_text_field("Inner Instructions", fmt::format("{} instruction(s)", count)));

    const auto memo = args.find("memo");
    // A memo that is present but null is shown as "None", while a missing one gets no row.
    if (memo != args.end())
        details.push_back(create_text_field("Memo", memo->is_string() ? format_arg_value(*memo) : "None"));
    auto& rows = shown.expanded;
    rows.erase(find_row(rows, "args"));
    // The row is looked up again after the erasure, which makes earlier iterators invalid. The `+
    // 1` needs a "Discriminator" row to exist.
    rows.insert(find_row(rows, "Discriminator") + 1, details.begin(), details.end());
    Instructions inner(message);
    // `rows.size() - 1` is the place of the last row, counted after the details went in.
    show_inner_instructions(shown, rows.size() - 1, *described.instruction, inner);
}

} // namespace

void squads_multisig(const Described& described, Shown& shown)
{
    const auto& name = described.idl->name;
    if (std::ranges::find(without_contents, name) != std::end(without_contents))
        shown.expanded.insert(
            find_row(shown.expanded, "Raw Data"),
            marked(
                Completeness::Partial,
                create_text_field("Contents", "Not shown: this instruction doesn't hold the transaction it is about")));
    if (name != "vaultTransactionCreate" && name != "batchAddTransaction")
        return;
    // The instruction's parameters are members of a single argument that is itself called `args`.
    const auto& args = (*described.args)["args"];
    // Expects `transactionMessage` to be a string of valid hex: `get_ref` throws for another type,
    // and the result of `unhex` is read without a check.
    const auto message =
        trenvik::read_vault_message(*base::unhex(args["transactionMessage"].get_ref<const std::string&>()));
    if (message)
        return show_message(described, shown, args, *message);
    // The generic "args" row stays here, so the message can still be seen as hex.
    shown.is_undecoded = true;
    shown.expanded.push_back(create_text_field("Contents", "Vault message not decoded: " + message.error()));
}

} // namespace quorvant_solana::presets
