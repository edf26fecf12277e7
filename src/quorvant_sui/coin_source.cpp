/*
 * Answers two questions about coins in a transaction: what one was made from, and whose money it
 * holds. trace_coin walks backward from the consuming command, one step_back at a time, until it
 * meets the gas coin, an input or a result it can't see behind. Payers works forward instead: pass
 * records the owners behind each command's results, and later lookups build on those records. So
 * pass has to be called for the commands in order, starting with the first.
 */
#include "quorvant_sui/coin_source.h"

#include "quorvant_sui/coin.h"
#include "quorvant_sui/inputs.h"

#include <algorithm>

namespace quorvant_sui
{
namespace
{

using quorvant::QuorvantError;

// The error text in trace_coin repeats this number and has to change with it.
constexpr int most_hops = 32;

// No real coin has a longer type, so longer ones aren't shown: a coin that is split into thousands would repeat its
// type in as many rows.
constexpr std::size_t longest_type = 500;

// The calls of the framework that return a coin or a balance. Those that only pass one on need no row of their own.
struct CoinCall {
    std::string_view function;
    bool only_passes_on = false;
};
// For the entries without true, step_over gives just the coin's type: the trail ends at that call,
// with the amount unknown.
constexpr CoinCall coin_calls[] = {
    {"zero", true},
    {"from_balance", true},
    {"into_balance", true},
    {"redeem_funds", true},
    {"split"},
    {"take"},
    {"withdraw_all"},
    {"mint"},
    {"mint_balance"},
    {"increase_supply"},
};

// One step back from a value to what it was made of; nothing where the trail ends.
struct Step {
    std::optional<SuiArgument> from = {};
    // The amount is settled at this step, known or not, so what lies further back says nothing
    // about it.
    bool fixes_amount = false;
    std::optional<std::uint64_t> units = {};
    std::optional<std::string> coin_type = {};
    bool only_passes_on = false;
};

// Splitting the gas coin into {100, 250} gives result 1 the amount 250 and leads back to the gas
// coin. An index behind the amounts still leads back, but without a number.
Step step_over(const ptb::Block& block, const SplitCoins& split, const NestedResult& coin)
{
    if (coin.result >= split.amounts.size())
        return {split.coin, true};
    return {split.coin, true, decode_pure_amount(block, split.amounts[coin.result], coin.command)};
}

Step step_over(const ptb::Block& block, const SuiProgrammableMoveCall& call, std::size_t place)
{
    const auto& function = call.function.text;
    const auto* known = std::ranges::find(coin_calls, function, &CoinCall::function);
    // An empty step has no from, so trace_coin stops at the call and keeps its result as the root.
    if (!ptb::is_balance_or_coin_call(call) || call.type_arguments.size() != 1 || known == std::end(coin_calls))
        return {};
    Step step{.coin_type = type_tag_to_string(call.type_arguments[0]), .only_passes_on = known->only_passes_on};
    if (function == "zero") {
        step.fixes_amount = true;
        step.units = 0;
    } else if ((function == "from_balance" || function == "into_balance") && call.arguments.size() == 1) {
        // Converting between coin and balance keeps the amount, so fixes_amount stays false and
        // the search goes on behind it.
        step.from = call.arguments[0];
    } else if (function == "redeem_funds" && !call.arguments.empty()) {
        step.from = call.arguments[0];
        // Set even if the withdrawal can't be read, so that the amount stays unknown instead of
        // being taken from further back.
        step.fixes_amount = true;
        if (const auto* withdrawal = redeemed_withdrawal(block, call.arguments, place))
            step.units = std::get<0>(withdrawal->maximum);
    }
    return step;
}

// Indexes the commands without a check of its own, so trace_coin calls it only after
// producing_command has accepted the value. A Move call is followed through its first result only,
// and commands other than splits and Move calls end the trail.
Step step_back(const ptb::Block& block, const NestedResult& value)
{
    if (const auto* split = std::get_if<SplitCoins>(&block.commands()[value.command]))
        return step_over(block, *split, value);
    const auto* call = block.call(value.command);
    return call != nullptr && value.result == 0 ? step_over(block, *call, value.command) : Step();
}

} // namespace

// Suppose command 0 splits 100 off the gas coin, 1 turns that into a balance, 2 turns it back and
// 3 consumes it. The trace then gives 100 units, the gas coin as root and the calls {2, 1}.
quorvant::Result<CoinSource> trace_coin(const ptb::Block& block, const SuiArgument& coin, std::size_t consumer)
{
    CoinSource source{ptb::canonical(coin)};
    bool is_open = true; // the amount may still be found
    for (int hops = 0; const auto* value = std::get_if<NestedResult>(&source.root); ++hops) {
        if (hops == most_hops)
            return quorvant::refuse(QuorvantError::Kind::ValidationError,
                                    "Sui coin reference chain exceeded max depth of 32 hops (possible cycle)");
        const auto place = TRY(ptb::producing_command(block, consumer, source.root, "coin"));
        // Once closed, the amount stays closed, but the walk goes on, since the root and the type
        // can still be found.
        is_open = is_open && ptb::ensure_unmodified_before(block, source.root, consumer, "coin", ptb::takes_by_value);
        auto step = step_back(block, *value);
        if (is_open)
            source.units = step.units;
        if (is_open && step.only_passes_on)
            source.calls.push_back(place);
        // The type named nearest to the consumer is kept, unless the root turns out to be the gas
        // coin, which is SUI.
        if (!source.coin_type && step.coin_type && step.coin_type->size() <= longest_type)
            source.coin_type = std::move(step.coin_type);
        if (!step.from)
            return source;
        // Comes after the units and calls are stored, because the step that fixes the amount still
        // counts itself.
        is_open = is_open && !step.fixes_amount;
        source.root = ptb::canonical(*step.from);
        // The next value back was consumed by this command, so only changes before it matter.
        consumer = place;
    }
    if (std::holds_alternative<GasCoin>(source.root))
        source.coin_type = sui_type;
    return source;
}

// Gives nothing if the argument is no input, may have been changed before the consumer, or doesn't
// decode as 64 bits. Callers then treat the amount as unknown, not as an error.
std::optional<std::uint64_t> decode_pure_amount(const ptb::Block& block, const SuiArgument& amount,
                                                std::size_t consumer)
{
    const auto* input = block.input(amount);
    if (input == nullptr ||
        !ptb::ensure_unmodified_before(block, amount, consumer, "amount", ptb::is_balance_or_coin_call))
        return std::nullopt;
    const auto number = decode_number<std::uint64_t>(*input);
    return number ? std::optional(*number) : std::nullopt;
}

const FundsWithdrawal* redeemed_withdrawal(const ptb::Block& block, const SuiArguments& arguments, std::size_t place)
{
    if (arguments.empty() ||
        !ptb::ensure_unmodified_before(block, arguments[0], place, "withdrawal", ptb::takes_by_value))
        return nullptr;
    // std::get_if takes a null pointer and returns null, so an argument that is no input needs no
    // test of its own.
    return std::get_if<FundsWithdrawal>(block.input(arguments[0]));
}

void Payers::Shares::add(const Shares& other)
{
    sender = sender || other.sender;
    gas_owner = gas_owner || other.gas_owner;
}

// Keeps a pointer to the block, which has to outlive this object.
Payers::Payers(const ptb::Block& block, const SuiAddress& sender, const SuiAddress& gas_owner)
    : block_(&block), sender_(sender), gas_owner_(gas_owner)
{
}

// Shared objects and plain values belong to nobody here; other objects count as the sender's.
Payers::Shares Payers::shares(const SuiCallArg& input) const
{
    if (const auto* withdrawal = std::get_if<FundsWithdrawal>(&input)) {
        const bool is_sponsor = std::holds_alternative<FundsWithdrawal::FromSponsor>(withdrawal->source);
        return {!is_sponsor, is_sponsor};
    }
    const auto* object = std::get_if<ObjectInput>(&input);
    return {object != nullptr && !std::holds_alternative<SharedObject>(*object), false};
}

Payers::Shares Payers::shares(const SuiArgument& value) const
{
    // Looked up first, because a merge changes what a value holds: after a sender's coin is merged
    // into the gas coin, the gas coin counts for both.
    if (const auto found = merged_.find(ptb::canonical(value)); found != merged_.end())
        return found->second;
    if (std::holds_alternative<GasCoin>(value))
        return {false, true};
    if (const auto* input = block_->input(value))
        return shares(*input);
    const auto result = ptb::canonical(value);
    const auto* place = std::get_if<NestedResult>(&result);
    return place != nullptr && place->command < results_.size() ? results_[place->command] : Shares();
}

// Takes the owners of everything that goes into a command as the owners of each of its results.
// The entry's place in results_ is the command's index, so skipping or repeating a command would
// shift all later ones.
void Payers::pass(std::size_t command)
{
    Shares all;
    std::optional<SuiArgument> receiver;
    const auto* call = block_->call(command);
    // Stays empty for other calls, so a "join" or "value" from another package gets no special
    // treatment.
    const auto function =
        call != nullptr && ptb::is_balance_or_coin_call(*call) ? std::string_view(call->function.text) : "";
    for (const auto& [value, role] : ptb::command_arguments(block_->commands()[command])) {
        if (role != ptb::Role::Amount) // a number that was read off a coin moves none of it
            all.add(shares(value));
        // The framework's join merges into its first argument.
        if (role == ptb::Role::Destination || (function == "join" && !receiver))
            receiver = value;
    }
    if (receiver)
        merged_[ptb::canonical(*receiver)] = all;
    // The framework's value returns a number, which holds no money.
    results_.push_back(function == "value" ? Shares() : all);
}

bool Payers::has_owner(const SuiArgument& value) const
{
    const auto [sender, gas_owner] = shares(value);
    return sender || gas_owner;
}

// Falls back to the sender if no value has an owner. If sender and gas owner are the same address,
// it is listed once.
std::vector<SuiAddress> Payers::of(const SuiArguments& values) const
{
    Shares all;
    for (const auto& value : values)
        all.add(shares(value));
    std::vector<SuiAddress> payers;
    if (all.sender || !all.gas_owner || sender_ == gas_owner_)
        payers.push_back(sender_);
    if (all.gas_owner && sender_ != gas_owner_)
        payers.push_back(gas_owner_);
    return payers;
}

} // namespace quorvant_sui
