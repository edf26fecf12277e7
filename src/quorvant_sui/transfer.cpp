/*
 * Makes the cards for commands that move coins and objects to other owners. For a TransferObjects
 * command it first settles the recipient, then follows each object back to its source with
 * trace_coin and describes it as SUI, as another coin or as an object of unknown type, whichever
 * the source allows. A MergeCoins command gets a card only if value leaves its owner by it. Both
 * take the owners of the values from context.payers, which must stand at the command in question.
 */
#include "quorvant_sui/transfer.h"

#include "quorvant/field_builders.h"
#include "quorvant_sui/coin.h"
#include "quorvant_sui/inputs.h"
#include "quorvant_sui/protocol.h"

#include <algorithm>

#include <fmt/format.h>
#include <fmt/ranges.h>

namespace quorvant_sui
{
namespace
{

using namespace quorvant::field_builders;
using quorvant::QuorvantError;

quorvant::Result<SuiAddress> read_recipient(const VisualizerContext& context, const SuiArgument& recipient)
{
    TRY(parse_numeric_argument(recipient));
    // get_if takes a null pointer as well, so an argument without an input and an input that is an
    // object end in the same error.
    const auto* pure = std::get_if<Pure>(context.block.input(recipient));
    if (pure == nullptr)
        return ptb::missing("Receiver input not found");
    // An earlier command can borrow the input mutably and write to it. The bytes in the
    // transaction would then not be the address that the objects go to.
    TRY(ptb::ensure_unmodified_before(context.block, recipient, context.command_index, "recipient", copies_numbers));
    // Nothing is padded or cut: 31 or 33 bytes are refused, and the message names the length
    // found.
    const auto address = base::exact<32>(pure->bytes);
    if (!address)
        return quorvant::refuse(QuorvantError::Kind::ConversionError,
                                fmt::format("Expected 32 bytes, got {} bytes", pure->bytes.size()));
    return *address;
}

// What is sent, and how much of it, as the card's rows, title and summary have it.
struct Asset {
    std::string description;
    std::string title = "Transfer Command";
    std::string amount = "N/A";
    // Starts as unresolved, so that a description which finds no amount leaves a row that says so.
    quorvant::AnnotatedPayloadField amount_row = unresolved("Amount");
};

quorvant::Result<Asset> describe_sui(const SuiArgument& object, const CoinSource& source)
{
    // "N/A MIST" remains only if the amount is unknown; otherwise the next branch replaces it and
    // returns.
    Asset asset{.description = "Sui", .amount = "N/A MIST"};
    if (source.units) {
        const auto digits = std::to_string(*source.units);
        asset.amount = digits + " MIST";
        asset.title = fmt::format("Transfer: {} ({})", asset.amount, coin_amount(*source.units, sui_type).text());
        asset.amount_row = TRY(create_amount_field("Amount", digits, "MIST"));
        return asset;
    }
    // With a known amount the function has returned by now. The gas coin as a whole has none,
    // since what is left in it depends on the gas used; a part split off it is another argument
    // and doesn't count as "all".
    const bool is_all = std::holds_alternative<GasCoin>(object);
    asset.amount_row = unresolved("Amount", is_all ? "N/A MIST: all that is left in the gas coin" : asset.amount);
    return asset;
}

// A coin whose type the transaction names.
quorvant::Result<Asset> describe_coin(const CoinSource& source)
{
    // coin_type is read without a check here and below. visualize_transfer_command takes this path
    // only if it has a value.
    Asset asset{.description = "Coin: " + *source.coin_type};
    if (source.units) {
        const auto amount = coin_amount(*source.units, *source.coin_type);
        asset.amount = amount.text();
        asset.title = "Transfer: " + asset.amount;
        asset.amount_row = TRY(amount_field("Amount", amount));
    }
    return asset;
}

// An object of which nothing but its id is known. A part that was split off it is a coin.
quorvant::Result<Asset> describe_object(const VisualizerContext& context, const CoinSource& source)
{
    const auto* object = context.block.object_input(source.root);
    // An Input that isn't an object can't be transferred, which is an error. Any other root, such
    // as the result of a command, merely has no id to show and goes on as "Unknown".
    if (object == nullptr && std::holds_alternative<Input>(source.root))
        return ptb::missing("Input not found");
    const auto id = object != nullptr ? base::hex(object_id(*object)) : "Unknown";
    Asset asset{.description = "Object ID: " + id};
    if (source.units) {
        // Without the type the number of decimals is unknown too, so the bare units are shown: 500
        // becomes "500 Unknown". The row is marked Partial for that reason.
        const auto digits = std::to_string(*source.units);
        asset.amount = digits + " Unknown";
        asset.title = fmt::format("Transfer: {} {}", digits, id);
        asset.amount_row =
            quorvant::marked(quorvant::Completeness::Partial, TRY(create_amount_field("Amount", digits, "Unknown")));
    }
    return asset;
}

quorvant::Result<VisualizeResult> visualize_transfer_command(const VisualizerContext& context,
                                                             const SuiAddress& recipient, const SuiArgument& object)
{
    auto source = TRY(trace_coin(context.block, object, context.command_index));
    // The order matters: SUI has a coin_type as well and would fall into the second case. An empty
    // coin_type is unequal to sui_type and ends in the third.
    auto asset = TRY(source.coin_type == sui_type ? describe_sui(object, source)
                     : source.coin_type           ? describe_coin(source)
                                                  : describe_object(context, source));
    const auto payers = context.payers.of({object});
    const auto to = base::prefixed_hex(recipient);

    // Only the title is moved out. The summary and the rows below still need the other parts of
    // the asset.
    Card card{.label = "Transfer Command", .title = std::move(asset.title)};
    card.subtitle = fmt::format("{} to {}", from(payers), truncate_address(to));
    // Turns the subtitle into the end of a sentence by replacing its first letter: "From
    // 0x12ab...89ef to ..." becomes "from 0x12ab...89ef to ...". This needs at least one payer,
    // because the text of from begins with "From" only then.
    card.summary = fmt::format("Transfer {} f{}", asset.amount, card.subtitle.substr(1));
    card.rows.push_back(create_text_field("Asset Object ID", asset.description));
    for (const auto& payer : payers)
        card.rows.push_back(create_address_field("From", base::prefixed_hex(payer)));
    card.rows.push_back(create_address_field("To", to));
    card.rows.push_back(std::move(asset.amount_row));
    return VisualizeResult{make_card(std::move(card)), std::move(source.calls)};
}

// The coin that others are merged into, if it is still there after the transaction, and its owner.
struct MergeTarget {
    std::optional<SuiAddress> owner; // none for a shared object, which anybody may split
    SuiAddress address;              // of the coin, or of the account whose gas coin it is
    std::string name;
    std::string_view description;
};

// Finds nothing if the destination is neither the gas coin nor an object input, as with a coin
// that a command of this transaction made. There is no merge card then.
std::optional<MergeTarget> find_target(const VisualizerContext& context, const SuiArgument& coin)
{
    // The gas coin has no id of its own among the arguments, so the account stands in for it.
    if (std::holds_alternative<GasCoin>(coin))
        return MergeTarget{context.gas_owner, context.gas_owner, "Gas owner", "the gas coin of another account"};
    const auto* object = context.block.object_input(coin);
    if (object == nullptr)
        return std::nullopt;
    // The empty owner is unequal to each giver, so a merge into a shared object counts as lost
    // even for the sender's own coins.
    if (std::holds_alternative<SharedObject>(*object))
        return MergeTarget{{}, object_id(*object), "Shared object", "a shared object, which anybody may empty"};
    // Owned inputs have to belong to the sender. A sponsor brings in only the gas coins.
    return MergeTarget{context.sender, object_id(*object), "Coin of the sender", "a coin of the sender"};
}

} // namespace

quorvant::Result<std::vector<VisualizeResult>> visualize_transfers(const VisualizerContext& context)
{
    // std::get throws for any other kind of command, so the caller has to pick the transfers.
    // visualize_lost_merge, in contrast, accepts each kind.
    const auto& transfer = std::get<TransferObjects>(context.block.commands()[context.command_index]);
    const auto recipient = TRY(read_recipient(context, transfer.recipient));
    std::vector<VisualizeResult> cards;
    // The first object that fails discards the cards made before it: the result is all the cards
    // or an error.
    for (const auto& object : transfer.objects)
        cards.push_back(TRY(visualize_transfer_command(context, recipient, object)));
    return cards;
}

std::optional<quorvant::AnnotatedPayloadField> visualize_lost_merge(const VisualizerContext& context)
{
    const auto* merge = std::get_if<MergeCoins>(&context.block.commands()[context.command_index]);
    const auto target = merge != nullptr ? find_target(context, merge->destination) : std::nullopt;
    if (!target)
        return std::nullopt;
    const auto givers = context.payers.of(merge->sources);
    const auto keeps_them = [&](const SuiAddress& giver) { return giver == target->owner; };
    // One giver other than the owner is enough for a card. If the sender pays the gas and merges
    // own coins into the gas coin, giver and owner are equal and there is none; with a sponsor
    // they differ. Without givers all_of is true, which gives no card either.
    if (std::ranges::all_of(givers, keeps_them))
        return std::nullopt;

    const auto title = fmt::format("Coins are given away: they are merged into {}", target->description);
    Card card{.label = "Merge Command", .title = title, .subtitle = from(givers), .summary = title};
    // Names all givers, including one who owns the target too.
    for (const auto& giver : givers)
        card.rows.push_back(create_address_field("From", base::prefixed_hex(giver)));
    card.rows.push_back(create_address_field("Destination", base::prefixed_hex(target->address), target->name));
    std::vector<std::string> coins;
    for (const auto& source : merge->sources)
        coins.push_back(context.describer.describe_coin(source, context.command_index).text);
    card.rows.push_back(create_text_field("Merged Coins", fmt::format("{}", fmt::join(coins, "; "))));
    return quorvant::marked(quorvant::Completeness::Undecoded, make_card(std::move(card)));
}

} // namespace quorvant_sui
