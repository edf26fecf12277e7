/*
 * Describes a Sui transaction as plain records and variants, from the argument of a command up to
 * TransactionData. The tuple `members` tells what a record consists of, and the place of an
 * alternative in its variant is the number that stands for it on the chain. So the order in both
 * is part of the format: a swap may still compile and gives other bytes. Commands point to inputs
 * and to other commands by position. SuiTransactionWrapper turns text or bytes into these records,
 * and encode turns them back into what is signed.
 */
#pragma once

#include "quorvant/errors.h"
#include "quorvant_sui/system_transaction.h"
#include "quorvant_sui/types.h"

#include <cstdint>
#include <expected>
#include <optional>
#include <string>
#include <string_view>
#include <tuple>
#include <variant>
#include <vector>

// Sui's transaction format. Each record lists its members in the order in which the chain writes them.
namespace quorvant_sui
{

// What a command works on.
struct GasCoin : Unit {
};
// A place in ProgrammableTransaction::inputs, counted from 0.
struct Input {
    std::uint16_t index = 0;
    static constexpr auto members = std::tuple(&Input::index);
    auto operator<=>(const Input&) const = default;
};
// CommandResult{1} and NestedResult{1, 0} compare as different, because a variant compares the
// place of its alternative first. Code that looks for equal values, such as with_elements,
// therefore passes them through ptb::canonical before it compares them.
struct CommandResult {
    std::uint16_t command = 0;
    static constexpr auto members = std::tuple(&CommandResult::command);
    auto operator<=>(const CommandResult&) const = default;
};
// One result out of several: after a SplitCoins at place 3 with two amounts, {3, 0} is the coin
// for the first and {3, 1} the coin for the second.
struct NestedResult {
    std::uint16_t command = 0;
    std::uint16_t result = 0;
    static constexpr auto members = std::tuple(&NestedResult::command, &NestedResult::result);
    auto operator<=>(const NestedResult&) const = default;
};
using SuiArgument = std::variant<GasCoin, Input, CommandResult, NestedResult>;
using SuiArguments = std::vector<SuiArgument>;

struct SuiProgrammableMoveCall {
    ObjectID package{};
    Identifier module;
    Identifier function;
    std::vector<TypeTag> type_arguments;
    SuiArguments arguments;
    static constexpr auto members = std::tuple(
        &SuiProgrammableMoveCall::package, &SuiProgrammableMoveCall::module, &SuiProgrammableMoveCall::function,
        &SuiProgrammableMoveCall::type_arguments, &SuiProgrammableMoveCall::arguments);
};
// The recipient is an argument like the objects, not an address. read_recipient has to find the
// input behind it to learn who gets them.
struct TransferObjects {
    SuiArguments objects;
    SuiArgument recipient;
    static constexpr auto members = std::tuple(&TransferObjects::objects, &TransferObjects::recipient);
};
struct SplitCoins {
    SuiArgument coin;
    SuiArguments amounts;
    static constexpr auto members = std::tuple(&SplitCoins::coin, &SplitCoins::amounts);
};
// The sources cease to exist and their value goes to the destination, so whoever owns the
// destination owns the value afterwards. visualize_lost_merge rests on this.
struct MergeCoins {
    SuiArgument destination;
    SuiArguments sources;
    static constexpr auto members = std::tuple(&MergeCoins::destination, &MergeCoins::sources);
};
struct Publish {
    std::vector<base::Bytes> modules;
    std::vector<ObjectID> dependencies;
    static constexpr auto members = std::tuple(&Publish::modules, &Publish::dependencies);
};
// The type may be left out if the elements are objects, whose types the chain knows. An empty list
// needs it, as there is no element to tell the type.
struct MakeMoveVec {
    std::optional<TypeTag> element_type;
    SuiArguments elements;
    static constexpr auto members = std::tuple(&MakeMoveVec::element_type, &MakeMoveVec::elements);
};
struct Upgrade {
    std::vector<base::Bytes> modules;
    std::vector<ObjectID> dependencies;
    ObjectID package{};
    SuiArgument ticket;
    static constexpr auto members =
        std::tuple(&Upgrade::modules, &Upgrade::dependencies, &Upgrade::package, &Upgrade::ticket);
};
using SuiCommand =
    std::variant<SuiProgrammableMoveCall, TransferObjects, SplitCoins, MergeCoins, Publish, MakeMoveVec, Upgrade>;

// As logs and rows name them: "NestedResult(0,1)", "SplitCoins(GasCoin,Input(0))". Modules are left out.
std::string to_string(const SuiArgument& argument);
std::string to_string(const SuiCommand& command);
// "0x…::module::function", with all digits of the package.
std::string full_name(const SuiProgrammableMoveCall& call);

// What a transaction brings along for its commands.
struct Pure {
    // The bytes don't say which type they have; that follows from the command that uses them. As a
    // recipient they must be exactly 32 bytes long.
    base::Bytes bytes;
    static constexpr auto members = std::tuple(&Pure::bytes);
};

// Has the same content as ReceivingObject. They are types of their own so that ObjectInput can
// tell them apart and each has its own number.
struct OwnedObject : ObjectReference {
}; // or an immutable one
struct SharedObject {
    struct Immutable : Unit {
    };
    struct Mutable : Unit {
    };
    struct NonExclusiveWrite : Unit {
    };

