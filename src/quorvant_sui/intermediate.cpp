/*
 * Builds a text form of a programmable transaction: hex for ids, decimal strings for 64-bit
 * numbers and canonical JSON for each command's arguments. build_intermediate_output makes one
 * Budget and one Arguments, and build_command visits every command with that same object, so the
 * size limit spans the whole transaction. The kind of command decides the JSON keys, and the slot
 * of an argument decides how its input bytes are read. The first refusal ends the build, and no
 * partial output is returned.
 */
#include "quorvant_sui/intermediate.h"

#include "base/hash.h"
#include "base/json.h"
#include "quorvant/canonical_json.h"

#include <algorithm>
#include <array>
#include <string_view>
#include <utility>

#include <fmt/format.h>
#include <nlohmann/json.hpp>

namespace quorvant_sui
{
namespace
{

using base::prefixed_hex;
using base::json::Value;
using quorvant::QuorvantError;
using quorvant::to_canonical_string;

// Equals 1024 * 1024. Only the JSON of single arguments counts towards it; list punctuation,
// dependency ids, package digests and gas payment don't.
constexpr std::size_t argument_limit = 1'048'576;

// Indexed by the variant's index, so the order has to follow the alternatives of SuiCommand.
constexpr std::array<std::string_view, std::variant_size_v<SuiCommand>> kinds{
    "MoveCall", "TransferObjects", "SplitCoins", "MergeCoins", "Publish", "MakeMoveVec", "Upgrade"};
// Follows the order of the alternatives of a shared object's mutability.
constexpr std::string_view mutabilities[] = {"immutable", "mutable", "non_exclusive_write"};

std::unexpected<QuorvantError> refuse(std::string text)
{
    return quorvant::refuse(QuorvantError::Kind::DecodeError, std::move(text));
}

std::string full_text(const TypeTag& type)
{
    std::string text;
    write_type_tag(text, type, true);
    return text;
}

// Where an argument stands, which decides how its bytes are read.
enum class Slot : std::uint8_t { General, Address, Number };

// The bytes of JSON that a transaction's arguments may still take.
class Budget
{
public:
    quorvant::Result<void> charge(std::size_t size)
    {
        // Comparing before subtracting keeps the unsigned count from wrapping round.
        if (size > left_)
            return refuse(fmt::format("Argument JSON exceeds {} bytes", argument_limit));
        left_ -= size;
        return {};
    }
    quorvant::Result<Value> charge_value(Value value)
    {
        // The cost is the length of the compact text, so {"gas_coin":true} takes 17 bytes.
        TRY(charge(value.dump().size()));
        return value;
    }

private:
    std::size_t left_ = argument_limit;
};

Value object_ref_json(const ObjectReference& object)
{
    // The version is written as a string because many JSON readers hold numbers as doubles, which
    // lose precision above 2^53.
    return {{"digest", prefixed_hex(object.digest.bytes)},
            {"id", prefixed_hex(object.id)},
            {"version", std::to_string(object.version)}};
}

// Visitor for the alternatives of ObjectInput. Owned and receiving objects carry a full reference
// and differ only in kind; a shared one has its initial version and mutability in place of digest
// and version.
struct ObjectJson {
    Value operator()(const OwnedObject& object) const { return with_kind(object, "imm_or_owned"); }
    Value operator()(const ReceivingObject& object) const { return with_kind(object, "receiving"); }
    Value operator()(const SharedObject& object) const
    {
        return {{"id", prefixed_hex(object.id)},
                {"initial_shared_version", std::to_string(object.initial_version)},
                {"kind", "shared"},
                {"mutability", mutabilities[object.mutability.index()]}};
    }

private:
    static Value with_kind(const ObjectReference& object, std::string_view kind)
    {
        auto value = object_ref_json(object);
        value["kind"] = kind;
        return value;
    }
};

quorvant::Result<Value> withdrawal_json(const FundsWithdrawal& withdrawal)
{
    // Must come first: below, whatever isn't the sender is written as the sponsor.
    if (std::holds_alternative<FundsWithdrawal::FromAllowance>(withdrawal.source))
        return refuse("Unsupported funds withdrawal source");
    const bool is_sender = std::holds_alternative<FundsWithdrawal::FromSender>(withdrawal.source);
    // The coin type T is written inside the framework's balance type, as balance::Balance<T>.
    return Value{{"max_amount", std::to_string(std::get<std::uint64_t>(withdrawal.maximum))},
                 {"type", fmt::format("{}::balance::Balance<{}>", prefixed_hex(sui_framework),
                                      full_text(std::get<TypeTag>(withdrawal.coin_type)))},
                 {"withdraw_from", is_sender ? "sender" : "sponsor"}};
}

// As the network computes it: hashes of the modules and the dependencies' ids, sorted, under one hash.
std::string package_digest(const std::vector<base::Bytes>& modules, const std::vector<ObjectID>& dependencies)
{
    // Modules go in as hashes and dependencies as their plain ids, so two modules and three
    // dependencies make five parts.
    std::vector<base::Bytes> parts;
    for (const auto& module : modules)
        parts.push_back(base::blake2b(32, {}, module));
    for (const auto& dependency : dependencies)
        parts.push_back(base::copy(dependency));
    // Hashes and ids are sorted together, so the digest doesn't depend on the order in which the
    // transaction lists them.
    std::ranges::sort(parts);
    base::Bytes all;
    for (const auto& part : parts)
        base::append(all, part);
    return prefixed_hex(base::blake2b(32, {}, all));
}

Value ids_json(const std::vector<ObjectID>& ids)
{
    auto list = Value::array();
    for (const auto& id : ids)
        list.push_back(prefixed_hex(id));
    return list;
}

// Builds the arguments of one command; each kind has its own keys.
class Arguments
{
public:
    // Keeps references to both, so the inputs and the budget must outlive this object.
    Arguments(const std::vector<SuiCallArg>& inputs, Budget& budget) : inputs_(inputs), budget_(budget) {}

