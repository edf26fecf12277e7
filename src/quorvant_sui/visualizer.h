#pragma once

#include "quorvant/errors.h"
#include "quorvant/payload.h"
#include "quorvant_sui/coin_source.h"
#include "quorvant_sui/describe.h"
#include "quorvant_sui/ptb.h"

#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// What every renderer of a command is given, and what it returns.
namespace quorvant_sui
{

struct VisualizerContext {
    const SuiAddress& sender;
    const SuiAddress& gas_owner;
    const ptb::Block& block;
    const Payers& payers; // as of the command to render
    Describer& describer; // one for the whole transaction, because it bounds its work
    std::size_t command_index;
};

// Calls `use` for each command in turn. The context tells whose money each value holds at that point.
void for_each_command(const ptb::Block& block, const SuiAddress& sender, const SuiAddress& gas_owner,
                      const std::function<void(const VisualizerContext&)>& use);

// What one command says about the whole transaction, when it is all that the transaction does.
struct TransactionSummary {
    std::string title;
    std::optional<std::string> subtitle = {};
};

struct VisualizeResult {
    quorvant::AnnotatedPayloadField field;
    std::vector<std::size_t> covered = {}; // the other commands that the field speaks of
    std::optional<TransactionSummary> summary = {};
};

// What stands on a card: the title, one line that sums it up, and the rows.
struct Card {
    std::string label;
    std::string title;
    std::string subtitle = {};
    std::string summary = {};
    std::vector<quorvant::AnnotatedPayloadField> rows = {};
};
quorvant::AnnotatedPayloadField make_card(Card card);

// "From 0x1234...abcd", with the gas owner where their money goes as well.
std::string from(const std::vector<SuiAddress>& payers);

// Adds rows for the gas owner and all that they hand over, if they aren't the sender. They may lose all of it, because
// a call gives the sender what it doesn't need.
void add_gas_owner(std::vector<quorvant::AnnotatedPayloadField>& rows, const VisualizerContext& context,
                   const SuiArguments& arguments);

// The coins and other objects that a command takes of somebody, each with its owner.
std::vector<std::string> describe_taken(const VisualizerContext& context, const SuiArguments& arguments);

// "N/A", or another text for what only the network decides.
quorvant::AnnotatedPayloadField unresolved(std::string_view label, std::string_view text = "N/A");

// A row for a part of the transaction that can't be put into words.
quorvant::AnnotatedPayloadField unread(std::string_view label, std::string_view text);

// An address, and whether it is the signer's own.
quorvant::AnnotatedPayloadField recipient_field(const SuiAddress& signer, std::string_view label,
                                                const SuiAddress& recipient);

} // namespace quorvant_sui
