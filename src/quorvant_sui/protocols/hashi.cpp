/*
 * Turns three calls of the Hashi bridge (deposit, withdrawal request and withdrawal cancellation)
 * into what a signer sees. The call table picks an instance of show, which runs the matching
 * handler. The handler has the arguments resolved into plain values and fills a View, and show
 * adds the signer and bridge rows and builds the preview. A View also names the other commands it
 * accounts for and says whether the transaction does nothing else; only then does its summary
 * become that of the whole transaction.
 */
#include "base/decimal.h"
#include "quorvant/field_builders.h"
#include "quorvant_sui/inputs.h"
#include "quorvant_sui/protocol.h"
#include "quorvant_sui/protocols/hashi_resolution.h"

#include <algorithm>
#include <array>
#include <iterator>
#include <utility>

#include <fmt/format.h>

namespace quorvant_sui::protocols
{
namespace
{

using namespace quorvant::field_builders;
using quorvant::AnnotatedPayloadField;

struct Networks {
    std::string_view sui;
    std::string_view bitcoin;
};

// The two flags are read separately, so a deployment may pair either Sui network with either
// Bitcoin network.
Networks networks(const HashiDeployment& deployment)
{
    return {deployment.is_sui_testnet ? "Sui Testnet" : "Sui",
            deployment.is_bitcoin_testnet ? "Bitcoin Signet" : "Bitcoin"};
}

std::string format_btc(std::uint64_t satoshis)
{
    // Eight decimals, as one bitcoin is 100,000,000 satoshis: 150000000 becomes 1.50000000 and
    // then 1.5.
    return base::trim_zeros(base::fixed_point(std::to_string(satoshis), 8));
}

// What one call of the bridge shows.
struct View {
    std::string_view label;
    TransactionSummary summary = {};
    std::vector<AnnotatedPayloadField> fields = {};  // what the signer must check
    std::vector<AnnotatedPayloadField> details = {}; // what stands below it
    std::vector<std::size_t> commands = {};          // the others that the view speaks of
    bool is_alone = false;                           // the transaction does nothing else
};

std::vector<AnnotatedPayloadField> detail_fields(std::uint64_t satoshis, std::string_view source_network)
{
    // Repeats the amount in whole satoshis, so the signer can compare it with the raw argument.
    // The text comes from std::to_string and is plain digits, which is why the field is
    // dereferenced without a check.
    return {*create_amount_field("Amount (sats)", std::to_string(satoshis), "sats"),
            create_text_field("Source Network", source_network)};
}

// Tells whether all other commands only prepare the bridge's call, with the sender's own money. Only then does that
// call give the whole transaction its title.
class PlainSetup
{
public:
    PlainSetup(const VisualizerContext& context, const HashiDeployment& deployment)
        : context_(context), deployment_(deployment)
    {
    }

    // One command that isn't plain setup is enough for false. The view is still shown then, but
    // without giving the transaction its summary.
    bool covers_all_others() const
    {
        const auto& commands = context_.block.commands();
        for (std::size_t place = 0; place < commands.size(); ++place) {
            if (place != context_.command_index && !is_setup(commands[place]))
                return false;
        }
        return true;
    }

private:
    // Splits and merges count when the coin they work on passes is_own_coin. Command kinds that
    // aren't named here, such as TransferObjects, are never setup, since they can move something
    // the view doesn't mention.
    bool is_setup(const SuiCommand& command) const
    {
        if (const auto* split = std::get_if<SplitCoins>(&command))
            return is_own_coin(split->coin);
        if (const auto* merge = std::get_if<MergeCoins>(&command))
            return is_own_coin(merge->destination);
        const auto* call = std::get_if<SuiProgrammableMoveCall>(&command);
        return call != nullptr && is_setup(*call);
    }

    bool is_setup(const SuiProgrammableMoveCall& call) const
    {
        // These need no look at their arguments: they build the deposit's description or turn a
        // coin into a balance, and send nothing to an address.
        if (is_utxo_call(deployment_, call) || ptb::is_coin_call(call, "into_balance"))
            return true;
        if (!ptb::is_balance_or_coin_call(call))
            return false;
        // Redeeming must draw on the sender's own address balance. A withdrawal from a sponsor
        // would spend somebody else's money.
        if (call.function.text == "redeem_funds")
            return !call.arguments.empty() && draws_on_sender(call.arguments[0]);
        // Sending funds is setup only when they go back to the sender, as with change left over
        // from a split. Other balance and coin functions end here as false.
        return call.function.text == "send_funds" && call.arguments.size() >= 2 && is_sender(call.arguments[1]);
    }

