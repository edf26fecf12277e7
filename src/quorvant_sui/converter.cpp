/*
 * Turns a Sui transaction into the payload of fields shown for it. The converter first refuses
 * forms it doesn't support, then starts the payload with a network row, adds the rows for commands
 * and ends with a card of gas details. CommandRenderer walks the commands and keeps, next to the
 * rows, a flag for each command that tells whether it is accounted for. Commands whose flag is
 * still false after the walk are reported by place. A lone call may supply the title, and a name
 * from the options replaces it in turn.
 */
#include "quorvant_sui/converter.h"

#include "base/log.h"
#include "quorvant/field_builders.h"
#include "quorvant_sui/intermediate.h"
#include "quorvant_sui/protocol.h"
#include "quorvant_sui/transfer.h"

#include <array>
#include <iterator>
#include <utility>

#include <fmt/format.h>

namespace quorvant_sui
{
namespace
{

using namespace quorvant::field_builders;
using quorvant::AnnotatedPayloadField;
using quorvant::SignablePayloadField;
using quorvant::TransactionParseError;

// Indexed by the variant's index, so the order has to follow the alternatives of TransactionKind.
// The size comes from the variant: a title left out would still compile and show up as an empty
// string.
constexpr std::array<std::string_view, std::variant_size_v<TransactionKind>> titles{
    "Programmable Transaction",
    "Change Epoch",
    "Genesis",
    "Consensus Commit",
    "Authenticator State Update",
    "End of Epoch Transaction",
    "Randomness State Update",
    "Consensus Commit Prologue V2",
    "Consensus Commit Prologue V3",
    "Consensus Commit Prologue V4",
    "Programmable Transaction",
};

// Indexed by the numeric value of VisualizerKind without a bounds check, so a new enumerator needs
// its name here at the same place.
constexpr std::string_view kind_names[] = {"Dex", "Lending", "StakingPools", "Payments", "Bridge"};

void log_handling(const SuiCommand& command, VisualizerKind kind, std::string_view name)
{
    base::log::write(base::log::Level::Debug,
                     fmt::format("Handling command Some(\"{}\") with visualizer {}(\"{}\")", to_string(command),
                                 kind_names[static_cast<std::size_t>(kind)], name));
}

std::unexpected<quorvant::QuorvantError> refuse(std::string text)
{
    return std::unexpected(
        quorvant::QuorvantError(TransactionParseError{TransactionParseError::Kind::DecodeError, std::move(text)}));
}

const ProgrammableTransaction* programmable(const TransactionKind& kind)
{
    // get_if matches the exact alternative, so the system form has to be asked for by its own type
    // before it converts to a pointer to its base. Other kinds give null, which callers take as
    // nothing to check or show.
    if (const auto* system = std::get_if<ProgrammableSystemTransaction>(&kind))
        return system;
    return std::get_if<ProgrammableTransaction>(&kind);
}

quorvant::Result<void> check_supported(const TransactionDataV1& transaction)
{
    if (!std::holds_alternative<NoExpiration>(transaction.expiration) &&
        !std::holds_alternative<ExpiresAtEpoch>(transaction.expiration))
        return refuse("Unsupported transaction expiration");
    if (const auto* end = std::get_if<EndOfEpochTransaction>(&transaction.kind)) {
        for (const auto& entry : end->entries) {
            if (std::holds_alternative<EndOfEpochTransaction::ForwardingAddressRegistryCreate>(entry))
                return refuse("Unsupported end-of-epoch kind");
        }
    }
    const auto* program = programmable(transaction.kind);
    // A kind without a program has no inputs to look at and passes. One withdrawal from an
    // allowance refuses the whole transaction; describe_redeemed words every source but the
    // sponsor as the signer, so an allowance mustn't get that far.
    const bool draws_on_allowance =
        program != nullptr && std::ranges::any_of(program->inputs, [](const auto& input) {
            const auto* withdrawal = std::get_if<FundsWithdrawal>(&input);
            return withdrawal != nullptr && std::holds_alternative<FundsWithdrawal::FromAllowance>(withdrawal->source);
        });
    if (draws_on_allowance)
        return refuse("Unsupported funds withdrawal source");
    return {};
}

// What is shown of a transaction's commands.
struct CommandFields {
    // Kept apart from the other rows so that add_commands can put transfers first, wherever they
    // stand among the commands.
    std::vector<AnnotatedPayloadField> transfers;
    std::vector<AnnotatedPayloadField> others;
    std::optional<TransactionSummary> summary; // if one call is all that the transaction does
    std::vector<std::size_t> uncovered;
};

// Good for one rendering: render can be called only on an rvalue and moves the collected fields
// out. The flags in covered_ start false, one for each command, and become true through the
// command's own handler or through the card of another command that lists it.
class CommandRenderer
{
public:
    CommandRenderer(const ProgrammableTransaction& program, bool decode_transfers)
        : block_(program), decode_transfers_(decode_transfers), covered_(program.commands.size())
    {
    }

