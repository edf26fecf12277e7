#include "quorvant_sui/visualizer.h"

#include "quorvant/field_builders.h"
#include "quorvant_sui/coin.h"

#include <utility>

namespace quorvant_sui
{

using namespace quorvant::field_builders;

quorvant::AnnotatedPayloadField make_card(Card card)
{
    quorvant::SignablePayloadFieldPreviewLayout preview{card.title, std::move(card.subtitle), {}, {}};
    preview.condensed.emplace().fields.push_back(create_text_field("Summary", card.summary));
    preview.expanded = {std::move(card.rows)};
    return create_preview_layout_field(card.label, card.title, std::move(preview));
}

std::string from(const std::vector<SuiAddress>& payers)
{
    std::string text;
    for (const auto& payer : payers)
        text.append(text.empty() ? "From " : " and ").append(truncate_address(base::prefixed_hex(payer)));
    return text;
}

void add_gas_owner(std::vector<quorvant::AnnotatedPayloadField>& rows, const VisualizerContext& context,
                   const SuiArguments& arguments)
{
    const auto is_theirs = [&](const SuiArguments& values) {
        return context.payers.of(values).back() != context.sender;
    };
    if (!is_theirs(arguments))
        return;
    rows.push_back(create_address_field("Paid By", base::prefixed_hex(context.gas_owner), "Gas owner"));
    for (const auto& argument : arguments) {
        if (!is_theirs({argument}))
            continue;
        const auto source = trace_coin(context.block, argument, context.command_index);
        rows.push_back(source && source->units && source->coin_type
                           ? *amount_field("Paid Amount", coin_amount(*source->units, *source->coin_type))
                           : unresolved("Paid Amount"));
    }
}

quorvant::AnnotatedPayloadField unresolved(std::string_view label, std::string_view text)
{
    return quorvant::marked(quorvant::Completeness::Undecoded, create_text_field(label, text));
}

quorvant::AnnotatedPayloadField recipient_field(const SuiAddress& signer, std::string_view label,
                                                const SuiAddress& recipient)
{
    return create_address_field(label, base::prefixed_hex(recipient),
                                recipient == signer ? "Signer's address" : "Not the signer's address");
}

} // namespace quorvant_sui
