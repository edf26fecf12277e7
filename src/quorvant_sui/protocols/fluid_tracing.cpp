/*
 * Follows what a vault call returns through the later commands of the same transaction block,
 * until it reaches an address or is destroyed. For a balance, a Trail repeats one step: find the
 * single later use of the current value, check that it is a known way on, then make that command's
 * output the new value. The owner cap has a fixed path of an option opener and a send, so
 * trace_cap checks it without a loop. Both fill a Destination and give an error as soon as the
 * path is unclear, so a returned recipient has been followed to its end.
 */
#include "quorvant_sui/protocols/fluid_tracing.h"

#include "quorvant_sui/inputs.h"

#include <algorithm>

#include <fmt/format.h>

namespace quorvant_sui::protocols
{
namespace
{

using ptb::missing;

constexpr std::string_view balance_module = "balance";
constexpr std::string_view coin_module = "coin";

quorvant::Result<SuiAddress> resolve_recipient(const ptb::Block& block, const SuiArgument& recipient,
                                               std::size_t consumer)
{
    // The address is read from the transaction's input bytes, so they must still hold when the
    // consumer runs. An earlier command that may have changed the input makes this an error
    // instead of showing an outdated address.
    TRY(ptb::ensure_unmodified_before(block, recipient, consumer, "recipient", takes_by_value));
    return pure_address(*TRY(ptb::input_at(block, recipient, "recipient")));
}

bool is_given(const SuiProgrammableMoveCall& call, std::size_t position, const SuiArgument& value)
{
    // The size test comes first because callers ask for positions that a call may not have.
    return position < call.arguments.size() && ptb::refers_to(call.arguments[position], value);
}

bool sends(const SuiCommand& command, const SuiArgument& value)
{
    const auto* transfer = std::get_if<TransferObjects>(&command);
    return transfer != nullptr && std::ranges::any_of(transfer->objects, [&](const SuiArgument& object) {
               return ptb::refers_to(object, value);
           });
}

// Follows one balance from command to command.
class Trail
{
public:
    // Keeps references to the context and the coin type and a view of the label, so these must
    // outlive the trail. The coin type must be spelled as type_tag_to_string spells it, because
    // is_ours compares the two as text.
    Trail(const VisualizerContext& context, SuiArgument value, std::string_view label, const std::string& coin_type)
        : context_(context),
          value_(std::move(value)),
          place_(context.command_index),
          label_(label),
          coin_type_(coin_type)
    {
    }

    // Ends because each step that doesn't finish the trail moves place_ to a later command. The
    // destination is moved out, so a trail can be followed once.
    quorvant::Result<Destination> follow()
    {
        while (!is_at_end_)
            TRY(step());
        return std::move(destination_);
    }

private:
    quorvant::Result<void> step()
    {
        // Only uses after place_ count. After a join, this leaves out what happened to the target
        // balance before our funds went into it.
        auto users = ptb::uses_after(context_.block, place_, value_);
        // The test also records what it finds: std::erase_if applies it once to each user, so each
        // join is noted once. What remains are the commands that take the balance itself away. A
        // coin gets no such filter, so a join into it counts as a use.
        if (!is_coin_)
            std::erase_if(users, [this](std::size_t user) { return takes_in(user); });
        if (users.size() != 1)
            return missing(
                fmt::format("The {} from command {} must be used by exactly one later command", label_, place_));
        const auto user = users.front();
        return is_coin_ ? send_coin(user) : pass_balance(user);
    }

    // Whether a command joins other funds into the balance. If so, notes them as additions.
    bool takes_in(std::size_t user)
    {
        // Position 0 of a join is the balance that grows, position 1 the one that is used up. Only
        // the first case keeps our value alive under the same name; the second is left for
        // pass_balance.
        const auto* call = context_.block.call(user);
        if (call == nullptr || !ptb::is_balance_call(*call, "join") || !is_given(*call, 0, value_))
            return false;
        if (call->arguments.size() >= 2)
            add(call->arguments[1], user);
        destination_.calls.push_back(user);
        return true;
    }