    CommandFields render(const SuiAddress& sender, const SuiAddress& gas_owner) &&
    {
        for_each_command(block_, sender, gas_owner, [this](const VisualizerContext& context) { show(context); });
        // Read only after the whole walk, since a card made for a later command can still cover an
        // earlier one.
        for (std::size_t place = 0; place < covered_.size(); ++place) {
            if (!covered_[place])
                fields_.uncovered.push_back(place);
        }
        // Each shown call overwrites the summary, so it fits only if there was exactly one. With
        // two calls the count is 2 and the second call's title is dropped; a transfer row, even
        // one that reports a failure, drops it too.
        if (shown_calls_ != 1 || !fields_.transfers.empty())
            fields_.summary.reset();
        return std::move(fields_);
    }

private:
    void show(const VisualizerContext& context)
    {
        const auto& command = block_.commands()[context.command_index];
        if (const auto* call = std::get_if<SuiProgrammableMoveCall>(&command))
            return show_call(context, *call);
        if (std::holds_alternative<TransferObjects>(command))
            return show_transfer(context);
        // Splits, merges and lists need no rows of their own: their coins and objects are shown where they are used.
        covered_[context.command_index] =
            !std::holds_alternative<Publish>(command) && !std::holds_alternative<Upgrade>(command);
        if (auto merge = visualize_lost_merge(context))
            fields_.others.push_back(*std::move(merge));
    }

    void show_transfer(const VisualizerContext& context)
    {
        // With transfers switched off the flag stays as it is, so the command is reported as
        // uncovered unless some card lists it.
        if (!decode_transfers_)
            return;
        log_handling(block_.commands()[context.command_index], VisualizerKind::Payments, "Native Transfer");
        // Set before decoding: a transfer that can't be read gets rows that say so, and so isn't
        // uncovered.
        covered_[context.command_index] = true;
        auto cards = visualize_transfers(context);
        if (!cards) {
            const auto& transfer = std::get<TransferObjects>(block_.commands()[context.command_index]);
            return add_unread(context, "Transfer Command", cards.error(), transfer.objects, fields_.transfers);
        }
        for (auto& card : *cards)
            add(fields_.transfers, std::move(card));
    }

    void show_call(const VisualizerContext& context, const SuiProgrammableMoveCall& call)
    {
        const auto found = find_call(call);
        if (!found)
            return;
        const auto& [protocol, known] = *found;
        log_handling(block_.commands()[context.command_index], protocol.kind, protocol.name);
        covered_[context.command_index] = true;
        // A known call has either a CallCard, which the shared function renders, or a function of
        // its own. The shared one needs its namespace spelled out because the member show hides
        // it.
        const auto* card = std::get_if<CallCard>(&known.shown);
        auto result =
            card != nullptr ? quorvant_sui::show(context, call, *card) : std::get<Show*>(known.shown)(context, call);
        if (!result) {
            const auto label = fmt::format("{} {}::{}", protocol.name, known.module, known.function);
            return add_unread(context, label, result.error(), call.arguments, fields_.others);
        }
        ++shown_calls_;
        // Taken out first, because the result itself is given up on the next line.
        fields_.summary = std::move(result->summary);
        add(fields_.others, *std::move(result));
    }

    // Adds rows for a known command that can't be shown or proven: the reason, and what the command takes.
    static void add_unread(const VisualizerContext& context, const std::string& label,
                           const quorvant::QuorvantError& error, const SuiArguments& taken,
                           std::vector<AnnotatedPayloadField>& fields)
    {
        // One row gives the reason and one more follows for each text from describe_taken, so two
        // texts make three rows.
        fields.push_back(unread(label, error.message()));
        for (const auto& text : describe_taken(context, taken))
            fields.push_back(unread(label + " Takes", text));
    }

