/*
 * Indexes where each value of a programmable transaction is used, and answers from that index who
 * made a value, who consumes it and whether something may have changed it before. Block flattens
 * all commands into uses, sorted by value and then by command, and the checks rely on that order
 * for binary search and for stopping early. Values are brought to one canonical form both when
 * stored and when looked up. Whatever can't be proved comes back as a MissingData error, which
 * callers can pass on or replace with a placeholder.
 */
#include "quorvant_sui/ptb.h"

#include <algorithm>
#include <array>
#include <iterator>
#include <limits>
#include <tuple>

#include <fmt/format.h>

namespace quorvant_sui::ptb
{
namespace
{

void add(std::vector<CommandArgument>& all, const SuiArguments& values, Role role)
{
    for (const auto& value : values)
        all.push_back({value, role});
}

// Visitor that lists a command's arguments with the part each one plays. Transferring [a, b] to r
// gives a and b as Object, then r as Recipient. There is no catch-all overload, so a new kind of
// command won't compile until its arguments are listed here. It writes into the caller's vector,
// which must outlive it.
struct Collector {
    std::vector<CommandArgument>& all;

    void operator()(const SuiProgrammableMoveCall& call) const { add(all, call.arguments, Role::Argument); }
    void operator()(const TransferObjects& transfer) const
    {
        add(all, transfer.objects, Role::Object);
        all.push_back({transfer.recipient, Role::Recipient});
    }
    void operator()(const SplitCoins& split) const
    {
        all.push_back({split.coin, Role::Coin});
        add(all, split.amounts, Role::Amount);
    }
    void operator()(const MergeCoins& merge) const
    {
        all.push_back({merge.destination, Role::Destination});
        add(all, merge.sources, Role::Source);
    }
    // Publishing has no arguments to record, but `std::visit` needs an overload for it.
    void operator()(const Publish&) const {}
    void operator()(const MakeMoveVec& vector) const { add(all, vector.elements, Role::Element); }
    void operator()(const Upgrade& upgrade) const { all.push_back({upgrade.ticket, Role::Ticket}); }
};

// Numbers, addresses and the elements of a list are copied.
bool leaves_value(const Use& use)
{
    // Uses with these roles are left out of `touches_`. Splitting and merging stay in, since they
    // change the coins involved.
    return use.role == Role::Recipient || use.role == Role::Amount || use.role == Role::Element;
}

// Expects a use from `touches_`, so the copying roles don't get this far. Calls are judged by the
// exemption, transferred objects by `transfers`, and the rest, such as a coin being split, always
// count as a change.
bool may_modify(const Block& block, const Use& use, const Exemption& exempt, Transfers transfers)
{
    // The dereference holds because Collector gives the role Argument to Move calls alone.
    if (use.role == Role::Argument)
        return !exempt(*block.call(use.command));
    return use.role != Role::Object || transfers == Transfers::Change;
}

// Binary search, so `uses` must be sorted by value. A value without uses gives an empty span. The
// span points into the vector and is valid only as long as that is.
std::span<const Use> find(const std::vector<Use>& uses, const SuiArgument& value)
{
    return std::ranges::equal_range(uses, canonical(value), {}, &Use::value);
}

template<std::size_t N>
bool contains(const std::array<std::string_view, N>& names, std::string_view name)
{
    return std::ranges::find(names, name) != names.end();
}

} // namespace

std::vector<CommandArgument> command_arguments(const SuiCommand& command)
{
    std::vector<CommandArgument> all;
    std::visit(Collector{all}, command);
    return all;
}

// Result(4) becomes NestedResult(4, 0); other arguments come back as they are. Without this, two
// spellings of one value would be indexed apart, and a change made through one would be missed
// through the other.
SuiArgument canonical(const SuiArgument& argument)
{
    if (const auto* result = std::get_if<CommandResult>(&argument))
        return NestedResult{result->command, 0};
    return argument;
}

bool refers_to(const SuiArgument& argument, const SuiArgument& target)
{
    return canonical(argument) == canonical(target);
}

// Keeps a pointer to the transaction, which must therefore outlive the block and stay unchanged,
// as the index isn't rebuilt.
Block::Block(const ProgrammableTransaction& transaction) : transaction_(&transaction)
{
    for (std::size_t place = 0; place < commands().size(); ++place) {
        for (const auto& [value, role] : command_arguments(commands()[place]))
            uses_.push_back({canonical(value), place, role});
    }
    // Sorting by command within a value is what lets `uses_after` drop repeats and
    // `ensure_unmodified_before` stop early.
    std::ranges::sort(uses_, {}, [](const Use& use) { return std::tie(use.value, use.command); });
    // Copying keeps the order, so `touches_` needs no sort of its own.
    std::ranges::remove_copy_if(uses_, std::back_inserter(touches_), leaves_value);
}

std::span<const Use> Block::uses(const SuiArgument& value) const
{
    return find(uses_, value);
}

std::span<const Use> Block::touches(const SuiArgument& value) const
{
    return find(touches_, value);
}

const SuiProgrammableMoveCall* Block::call(std::size_t command) const
{
    // Null both for a place past the end and for a command that isn't a Move call.
    return command < commands().size() ? std::get_if<SuiProgrammableMoveCall>(&commands()[command]) : nullptr;
}

const SuiCallArg* Block::input(const SuiArgument& argument) const
{
    const auto* place = std::get_if<Input>(&argument);
    return place != nullptr && place->index < inputs().size() ? &inputs()[place->index] : nullptr;
}

const ObjectInput* Block::object_input(const SuiArgument& argument) const
{
    // `input` may return null, which `std::get_if` accepts and passes on as null.
    return std::get_if<ObjectInput>(input(argument));
}

std::unexpected<quorvant::QuorvantError> missing(std::string text)
{
    return quorvant::refuse(quorvant::QuorvantError::Kind::MissingData, std::move(text));
}

// Counts all uses, including those that only read. A value used twice by command 4 and once by
// command 6 gives {4, 6}; comparing with the last entry is enough, since equal commands are
// adjacent.
std::vector<std::size_t> uses_after(const Block& block, std::size_t place, const SuiArgument& value)
{
    std::vector<std::size_t> commands;
    for (const auto& use : block.uses(value)) {
        if (use.command > place && (commands.empty() || commands.back() != use.command))
            commands.push_back(use.command);
    }
    return commands;
}

quorvant::Result<std::size_t> only_consumer(const Block& block, std::size_t place, const SuiArgument& value,
                                            std::string_view what)
{
    const auto consumers = uses_after(block, place, value);
    // Two uses within one command count as one consumer. No consumer is refused just like several.
    if (consumers.size() != 1)
        return missing(fmt::format("The {} from command {} must be used by exactly one later command", what, place));
    return consumers.front();
}

quorvant::Result<std::size_t> producing_command(const Block& block, std::size_t consumer, const SuiArgument& argument,
                                                std::string_view what)
{
    const auto value = canonical(argument);
    const auto* result = std::get_if<NestedResult>(&value);
    if (result == nullptr)
        return missing(fmt::format("`{}` is not the result of a previous command", what));
    // A command can only read results of earlier ones, so a reference to itself or to a later
    // command is refused.
    if (result->command >= consumer)
        return missing(fmt::format("`{}` in command {} refers to the result of command {}, which does not precede it",
                                   what, consumer, result->command));
    // Matters when `consumer` itself lies beyond the last command. After it, the returned index
    // can be used on `commands()`.
    if (result->command >= block.commands().size())
        return missing(fmt::format("`{}` refers to missing command {}", what, result->command));
    return result->command;
}

quorvant::Result<void> ensure_unmodified_before(const Block& block, const SuiArgument& value, std::size_t consumer,
                                                std::string_view what, const Exemption& exempt, Transfers transfers)
{
    for (const auto& use : block.touches(value)) {
        // The consumer's own use isn't a prior change, and later ones don't matter. With consumer
        // 3, a split in command 1 is refused, but one in command 3 isn't.
        if (use.command >= consumer)
            break;
        if (may_modify(block, use, exempt, transfers))
            return missing(
                fmt::format("`{}` is passed to command {}, which may modify it before command {} consumes it", what,
                            use.command, consumer));
    }
    return {};
}

// Names are listed one by one, so a function not listed, such as `split` of a balance, counts as
// one that may modify. The array sizes are written out and must grow with the lists.
bool takes_by_value(const SuiProgrammableMoveCall& call)
{
    constexpr std::array<std::string_view, 6> balance_functions{"zero",         "value",        "send_funds",
                                                                "redeem_funds", "from_balance", "into_balance"};
    constexpr std::array<std::string_view, 4> option_functions{"some", "none", "destroy_some", "destroy_none"};
    return (is_balance_or_coin_call(call) && contains(balance_functions, call.function.text)) ||
           is_call(call, sui_framework, "transfer", "public_transfer") ||
           (call.package == move_library && call.module.text == "option" &&
            contains(option_functions, call.function.text));
}

bool is_balance_or_coin_call(const SuiProgrammableMoveCall& call)
{
    return call.package == sui_framework && (call.module.text == "balance" || call.module.text == "coin");
}

// Compares package, module and function exactly; type arguments play no part.
bool is_call(const SuiProgrammableMoveCall& call, const SuiAddress& package, std::string_view module,
             std::string_view function)
{
    return call.package == package && call.module.text == module && call.function.text == function;
}

bool is_balance_call(const SuiProgrammableMoveCall& call, std::string_view function)
{
    return is_call(call, sui_framework, "balance", function);
}

bool is_coin_call(const SuiProgrammableMoveCall& call, std::string_view function)
{
    return is_call(call, sui_framework, "coin", function);
}

quorvant::Result<SuiArgument> argument_at(const SuiArguments& arguments, std::size_t position, std::string_view name)
{
    if (position >= arguments.size())
        return missing(fmt::format("Argument `{}` not found", name));
    return arguments[position];
}

// The name serves only the error text. On success the pointer isn't null, and it points into the
// block's transaction.
quorvant::Result<const SuiCallArg*> input_at(const Block& block, const SuiArgument& argument, std::string_view name)
{
    if (!std::holds_alternative<Input>(argument))
        return missing(fmt::format("Argument `{}` is not a transaction input", name));
    const auto* input = block.input(argument);
    if (input == nullptr)
        return missing(fmt::format("Input for `{}` not found", name));
    return input;
}

quorvant::Result<SuiArgument> output(std::size_t command, std::uint16_t result)
{
    // Command indexes have 16 bits in an argument. Without this check, 65536 would wrap to 0 and
    // name the first command.
    if (command > std::numeric_limits<std::uint16_t>::max())
        return missing(fmt::format("Command index {} is out of range", command));
    return NestedResult{static_cast<std::uint16_t>(command), result};
}

} // namespace quorvant_sui::ptb