    void add(const SuiArgument& balance, std::size_t consumer)
    {
        // A balance that can't be described adds no line here.
        if (auto text = context_.describer.describe_balance(balance, consumer, coin_type_))
            destination_.additions.push_back(*std::move(text));
    }

    std::unexpected<quorvant::QuorvantError> lost() const
    {
        // Names place_, the command that last gave out the value, not the one that failed to pass
        // it on.
        return missing(fmt::format("The {} from command {} is not sent to an address through 0x2::balance, 0x2::coin "
                                   "or 0x2::transfer",
                                   label_, place_));
    }

    bool is_ours(const SuiProgrammableMoveCall& call, std::string_view module, std::string_view function) const
    {
        return ptb::is_call(call, sui_framework, module, function) && !call.type_arguments.empty() &&
               type_tag_to_string(call.type_arguments[0]) == coin_type_;
    }

    quorvant::Result<void> pass_balance(std::size_t user)
    {
        // Every way on for a balance is a Move call, so a TransferObjects or other built-in
        // command ends the trail with an error.
        const auto* call = context_.block.call(user);
        if (call == nullptr)
            return lost();
        destination_.calls.push_back(user);
        // Must come before the test of position 0 below, since here our value is the second
        // argument and would be refused there.
        if (is_ours(*call, balance_module, "join") && is_given(*call, 1, value_))
            return join(*call, user);
        if (!is_given(*call, 0, value_))
            return lost();
        if (is_ours(*call, balance_module, "send_funds") && call->arguments.size() >= 2)
            return arrive(call->arguments[1], user);
        if (is_ours(*call, balance_module, "destroy_zero")) {
            // Drops the additions and leaves the recipient empty. destroy_zero aborts unless the
            // balance is zero, so whatever was joined before must have been zero too.
            destination_ = {.calls = std::move(destination_.calls)};
            is_at_end_ = true;
            return {};
        }
        if (!is_ours(*call, coin_module, "from_balance"))
            return lost();
        // From here the trail follows the new coin, and the next step goes to send_coin.
        value_ = TRY(ptb::output(user, 0));
        place_ = user;
        is_coin_ = true;
        return {};
    }

    // The balance goes into another one, which is followed from here.
    quorvant::Result<void> join(const SuiProgrammableMoveCall& call, std::size_t user)
    {
        // The target must be the result of a command. With an input as target, its origin couldn't
        // be looked up in the block.
        const auto target = ptb::canonical(call.arguments[0]);
        if (!std::holds_alternative<NestedResult>(target))
            return lost();
        const auto producer = TRY(ptb::producing_command(context_.block, user, target, balance_module));
        const auto* maker = context_.block.call(producer);
        // A target fresh from balance::zero holds nothing and needs no mention, provided this join
        // is its first use. With zero at 3 and our join at 5, the first use is 5 and nothing is
        // added; with another join into it at 4, the first use is 4 and the target is described as
        // an addition.
        const bool is_empty = maker != nullptr && is_ours(*maker, balance_module, "zero") &&
                              ptb::uses_after(context_.block, producer, target).front() == user;
        if (!is_empty)
            add(target, user);
        value_ = target;
        place_ = user;
        return {};
    }

    quorvant::Result<void> send_coin(std::size_t user)
    {
        const auto& command = context_.block.commands()[user];
        if (sends(command, value_)) {
            // The pair lets a caller compare the transfer's other objects with the traced value. A
            // TransferObjects is noted here and not in calls, which holds Move calls.
            destination_.transfer = {user, value_};
            return arrive(std::get<TransferObjects>(command).recipient, user);
        }
        const auto* call = context_.block.call(user);
        const bool is_sent = call != nullptr && call->arguments.size() >= 2 && is_given(*call, 0, value_) &&
                             (ptb::is_coin_call(*call, "send_funds") ||
                              ptb::is_call(*call, sui_framework, "transfer", "public_transfer"));
        if (!is_sent)
            return lost();
        destination_.calls.push_back(user);
        return arrive(call->arguments[1], user);
    }