    void add(std::vector<AnnotatedPayloadField>& fields, VisualizeResult&& result)
    {
        // A card may speak for other commands too. Places index covered_ unchecked, so they must
        // lie within the program.
        for (const auto place : result.covered)
            covered_[place] = true;
        fields.push_back(std::move(result.field));
    }

    ptb::Block block_;
    bool decode_transfers_;
    std::vector<bool> covered_;
    std::size_t shown_calls_ = 0;
    CommandFields fields_;
};

quorvant::Result<SignablePayloadField> show_details(const TransactionDataV1& transaction)
{
    const auto type = create_text_field("Transaction Type", titles[transaction.kind.index()]);
    const auto budget = std::to_string(transaction.gas.budget);
    const auto budget_row = TRY(create_amount_field("Gas Budget", budget, "MIST"));
    auto price_row = TRY(create_amount_field("Gas Price", std::to_string(transaction.gas.price), "MIST"));

    quorvant::SignablePayloadFieldPreviewLayout preview{
        "Transaction Details", fmt::format("Gas: {} MIST", budget), {}, {}};
    // Type and budget are copied into both views; the price goes into the expanded one alone and
    // can be moved.
    preview.condensed = {{type, budget_row}};
    preview.expanded = {{type, create_address_field("Gas Owner", base::prefixed_hex(transaction.gas.owner)), budget_row,
                         std::move(price_row), create_raw_data_field(encode(transaction))}};
    return create_preview_layout_field("Transaction Details", "Transaction Details", std::move(preview));
}

quorvant::Result<void> add_commands(quorvant::ConversionResult& result, const TransactionDataV1& transaction,
                                    const quorvant::QuorvantOptions& options)
{
    const auto* program = programmable(transaction.kind);
    if (program == nullptr)
        return {};
    // Comes before rendering, so that a program over the limits is refused before any card is
    // built.
    if (const auto within_limits = check_limits(*program, transaction.gas); !within_limits)
        return refuse(within_limits.error());

    auto commands =
        CommandRenderer(*program, options.decode_transfers).render(transaction.sender, transaction.gas.owner);
    auto& payload = result.payload;
    std::ranges::move(commands.transfers, std::back_inserter(payload.fields));
    std::ranges::move(commands.others, std::back_inserter(payload.fields));
    result.uncovered_commands = std::move(commands.uncovered);
    if (commands.summary) {
        payload.title = std::move(commands.summary->title);
        payload.subtitle = std::move(commands.summary->subtitle);
    }
    return {};
}

std::optional<base::Bytes> write_intermediate_output(const TransactionDataV1& transaction)
{
    // A failure costs only this extra output: it is logged and the payload is still returned.
    // Kinds other than ProgrammableTransaction end up here, as build_intermediate_output refuses
    // them.
    const auto output = build_intermediate_output(transaction);
    if (output)
        return base::packed::write(*output, base::packed::borsh);
    base::log::write(base::log::Level::Warn, "Failed to build Sui intermediate output: " + output.error().message());
    return std::nullopt;
}

} // namespace

quorvant::Result<quorvant::ConversionResult>
SuiQuorvantConverter::to_quorvant_payload(const SuiTransactionWrapper& wrapper,
                                          const quorvant::QuorvantOptions& options) const
{
    const auto& transaction = wrapper.transaction;
    TRY(check_supported(transaction));
    quorvant::ConversionResult result{
        {0, std::string(titles[transaction.kind.index()]), {}, {create_text_field("Network", "Sui Network")}, "Sui"},
        {}};
    TRY(add_commands(result, transaction, options));
    result.payload.fields.push_back(TRY(show_details(transaction)));
    if (options.include_intermediate_output)
        result.intermediate_output = write_intermediate_output(transaction);
    // Has to follow add_commands for the caller's name to win. The subtitle goes as well, since it
    // belonged to the title that was replaced.
    if (options.transaction_name) {
        result.payload.title = *options.transaction_name;
        result.payload.subtitle.reset();
    }
    return result;
}

} // namespace quorvant_sui
