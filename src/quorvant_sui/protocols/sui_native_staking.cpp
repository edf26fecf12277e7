/*
 * Turns the two staking calls of the Sui system package into preview fields for a person who is
 * about to sign. Adding stake needs tracing: the validator has to lead back to an unmodified
 * transaction input, and the coin to a known amount, while the payers are looked up from the same
 * coin argument. What can't be traced is shown as unavailable instead of failing the whole
 * preview. Withdrawing reads nothing from the call and shows just the sender.
 */
#include "quorvant/field_builders.h"
#include "quorvant_sui/inputs.h"
#include "quorvant_sui/protocol.h"

#include <fmt/format.h>

namespace quorvant_sui::protocols
{
namespace
{

using namespace quorvant::field_builders;

constexpr std::string_view not_available = "N/A";

// Gives the validator as prefixed hex, or nothing if it can't be proved. The reason for a failure
// is dropped here, because the caller shows a placeholder in every such case.
std::optional<std::string> read_validator(const VisualizerContext& context, const SuiProgrammableMoveCall& call)
{
    // `back()` on an empty list is undefined, so this check has to come first.
    if (call.arguments.empty())
        return std::nullopt;
    const auto& argument = call.arguments.back();
    const auto* input = context.block.input(argument);
    // `input` is null for an argument that is the result of a command. An input still has to be
    // checked for earlier commands that may have changed it, or the address shown could differ
    // from the one used.
    if (input == nullptr ||
        !ptb::ensure_unmodified_before(context.block, argument, context.command_index, "validator", copies_numbers))
        return std::nullopt;
    const auto address = pure_address(*input);
    return address ? std::optional(base::prefixed_hex(*address)) : std::nullopt;
}

// The stake is argument 1. A call with fewer than two arguments and a coin that can't be traced
// both give a default CoinSource, not an error.
CoinSource trace_stake(const VisualizerContext& context, const SuiProgrammableMoveCall& call)
{
    if (call.arguments.size() < 2)
        return {};
    return trace_coin(context.block, call.arguments[1], context.command_index).value_or(CoinSource());
}

quorvant::Result<VisualizeResult> request_add_stake(const VisualizerContext& context,
                                                    const SuiProgrammableMoveCall& call)
{
    const auto validator = read_validator(context, call);
    auto source = trace_stake(context, call);
    // Copied out now, because `source` is partly moved from in the return statement.
    const auto stake = source.units;
    const auto payers = context.payers.of(call.arguments.size() < 2 ? SuiArguments() : SuiArguments{call.arguments[1]});

    const auto title = stake ? fmt::format("Stake: {} MIST", *stake) : "Stake Command";
    // An unknown stake becomes an unresolved field, but an error from building the amount field
    // ends the function through TRY. The number stays in MIST: 1000000000 is shown as that, not as
    // 1 SUI.
    const auto amount =
        stake ? TRY(create_amount_field("Amount", std::to_string(*stake), "MIST")) : unresolved("Amount", "N/A MIST");
    quorvant::SignablePayloadFieldPreviewLayout preview{
        title,
        fmt::format("{} to validator {}", from(payers),
                    truncate_address(validator.value_or(std::string(not_available)))),
        {},
        {}};
    preview.condensed.emplace().fields.push_back(amount);
    auto& rows = preview.expanded.emplace().fields;
    for (const auto& payer : payers)
        rows.push_back(create_address_field("From", base::prefixed_hex(payer)));
    // Only the last payer is compared. With payers {A} and sender B, a "Stake Owner" row for B is
    // added; with payers {B} there is none. `back()` relies on the list having at least one payer.
    if (payers.back() != context.sender)
        rows.push_back(create_address_field("Stake Owner", base::prefixed_hex(context.sender)));
    rows.push_back(validator ? create_address_field("Validator", *validator) : unread("Validator", not_available));
    rows.push_back(amount);
    // `rows` refers into `preview`, so every row must be added before this move. The traced calls
    // go along with the field.
    return VisualizeResult{create_preview_layout_field("Stake Command", title, std::move(preview)),
                           std::move(source.calls)};
}

quorvant::Result<VisualizeResult> request_withdraw_stake(const VisualizerContext& context,
                                                         const SuiProgrammableMoveCall&)
{
    const auto sender = create_address_field("From", base::prefixed_hex(context.sender));
    quorvant::SignablePayloadFieldPreviewLayout preview{"Withdraw Stake", from({context.sender}), {}, {}};
    preview.condensed.emplace().fields.push_back(sender);
    preview.expanded.emplace().fields.push_back(sender);
    // Unlike the result for adding stake, this one names no other calls, since nothing was traced.
    return VisualizeResult{create_preview_layout_field("Withdraw Command", "Withdraw Stake", std::move(preview))};
}

constexpr SuiAddress packages[] = {sui_system};

// These entries hold functions in place of cards, because their text depends on tracing.
constexpr KnownCall calls[] = {
    {"sui_system", "request_add_stake", request_add_stake},
    {"sui_system", "request_withdraw_stake", request_withdraw_stake},
};

} // namespace
} // namespace quorvant_sui::protocols

constinit const quorvant_sui::Protocol quorvant_sui::protocols::sui_native_staking{
    VisualizerKind::StakingPools, "Sui Native Staking", packages, calls};