    quorvant::Result<Value> operator()(const SuiProgrammableMoveCall& call)
    {
        return Value{{"arguments", TRY(list(call.arguments))}};
    }
    quorvant::Result<Value> operator()(const TransferObjects& transfer)
    {
        auto value = Value{{"objects", TRY(list(transfer.objects))}};
        // The slot makes a pure input show as a plain hex address instead of under a "pure" key.
        value["recipient"] = TRY(argument_json(transfer.recipient, Slot::Address));
        return value;
    }
    quorvant::Result<Value> operator()(const SplitCoins& split)
    {
        auto value = Value{{"coin", TRY(argument_json(split.coin))}};
        // Number slots turn 8 pure bytes into a decimal string.
        value["amounts"] = TRY(list(split.amounts, Slot::Number));
        return value;
    }
    quorvant::Result<Value> operator()(const MergeCoins& merge)
    {
        auto value = Value{{"destination", TRY(argument_json(merge.destination))}};
        value["sources"] = TRY(list(merge.sources));
        return value;
    }
    quorvant::Result<Value> operator()(const MakeMoveVec& vector)
    {
        return Value{{"elements", TRY(list(vector.elements))}};
    }
    quorvant::Result<Value> operator()(const Publish& publish)
    {
        // The modules' bytes don't appear in the output; the digest stands for them.
        return Value{{"dependencies", ids_json(publish.dependencies)},
                     {"package_digest", package_digest(publish.modules, publish.dependencies)}};
    }
    quorvant::Result<Value> operator()(const Upgrade& upgrade)
    {
        auto value = Value{{"ticket", TRY(argument_json(upgrade.ticket))}};
        value["dependencies"] = ids_json(upgrade.dependencies);
        value["package"] = prefixed_hex(upgrade.package);
        value["package_digest"] = package_digest(upgrade.modules, upgrade.dependencies);
        return value;
    }

private:
    quorvant::Result<Value> list(const SuiArguments& arguments, Slot slot = Slot::General)
    {
        auto values = Value::array();
        for (const auto& argument : arguments)
            values.push_back(TRY(argument_json(argument, slot)));
        return values;
    }

    quorvant::Result<Value> argument_json(const SuiArgument& argument, Slot slot = Slot::General)
    {
        if (const auto* input = std::get_if<Input>(&argument))
            return input_json(input->index, slot);
        // Results are accepted in every slot, since their values aren't known from the transaction
        // and can't be checked. The gas coin can be neither an address nor a number, so the slot
        // matters for it below.
        if (const auto* result = std::get_if<CommandResult>(&argument))
            return budget_.charge_value({{"result", result->command}});
        // Two numbers in braces make a JSON array, as in {"nested_result":[3,1]}.
        if (const auto* result = std::get_if<NestedResult>(&argument))
            return budget_.charge_value({{"nested_result", {result->command, result->result}}});
        if (slot != Slot::General)
            return refuse("Gas coin in an address or u64 slot");
        return budget_.charge_value({{"gas_coin", true}});
    }

    quorvant::Result<Value> input_json(std::size_t index, Slot slot)
    {
        if (index >= inputs_.size())
            return refuse(fmt::format("Input {} is out of range", index));
        const auto& input = inputs_[index];
        if (const auto* pure = std::get_if<Pure>(&input))
            return pure_json(pure->bytes, slot);
        // Only pure bytes can hold an address or a number; objects and withdrawals fit general
        // slots alone.
        if (slot != Slot::General)
            return refuse("Object or funds withdrawal in an address or u64 slot");
        if (const auto* object = std::get_if<ObjectInput>(&input))
            return budget_.charge_value({{"object", std::visit(ObjectJson(), *object)}});
        return budget_.charge_value({{"funds_withdrawal", TRY(withdrawal_json(std::get<FundsWithdrawal>(input)))}});
    }

