/*
 * Walks through the commands of a transaction and supplies the pieces that their cards are built
 * from. for_each_command hands out a context for each command in turn and brings the record of
 * payers up to date in between, so the answers about owners fit the moment before the command
 * runs. The other functions take that context to name who pays and what is taken, or put texts
 * into fields. Where a coin can't be traced, they say so in the card instead of failing.
 */
#include "quorvant_sui/visualizer.h"

#include "quorvant/field_builders.h"
#include "quorvant_sui/coin.h"

#include <ranges>
#include <set>
#include <utility>

#include <fmt/format.h>
#include <fmt/ranges.h>

namespace quorvant_sui
{

using namespace quorvant::field_builders;

namespace
{

// The values, each of them once, with the elements of a list in place of the list. Only the first command that uses a
// list gets its elements, so that a long list isn't written out for every use.
SuiArguments with_elements(const VisualizerContext& context, const SuiArguments& arguments)
{
    SuiArguments values;
    std::set<SuiArgument> seen;
    for (const auto& argument : arguments) {
        // Brings different spellings of one value into one form; otherwise the set would let the
        // value through twice.
        const auto value = ptb::canonical(argument);
        if (!seen.insert(value).second)
            continue;
        const auto* result = std::get_if<NestedResult>(&value);
        // The comparison with command_index comes first because it keeps the index into commands()
        // within range. The value is used by the present command, so uses has a first entry. A
        // list made by command 2 and used by 4 and 6 is replaced by its elements at 4 and stays a
        // single value at 6.
        const auto* list = result != nullptr && result->command < context.command_index &&
                                   context.block.uses(value).front().command == context.command_index
                               ? std::get_if<MakeMoveVec>(&context.block.commands()[result->command])
                               : nullptr;
        if (list == nullptr)
            values.push_back(value);
        else
            values.insert(values.end(), list->elements.begin(), list->elements.end());
    }
    return values;
}

} // namespace

void for_each_command(const ptb::Block& block, const SuiAddress& sender, const SuiAddress& gas_owner,
                      const std::function<void(const VisualizerContext&)>& use)
{
    Payers payers(block, sender, gas_owner);
    Describer describer(block);
    for (std::size_t place = 0; place < block.commands().size(); ++place) {
        use({sender, gas_owner, block, payers, describer, place});
        // Must come after use: the callback has to see who owned the values before this command,
        // not after it. The commands can't be skipped or reordered either, since each step builds
        // on the one before.
        payers.pass(place);
    }
}

quorvant::AnnotatedPayloadField make_card(Card card)
{
    // The title is copied because the field below needs it again. The subtitle isn't used any more
    // and can be moved.
    quorvant::SignablePayloadFieldPreviewLayout preview{card.title, std::move(card.subtitle), {}, {}};
    // The condensed view has the summary as its only field; the rows go to the expanded one.
    preview.condensed.emplace().fields.push_back(create_text_field("Summary", card.summary));
    preview.expanded = {std::move(card.rows)};
    return create_preview_layout_field(card.label, card.title, std::move(preview));
}

std::string from(const std::vector<SuiAddress>& payers)
{
    std::string text;
    // The text is empty only for the first payer, which selects "From". Two payers give "From
    // 0x12ab...89ef and 0x34cd...67ab", and none gives an empty text.
    for (const auto& payer : payers)
        text.append(text.empty() ? "From " : " and ").append(truncate_address(base::prefixed_hex(payer)));
    return text;
}

void add_gas_owner(std::vector<quorvant::AnnotatedPayloadField>& rows, const VisualizerContext& context,
                   const SuiArguments& arguments)
{
    // Looks at the last account only. This relies on payers.of naming at least one account and
    // putting the gas owner behind the sender, so that coins of both count as the gas owner's too.
    const auto is_theirs = [&](const SuiArguments& values) {
        return context.payers.of(values).back() != context.sender;
    };
    if (!is_theirs(arguments))
        return;
    rows.push_back(create_address_field("Paid By", base::prefixed_hex(context.gas_owner), "Gas owner"));
    for (const auto& argument : arguments) {
        // The sender's own arguments get no row, since the amounts stand under "Paid By" and would
        // be taken for the gas owner's.
        if (!is_theirs({argument}))
            continue;
        // A failed trace isn't passed on to the caller. It gives an unresolved row, as does a
        // source without an amount or a type.
        const auto source = trace_coin(context.block, argument, context.command_index);
        rows.push_back(source && source->units && source->coin_type
                           ? *amount_field("Paid Amount", coin_amount(*source->units, *source->coin_type))
                           : unresolved("Paid Amount"));
    }
}

std::vector<std::string> describe_taken(const VisualizerContext& context, const SuiArguments& arguments)
{
    std::vector<std::string> texts;
    for (const auto& value : with_elements(context, arguments)) {
        if (!context.payers.has_owner(value))
            continue;
        const auto source = trace_coin(context.block, value, context.command_index);
        // An amount needs both the units and the type, which sets the decimals. If either is
        // missing, the describer's text takes its place, and the owners are named in both cases.
        texts.push_back(
            fmt::format("{}, owned by {}",
                        source && source->units && source->coin_type
                            ? coin_amount(*source->units, *source->coin_type).text()
                            : context.describer.describe_coin(value, context.command_index).text,
                        fmt::join(context.payers.of({value}) | std::views::transform(base::prefixed_hex), " and ")));
    }
    return texts;
}

quorvant::AnnotatedPayloadField unresolved(std::string_view label, std::string_view text)
{
    return quorvant::marked(quorvant::Completeness::Partial, create_text_field(label, text));
}

quorvant::AnnotatedPayloadField unread(std::string_view label, std::string_view text)
{
    return quorvant::marked(quorvant::Completeness::Undecoded, create_text_field(label, text));
}

quorvant::AnnotatedPayloadField recipient_field(const SuiAddress& signer, std::string_view label,
                                                const SuiAddress& recipient)
{
    // Compares all 32 bytes, so an address that only shares its first and last digits with the
    // signer's is still called a different one.
    return create_address_field(label, base::prefixed_hex(recipient),
                                recipient == signer ? "Signer's address" : "Not the signer's address");
}

} // namespace quorvant_sui