    ObjectID id{};
    // The version at which the object became shared, not its current one, which the signer can't
    // know in advance.
    std::uint64_t initial_version = 0;
    std::variant<Immutable, Mutable, NonExclusiveWrite> mutability;
    static constexpr auto members =
        std::tuple(&SharedObject::id, &SharedObject::initial_version, &SharedObject::mutability);
};
struct ReceivingObject : ObjectReference {
};
using ObjectInput = std::variant<OwnedObject, SharedObject, ReceivingObject>;

struct FundsWithdrawal {
    struct FromSender : Unit {
    };
    struct FromSponsor : Unit {
    };
    struct FromAllowance {
        SuiAddress funder{};
        ObjectID allowance{};
        static constexpr auto members = std::tuple(&FromAllowance::funder, &FromAllowance::allowance);
    };

    // A variant with one alternative still has its number in front. A maximum of 5 thus takes nine
    // bytes: a 0, then eight for the value. A bare integer here would shift all that follows.
    std::variant<std::uint64_t> maximum;
    std::variant<TypeTag> coin_type; // of the balance
    std::variant<FromSender, FromSponsor, FromAllowance> source;
    static constexpr auto members =
        std::tuple(&FundsWithdrawal::maximum, &FundsWithdrawal::coin_type, &FundsWithdrawal::source);
};
using SuiCallArg = std::variant<Pure, ObjectInput, FundsWithdrawal>;

// The reference points into the argument, so the argument must outlive it. Don't pass a temporary
// and keep the result.
const ObjectID& object_id(const ObjectInput& object);

// Both lists are addressed by index from within the commands. Taking out, adding or moving an
// entry changes the meaning of each Input, CommandResult and NestedResult that points behind it.
struct ProgrammableTransaction {
    std::vector<SuiCallArg> inputs;
    std::vector<SuiCommand> commands;
    static constexpr auto members = std::tuple(&ProgrammableTransaction::inputs, &ProgrammableTransaction::commands);
};
// Takes over `members` from its base and differs only by its place in TransactionKind, 10 instead
// of 0.
struct ProgrammableSystemTransaction : ProgrammableTransaction {
}; // made by validators, never by a user

using TransactionKind =
    std::variant<ProgrammableTransaction, ChangeEpoch, Genesis, ConsensusCommitPrologue, AuthenticatorStateUpdate,
                 EndOfEpochTransaction, RandomnessStateUpdate, ConsensusCommitPrologueV2, ConsensusCommitPrologueV3,
                 ConsensusCommitPrologueV4, ProgrammableSystemTransaction>;

// The owner pays for the gas and is another account than the sender if the transaction is
// sponsored. GasCoin in a command means a coin of this owner, which is why the visualizer handles
// sender and gas owner separately.
struct GasData {
    std::vector<ObjectReference> payment;
    SuiAddress owner{};
    // For one unit of gas, whereas the budget is the limit for the whole transaction.
    std::uint64_t price = 0; // in MIST, as is the budget
    std::uint64_t budget = 0;
    static constexpr auto members = std::tuple(&GasData::payment, &GasData::owner, &GasData::price, &GasData::budget);
};

struct NoExpiration : Unit {
};
struct ExpiresAtEpoch {
    std::uint64_t epoch = 0;
    static constexpr auto members = std::tuple(&ExpiresAtEpoch::epoch);
};
struct ValidDuring {
    std::optional<std::uint64_t> min_epoch, max_epoch, min_timestamp, max_timestamp;
    // Ties the transaction to one network, so that it can't be carried out on another one.
    Digest chain;
    std::uint32_t nonce = 0;
    static constexpr auto members =
        std::tuple(&ValidDuring::min_epoch, &ValidDuring::max_epoch, &ValidDuring::min_timestamp,
                   &ValidDuring::max_timestamp, &ValidDuring::chain, &ValidDuring::nonce);
};
struct AllowedProposers {
    std::uint64_t epoch = 0;
    std::vector<std::uint32_t> proposers; // one at least

    static base::packed::Result<AllowedProposers> read(base::packed::Reader& reader);
    // This record has no `members`. The order is fixed here instead, and read must take the epoch
    // and the proposers in the same order.
    void write(base::packed::Writer& writer) const { writer.put(epoch).put(proposers); }
};
struct Validity {
    ValidDuring during;
    std::optional<AllowedProposers> allowed;
    static constexpr auto members = std::tuple(&Validity::during, &Validity::allowed);
};
using TransactionExpiration = std::variant<NoExpiration, ExpiresAtEpoch, ValidDuring, Validity>;

// TransactionData has this as its only alternative, so the number 0 precedes the kind in the
// encoded form.
struct TransactionDataV1 {
    TransactionKind kind;
    SuiAddress sender{};
    GasData gas;
    TransactionExpiration expiration;
    static constexpr auto members = std::tuple(&TransactionDataV1::kind, &TransactionDataV1::sender,
                                               &TransactionDataV1::gas, &TransactionDataV1::expiration);
};
using TransactionData = std::variant<TransactionDataV1>;

// The bytes that a signature covers, behind its intent.
base::Bytes encode(const TransactionDataV1& transaction);

// The network refuses longer transactions, signatures included.
inline constexpr std::size_t longest_transaction = 131'072;

// Checks the other limits of the network. They also bound the time that proofs and cards take here.
std::expected<void, std::string> check_limits(const ProgrammableTransaction& transaction, const GasData& gas);

// Reads a transaction, bare or with its signatures, which are dropped. Its text is hex or base64.
struct SuiTransactionWrapper {
    using Result = std::expected<SuiTransactionWrapper, quorvant::TransactionParseError>;

    TransactionDataV1 transaction;

    static Result from_string(std::string_view text);
    static Result from_bytes(base::ByteView bytes);
};

} // namespace quorvant_sui