    bool is_own_coin(const SuiArgument& coin) const
    {
        // Accepts the result of an earlier command, which covers_all_others judges in its own
        // turn, or an object input that is owned. A shared object fails.
        const auto* object = context_.block.object_input(coin);
        return std::holds_alternative<NestedResult>(ptb::canonical(coin)) ||
               (object != nullptr && std::holds_alternative<OwnedObject>(*object));
    }

    bool draws_on_sender(const SuiArgument& argument) const
    {
        // std::get_if gives null for a null pointer, so an argument that isn't an input simply
        // fails the test.
        const auto* withdrawal = std::get_if<FundsWithdrawal>(context_.block.input(argument));
        return withdrawal != nullptr && std::holds_alternative<FundsWithdrawal::FromSender>(withdrawal->source);
    }

    bool is_sender(const SuiArgument& argument) const
    {
        const auto* input = context_.block.input(argument);
        // A value that can't be decoded as an address compares unequal to the sender, so errors
        // count as "not the sender".
        return input != nullptr && pure_address(*input) == context_.sender;
    }

    const VisualizerContext& context_;
    const HashiDeployment& deployment_;
};

quorvant::Result<View> handle_deposit(const VisualizerContext& context, const SuiArguments& arguments,
                                      const HashiDeployment& deployment)
{
    // Called first, so an argument that can't be traced fails the deposit before anything is
    // shown.
    auto utxo = TRY(resolve_utxo(context, arguments, deployment));
    const auto names = networks(deployment);
    const auto amount = format_btc(utxo.amount);

    View view{.label = "Hashi Deposit"};
    // Called declared because the figure is an argument of the transaction; nothing here compares
    // it with the Bitcoin output.
    view.fields = {*create_amount_field("Amount (declared)", amount, "BTC"),
                   create_text_field("Destination Network", names.sui)};
    // The recipient is optional in the call's data. Without one the title itself becomes a
    // warning, so the signer sees it even in the short form.
    if (utxo.recipient) {
        view.fields.push_back(recipient_field(context.sender, "Recipient Address", *utxo.recipient));
        view.summary = {fmt::format("Bridge BTC from {} to {} via Hashi", names.bitcoin, names.sui),
                        fmt::format("{} BTC to {}", amount, base::prefixed_hex(*utxo.recipient))};
    } else {
        view.fields.push_back(create_text_field("Recipient Address", "None: no hBTC will be credited"));
        view.summary = {fmt::format("Warning: Hashi deposit from {} credits no one", names.bitcoin),
                        fmt::format("{} BTC, no recipient", amount)};
    }
    view.details = detail_fields(utxo.amount, names.bitcoin);
    // Put first in the details, as txid:index, the usual way to name a Bitcoin output.
    view.details.insert(view.details.begin(),
                        create_text_field("Bitcoin Output", fmt::format("{}:{}", utxo.txid, utxo.output_index)));
    view.commands = std::move(utxo.commands);
    view.is_alone = PlainSetup(context, deployment).covers_all_others();
    return view;
}

quorvant::Result<View> handle_request_withdrawal(const VisualizerContext& context, const SuiArguments& arguments,
                                                 const HashiDeployment& deployment)
{
    auto withdrawal = TRY(resolve_withdrawal(context, arguments, deployment));
    const auto names = networks(deployment);
    const auto amount = format_btc(withdrawal.amount);

    View view{.label = "Hashi Withdrawal"};
    // The networks swap roles compared with a deposit: Sui is the source and Bitcoin the
    // destination.
    view.summary = {fmt::format("Bridge hBTC from {} to {} via Hashi", names.sui, names.bitcoin),
                    fmt::format("{} hBTC to {}", amount, withdrawal.bitcoin_address)};
    view.fields = {*create_amount_field("Amount", amount, "hBTC"),
                   create_text_field("Destination Network", names.bitcoin),
                   create_text_field("Recipient Address", withdrawal.bitcoin_address),
                   create_text_field("Bitcoin Miner Fee", "Deducted from the amount")};
    view.details = detail_fields(withdrawal.amount, names.sui);
    view.commands = std::move(withdrawal.commands);
    // The commands that prepare the balance must all pass as setup; for example, a split from an
    // owned coin followed by into_balance does.
    view.is_alone = PlainSetup(context, deployment).covers_all_others();
    return view;
}

quorvant::Result<View> handle_cancel_withdrawal(const VisualizerContext& context, const SuiArguments& arguments,
                                                const HashiDeployment& deployment)
{
    auto cancellation = TRY(resolve_cancellation(context, arguments, deployment));
    const auto names = networks(deployment);

    View view{.label = "Hashi Withdrawal Cancellation"};
    view.summary = {fmt::format("Cancel hBTC withdrawal on {} via Hashi", names.sui),
                    fmt::format("Refund hBTC to {}", base::prefixed_hex(cancellation.recipient))};
    view.fields = {create_text_field("Withdrawal Request", base::prefixed_hex(cancellation.request_id)),
                   recipient_field(context.sender, "Refund Recipient", cancellation.recipient),
                   create_text_field("Network", names.sui)};
    // Here the other commands come after the call and send the refund, so PlainSetup doesn't fit
    // and they are counted instead. The resolver lists two, so the block must have exactly three
    // commands. This must be read before the next line moves the list away.
    view.is_alone = context.block.commands().size() == cancellation.commands.size() + 1;
    view.commands = std::move(cancellation.commands);
    return view;
}

using Handler = quorvant::Result<View>(const VisualizerContext& context, const SuiArguments& arguments,
                                       const HashiDeployment& deployment);

// A view in its frame: who signs, and the bridge itself.
template<Handler* Handle>
quorvant::Result<VisualizeResult> show(const VisualizerContext& context, const SuiProgrammableMoveCall& call)
{
    const auto bridge = TRY(get_object_value(context.block, call.arguments, 0));
    // The lookup isn't checked for null: calls reach this function through the packages list
    // below, which is built from the same table that deployment_for searches.
    auto view = TRY(Handle(context, call.arguments, *deployment_for(call.package)));

    // A copy, because view.fields is moved into the short layout below while the full layout needs
    // the same rows first.
    auto rows = view.fields;
    rows.push_back(create_address_field("Signer", base::prefixed_hex(context.sender)));
    std::ranges::move(view.details, std::back_inserter(rows));
    rows.push_back(create_address_field("Bridge Object", base::prefixed_hex(bridge), "Hashi bridge"));
    rows.push_back(create_address_field("Bridge Package", base::prefixed_hex(call.package), "Hashi"));

    // A reference into view.summary, so the layout must be built before the summary is moved into
    // the result.
    const auto& title = view.summary.title;
    VisualizeResult result{
        create_preview_layout_field(view.label, title, {title, {}, {{std::move(view.fields)}}, {{std::move(rows)}}})};
    // Tells the caller which other commands this preview already accounts for.
    result.covered = std::move(view.commands);
    if (view.is_alone)
        result.summary = std::move(view.summary);
    return result;
}

// Derived from the deployments at compile time, so a new deployment is picked up here without a
// second list to maintain.
constexpr auto packages = [] {
    std::array<SuiAddress, std::size(hashi_deployments)> all{};
    std::ranges::transform(hashi_deployments, all.begin(), &HashiDeployment::package);
    return all;
}();

// Each row gives module, function and display. The handler is a template argument, so all three
// instances of show share one signature and fit the table.
constexpr KnownCall calls[] = {
    {"deposit", "deposit", show<handle_deposit>},
    {"withdraw", "request_withdrawal", show<handle_request_withdrawal>},
    {"withdraw", "cancel_withdrawal", show<handle_cancel_withdrawal>},
};

} // namespace
} // namespace quorvant_sui::protocols

// constinit demands initialization at compile time, so the object is ready before any dynamic
// initialization that might use it.
constinit const quorvant_sui::Protocol quorvant_sui::protocols::hashi{VisualizerKind::Bridge, "Hashi", packages, calls};
