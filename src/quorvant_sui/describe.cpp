/*
 * Words a coin or balance by going back from the command that consumes it to the one that produced
 * it, and on into that command's own arguments. describe_coin and describe_balance call each other
 * where a coin becomes a balance or the reverse. For each value, find_changes gathers what
 * happened between producer and consumer, and qualify works that into the text. A depth limit and
 * a count shared by all calls on one Describer end the recursion; past them the words get vaguer,
 * with no error.
 */
#include "quorvant_sui/describe.h"

#include "quorvant_sui/coin.h"
#include "quorvant_sui/coin_source.h"

#include <iterator>
#include <numeric>
#include <utility>

#include <fmt/format.h>

namespace quorvant_sui
{
namespace
{

// Depth 8 is still described and depth 9 is not.
constexpr int deepest = 8;

Description other(const std::string& type)
{
    return {fmt::format("other {} (amount not in transaction)", coin_name(type))};
}

// A sum is exact only if both parts are: one part of unknown amount makes the whole inexact.
Description plus(Description sum, const Description& part)
{
    sum.text.append(" plus ").append(part.text);
    sum.is_exact = sum.is_exact && part.is_exact;
    return sum;
}

std::string name_of(const SuiProgrammableMoveCall& call)
{
    return call.module.text + "::" + call.function.text;
}

} // namespace

Description Describer::Changes::qualify(Description made) const
{
    // The order of joins and splits isn't recorded, so once a value was both added to and split,
    // what remains can't be put in words. The results of this branch and the next are inexact,
    // whatever was made.
    if (is_unknown || (is_reduced && !added.empty()))
        return {made.text + ", changed by later commands (amount not in transaction)"};
    if (is_reduced)
        return {"what remains of " + made.text};
    // With nothing added this returns the description unchanged, exactness included.
    return std::accumulate(added.begin(), added.end(), std::move(made), plus);
}

bool Describer::is_exhausted(int depth)
{
    // Also spends one description, except when the depth alone already decides. Starting from 50,
    // the fiftieth call still passes and the next one is refused.
    return depth > deepest || left_-- <= 0;
}

Description Describer::describe_coin(const SuiArgument& coin, std::size_t consumer,
                                     const std::optional<std::string>& type, int depth)
{
    if (std::holds_alternative<GasCoin>(coin))
        return {"the gas coin's whole balance"};
    if (const auto* object = block_->object_input(coin))
        return {fmt::format("object {} (amount not in transaction)", base::prefixed_hex(object_id(*object)))};
    if (const auto* funds = std::get_if<FundsWithdrawal>(block_->input(coin)))
        return describe_redeemed({coin}, consumer, type_tag_to_string(std::get<TypeTag>(funds->coin_type)));
    // Reached only by inputs that are neither objects nor withdrawals, as those returned above.
    if (std::holds_alternative<Input>(coin))
        return {"an input (amount not in transaction)"};
    const auto producer = ptb::producing_command(*block_, consumer, coin, "object");
    if (!producer)
        return {"an object (amount not in transaction)"};
    if (is_exhausted(depth))
        return {fmt::format("an object from command {} (amount not in transaction)", *producer)};

    // A split from the gas coin is SUI, whatever type the caller passed or left out.
    const auto* split = std::get_if<SplitCoins>(&block_->commands()[*producer]);
    const auto* call = block_->call(*producer);
    const auto known = split != nullptr && std::holds_alternative<GasCoin>(split->coin) ? std::string(sui_type) : type;
    const auto changes = find_changes(coin, *producer, consumer, known, depth);
    // The result number picks the split's amount, so the canonical form of the argument must be a
    // NestedResult here; std::get throws on any other.
    if (split != nullptr)
        return changes.qualify(describe_split(*split, std::get<NestedResult>(ptb::canonical(coin)), known));
    if (call != nullptr)
        return changes.qualify(describe_called(*call, *producer, known, depth));
    return changes.qualify({fmt::format("an object from command {}", *producer)});
}

Description Describer::describe_called(const SuiProgrammableMoveCall& call, std::size_t place,
                                       const std::optional<std::string>& type, int depth)
{
    // The call's first type argument takes precedence over the type handed down by the caller.
    const auto named = call.type_arguments.empty() ? type : type_tag_to_string(call.type_arguments[0]);
    if (ptb::is_coin_call(call, "from_balance")) {
        if (!named || call.arguments.empty())
            return {"a coin (amount not in transaction)"};
        // This call is now the consumer, so only changes made to the balance before it count. No
        // description means an empty balance, and an empty coin is exact because its amount is
        // known to be zero.
        return describe_balance(call.arguments[0], place, *named, depth + 1)
            .value_or(Description{"an empty coin", true});
    }
    if (ptb::is_coin_call(call, "into_balance") && !call.arguments.empty())
        return describe_coin(call.arguments[0], place, named, depth + 1);
    if (ptb::is_coin_call(call, "redeem_funds"))
        return named ? describe_redeemed(call.arguments, place, *named)
                     : Description{"a coin from an address balance (amount not in transaction)"};
    return {fmt::format("an object returned by {} at command {}", name_of(call), place)};
}

Description Describer::describe_split(const SplitCoins& split, const NestedResult& coin,
                                      const std::optional<std::string>& type) const
{
    std::string source = "another coin";
    if (std::holds_alternative<GasCoin>(split.coin))
        source = "the gas coin";
    else if (const auto* object = block_->object_input(split.coin))
        source = "coin " + base::prefixed_hex(object_id(*object));
    else if (std::holds_alternative<Input>(split.coin))
        source = "a coin";

    // Result n of a split has amount n: result 1 reads amounts[1]. A result past the list or an
    // amount that can't be decoded gives the wording without a number.
    const auto units = coin.result < split.amounts.size()
                           ? decode_pure_amount(*block_, split.amounts[coin.result], coin.command)
                           : std::nullopt;
    if (!units)
        return {fmt::format("a coin split from {} (amount not in transaction)", source)};
    // Without a type the number stays in base units and the description is inexact, as in "500
    // base units split from another coin": the amount is fixed but the coin isn't.
    return {fmt::format("{} split from {}",
                        type ? coin_amount(*units, *type).text() : fmt::format("{} base units", *units), source),
            type.has_value()};
}

Description Describer::describe_redeemed(const SuiArguments& arguments, std::size_t place,
                                         const std::string& type) const
{
    const auto* withdrawal = redeemed_withdrawal(*block_, arguments, place);
    if (withdrawal == nullptr)
        return {fmt::format("{} from an address balance (amount not in transaction)", coin_name(type))};
    // The withdrawal's maximum is given as the amount.
    return {
        fmt::format("{} from the {}'s address balance", coin_amount(std::get<0>(withdrawal->maximum), type).text(),
                    std::holds_alternative<FundsWithdrawal::FromSponsor>(withdrawal->source) ? "sponsor" : "signer"),
        true};
}

std::optional<Description> Describer::describe_balance(const SuiArgument& balance, std::size_t consumer,
                                                       const std::string& type, int depth)
{
    const auto producer = ptb::producing_command(*block_, consumer, balance, "balance");
    const auto* call = producer ? block_->call(*producer) : nullptr;
    // The missing call is tested first, so a balance without a producing call spends nothing from
    // the shared count.
    if (call == nullptr || is_exhausted(depth))
        return other(type);
    const auto changes = find_changes(balance, *producer, consumer, type, depth);
    if (ptb::is_coin_call(*call, "into_balance")) {
        if (call->arguments.empty())
            return std::nullopt;
        return changes.qualify(describe_coin(call->arguments[0], *producer, type, depth + 1));
    }
    if (ptb::is_balance_call(*call, "split")) {
        // Argument 0 is the balance being split and argument 1 the amount, so fewer than two
        // arguments leave the amount unknown.
        const auto units =
            call->arguments.size() < 2 ? std::nullopt : decode_pure_amount(*block_, call->arguments[1], *producer);
        return changes.qualify(
            units ? Description{coin_amount(*units, type).text() + " split from another balance", true} : other(type));
    }
    if (ptb::is_balance_call(*call, "redeem_funds"))
        return changes.qualify(describe_redeemed(call->arguments, *producer, type));
    if (!ptb::is_balance_call(*call, "zero"))
        return changes.qualify({fmt::format("{} returned by {} at command {} (amount not in transaction)",
                                            coin_name(type), name_of(*call), *producer)});
    // A zero balance has no text of its own, so qualify isn't used: only what was joined in
    // counts. Joined with A and then B it reads "A plus B"; with nothing joined it is empty, even
    // after a split.
    if (changes.is_unknown || (changes.is_reduced && !changes.added.empty()))
        return other(type);
    if (changes.added.empty())
        return std::nullopt;
    return std::accumulate(std::next(changes.added.begin()), changes.added.end(), changes.added.front(), plus);
}

void Describer::add_call(Changes& changes, const SuiProgrammableMoveCall& call, std::size_t place,
                         const SuiArgument& value, const std::optional<std::string>& type, int depth)
{
    const auto& function = call.function.text;
    // A call is understood only if it takes the value as its first argument. In any other position
    // the value ends up as an unknown change.
    const bool is_known =
        ptb::is_balance_or_coin_call(call) && !call.arguments.empty() && ptb::refers_to(call.arguments[0], value);
    // Reading the amount changes nothing.
    if (is_known && function == "value")
        return;
    if (is_known && function == "split") {
        changes.is_reduced = true;
    } else if (is_known && function == "join" && call.arguments.size() >= 2 && call.module.text == "coin") {
        changes.added.push_back(describe_coin(call.arguments[1], place, type, depth + 1));
    } else if (is_known && function == "join" && call.arguments.size() >= 2 && type) {
        // An empty balance that is joined in adds no text and leaves the value known.
        if (auto text = describe_balance(call.arguments[1], place, *type, depth + 1))
            changes.added.push_back(*std::move(text));
    } else {
        changes.is_unknown = true;
    }
}

Describer::Changes Describer::find_changes(const SuiArgument& value, std::size_t producer, std::size_t consumer,
                                           const std::optional<std::string>& type, int depth)
{
    Changes changes;
    for (const auto place : ptb::uses_after(*block_, producer, value)) {
        // Keeps the consumer's own use out of the changes. Stopping here counts on uses_after
        // giving places in ascending order.
        if (place >= consumer)
            break;
        const auto& command = block_->commands()[place];
        const auto* merge = std::get_if<MergeCoins>(&command);
        const auto* split = std::get_if<SplitCoins>(&command);
        if (const auto* call = block_->call(place)) {
            add_call(changes, *call, place, value, type, depth);
        } else if (merge != nullptr && ptb::refers_to(merge->destination, value)) {
            // Sources are described as they stood when this merge took them, hence its place as
            // their consumer.
            for (const auto& source : merge->sources)
                changes.added.push_back(describe_coin(source, place, type, depth + 1));
        } else if (split != nullptr && ptb::refers_to(split->coin, value)) {
            changes.is_reduced = true;
        } else {
            // Covers, for one, a value that is itself a source of a merge.
            changes.is_unknown = true;
        }
    }
    return changes;
}

} // namespace quorvant_sui