    quorvant::Result<Value> pure_json(base::ByteView bytes, Slot slot)
    {
        // The fixed text takes 13 characters and each byte two hex digits, so 32 bytes are charged
        // as 2 * 32 + 13 = 77.
        constexpr std::size_t around = std::string_view(R"({"pure":"0x"})").size();
        switch (slot) {
        case Slot::General:
            TRY(budget_.charge(2 * bytes.size() + around)); // before the text is made
            return Value{{"pure", prefixed_hex(bytes)}};
        case Slot::Address:
            if (bytes.size() != 32)
                return refuse("Address argument is not 32 bytes");
            return budget_.charge_value(prefixed_hex(bytes));
        // Leaves the switch for the u64 reading below; the other two cases have returned by then.
        case Slot::Number:
            break;
        }
        if (bytes.size() != 8)
            return refuse("u64 argument is not 8 bytes");
        // Bytes 01 01 followed by six zeros give "257", charged as 5 bytes with its quotes.
        return budget_.charge_value(std::to_string(base::read_little_endian<std::uint64_t>(bytes)));
    }

    const std::vector<SuiCallArg>& inputs_;
    Budget& budget_;
};

quorvant::Result<SuiIntermediateCommand> build_command(const SuiCommand& command, Arguments& arguments)
{
    SuiIntermediateCommand built;
    built.kind = kinds[command.index()];
    // Only calls fill package, module and function; for other commands they keep their initial
    // values.
    if (const auto* call = std::get_if<SuiProgrammableMoveCall>(&command)) {
        built.package = prefixed_hex(call->package);
        built.module = call->module.text;
        built.function = call->function.text;
        std::ranges::transform(call->type_arguments, std::back_inserter(built.type_arguments), full_text);
    }
    // A vector's element type is optional in the transaction, and without it the list of type
    // arguments stays empty.
    if (const auto* vector = std::get_if<MakeMoveVec>(&command); vector != nullptr && vector->element_type)
        built.type_arguments.push_back(full_text(*vector->element_type));
    // The visitor is passed by reference, so each command charges the same budget.
    built.arguments = to_canonical_string(TRY(std::visit(arguments, command)));
    return built;
}

Value optional_text(const std::optional<std::uint64_t>& number)
{
    // An absent bound becomes JSON null, so its key is still there.
    return number ? Value(std::to_string(*number)) : Value();
}

quorvant::Result<std::string> expiration_text(const TransactionExpiration& expiration)
{
    // No expiration is an empty string, not an empty JSON object.
    if (std::holds_alternative<NoExpiration>(expiration))
        return "";
    if (const auto* end = std::get_if<ExpiresAtEpoch>(&expiration))
        return to_canonical_string({{"epoch", std::to_string(end->epoch)}});
    const auto* during = std::get_if<ValidDuring>(&expiration);
    if (during == nullptr)
        return refuse("Unsupported transaction expiration");
    return to_canonical_string({{"chain", prefixed_hex(during->chain.bytes)},
                                {"max_epoch", optional_text(during->max_epoch)},
                                {"max_timestamp", optional_text(during->max_timestamp)},
                                {"min_epoch", optional_text(during->min_epoch)},
                                {"min_timestamp", optional_text(during->min_timestamp)},
                                {"nonce", std::to_string(during->nonce)}});
}

} // namespace

quorvant::Result<SuiIntermediateOutput> build_intermediate_output(const TransactionDataV1& transaction)
{
    // Matches this one alternative; the system form that the converter also renders is refused
    // here.
    const auto* program = std::get_if<ProgrammableTransaction>(&transaction.kind);
    if (program == nullptr)
        return refuse("Sui intermediate output only covers programmable transactions");

    SuiIntermediateOutput output;
    output.sender = prefixed_hex(transaction.sender);
    // Declared before Arguments, which refers to it, and outside the loop so that all commands
    // share it.
    Budget budget;
    Arguments arguments(program->inputs, budget);
    for (const auto& command : program->commands)
        output.commands.push_back(TRY(build_command(command, arguments)));
    output.gas = {std::to_string(transaction.gas.budget),
                  std::to_string(transaction.gas.price),
                  prefixed_hex(transaction.gas.owner),
                  {}};
    for (const auto& object : transaction.gas.payment)
        output.gas.payment.push_back(to_canonical_string(object_ref_json(object)));
    output.expiration = TRY(expiration_text(transaction.expiration));
    return output;
}

} // namespace quorvant_sui