    quorvant::Result<void> arrive(const SuiArgument& recipient, std::size_t user)
    {
        // Resolved before the end is marked, so an unreadable recipient fails the whole trail.
        destination_.recipient = TRY(resolve_recipient(context_.block, recipient, user));
        is_at_end_ = true;
        return {};
    }

    const VisualizerContext& context_;
    SuiArgument value_;
    std::size_t place_;
    std::string_view label_;
    const std::string& coin_type_;
    bool is_coin_ = false;
    bool is_at_end_ = false;
    Destination destination_;
};

} // namespace

quorvant::Result<Destination> trace_funds(const VisualizerContext& context, std::uint16_t result,
                                          std::string_view label, const std::string& coin_type)
{
    return Trail(context, TRY(ptb::output(context.command_index, result)), label, coin_type).follow();
}

quorvant::Result<Destination> trace_cap(const VisualizerContext& context)
{
    const auto lost = [] {
        return missing("The position owner cap is not returned through 0x1::option::destroy_some and a transfer, or "
                       "0x1::option::destroy_none");
    };
    const auto& block = context.block;
    // Result 2 of the vault call is the option that may hold the cap.
    const auto option = TRY(ptb::output(context.command_index, 2));
    const auto opener = TRY(ptb::only_consumer(block, context.command_index, option, "position owner cap option"));
    const auto* call = block.call(opener);
    if (call == nullptr || call->arguments.empty() || call->arguments[0] != option)
        return lost();
    // destroy_none aborts on a filled option, so no cap exists on this path and the recipient
    // stays empty.
    if (ptb::is_call(*call, move_library, "option", "destroy_none"))
        return Destination{.calls = {opener}};
    if (!ptb::is_call(*call, move_library, "option", "destroy_some"))
        return lost();

    // destroy_some gives out the cap itself as its result, which must again have one consumer.
    const auto cap = TRY(ptb::output(opener, 0));
    const auto sender = TRY(ptb::only_consumer(block, opener, cap, "position owner cap"));
    Destination destination{.calls = {opener}};
    if (sends(block.commands()[sender], cap)) {
        destination.transfer = {sender, cap};
        destination.recipient =
            TRY(resolve_recipient(block, std::get<TransferObjects>(block.commands()[sender]).recipient, sender));
        return destination;
    }
    // The cap may also be sent by a Move call. With the opener at 4 and public_transfer at 5,
    // calls becomes {4, 5} and transfer stays empty.
    call = block.call(sender);
    if (call == nullptr || !ptb::is_call(*call, sui_framework, "transfer", "public_transfer") ||
        call->arguments.size() < 2 || !is_given(*call, 0, cap))
        return lost();
    destination.calls.push_back(sender);
    destination.recipient = TRY(resolve_recipient(block, call->arguments[1], sender));
    return destination;
}

std::vector<Description> describe_untraced_objects(const VisualizerContext& context, std::size_t transfer,
                                                   const std::vector<SuiArgument>& traced)
{
    std::vector<Description> descriptions;
    // The index must be that of a TransferObjects, such as the one in Destination::transfer;
    // std::get throws for another kind of command.
    for (const auto& object : std::get<TransferObjects>(context.block.commands()[transfer]).objects) {
        if (std::ranges::none_of(traced, [&](const SuiArgument& value) { return ptb::refers_to(object, value); }))
            descriptions.push_back(context.describer.describe_coin(object, transfer));
    }
    return descriptions;
}

bool takes_by_value(const SuiProgrammableMoveCall& call)
{
    // Passed to ensure_unmodified_before as the list of calls that leave an input as it was.
    return ptb::takes_by_value(call) || is_amount_constructor(call);
}

bool is_amount_constructor(const SuiProgrammableMoveCall& call)
{
    constexpr std::string_view names[] = {"none", "positive", "negative", "max"};
    // The package is compared too, so a function of the same name elsewhere doesn't count as
    // harmless.
    return call.package == fluid_vaults && call.module.text == "structs" &&
           std::ranges::find(names, call.function.text) != std::end(names);
}

} // namespace quorvant_sui::protocols
