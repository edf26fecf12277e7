#pragma once

#include "quorvant/errors.h"
#include "quorvant_sui/transaction.h"

#include <cstdint>
#include <functional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

// A programmable transaction passes values from command to command. Before anything is said about a value, the
// functions here prove which command made it, and that no other one changes it before its use.
namespace quorvant_sui::ptb
{

// What a command does with an argument.
enum class Role : std::uint8_t { Argument, Object, Recipient, Coin, Amount, Destination, Source, Element, Ticket };

struct CommandArgument {
    SuiArgument value;
    Role role;
};
std::vector<CommandArgument> command_arguments(const SuiCommand& command);

// Result(i) and NestedResult(i, 0) are the same value; this is the form with two numbers.
SuiArgument canonical(const SuiArgument& argument);
bool refers_to(const SuiArgument& argument, const SuiArgument& target);

struct Use {
    SuiArgument value; // canonical
    std::size_t command;
    Role role;
};

// The commands and inputs of a transaction, with an index of where each value is used. It borrows the transaction.
class Block
{
public:
    explicit Block(const ProgrammableTransaction& transaction);

    const std::vector<SuiCommand>& commands() const { return transaction_->commands; }
    const std::vector<SuiCallArg>& inputs() const { return transaction_->inputs; }

    // In the order of the commands: all uses of a value, and those that may change it or take it away.
    std::span<const Use> uses(const SuiArgument& value) const;
    std::span<const Use> touches(const SuiArgument& value) const;

    // The call or the input at a place, if there is one.
    const SuiProgrammableMoveCall* call(std::size_t command) const;
    const SuiCallArg* input(const SuiArgument& argument) const;
    const ObjectInput* object_input(const SuiArgument& argument) const;

private:
    const ProgrammableTransaction* transaction_;
    std::vector<Use> uses_;
    std::vector<Use> touches_; // apart, because thousands of commands may read one number
};

std::unexpected<quorvant::QuorvantError> missing(std::string text);

// The commands behind a place that use a value.
std::vector<std::size_t> uses_after(const Block& block, std::size_t place, const SuiArgument& value);
quorvant::Result<std::size_t> only_consumer(const Block& block, std::size_t place, const SuiArgument& value,
                                            std::string_view what);

// The command whose result a consumer reads.
quorvant::Result<std::size_t> producing_command(const Block& block, std::size_t consumer, const SuiArgument& argument,
                                                std::string_view what);

// Which Move calls can't change the value in question, although it is passed to them.
using Exemption = std::function<bool(const SuiProgrammableMoveCall&)>;
enum class Transfers : bool { Leave, Change }; // whether a value that was sent away counts as changed

quorvant::Result<void> ensure_unmodified_before(const Block& block, const SuiArgument& value, std::size_t consumer,
                                                std::string_view what, const Exemption& exempt,
                                                Transfers transfers = Transfers::Leave);

// Calls of the Move library and the framework that take values, or look at them, and change none.
bool takes_by_value(const SuiProgrammableMoveCall& call);
// No call into the framework's balances and coins changes a number or an address that it is given.
bool is_balance_or_coin_call(const SuiProgrammableMoveCall& call);

bool is_call(const SuiProgrammableMoveCall& call, const SuiAddress& package, std::string_view module,
             std::string_view function);
// Of the framework.
bool is_balance_call(const SuiProgrammableMoveCall& call, std::string_view function);
bool is_coin_call(const SuiProgrammableMoveCall& call, std::string_view function);

quorvant::Result<SuiArgument> argument_at(const SuiArguments& arguments, std::size_t position, std::string_view name);
quorvant::Result<const SuiCallArg*> input_at(const Block& block, const SuiArgument& argument, std::string_view name);
quorvant::Result<SuiArgument> output(std::size_t command, std::uint16_t result);

} // namespace quorvant_sui::ptb
