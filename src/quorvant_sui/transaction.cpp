/*
 * Turns text or bytes into a transaction, writes one back, prints its arguments and commands, and
 * holds it against the limits of the network. from_string decodes the text and passes the bytes to
 * from_bytes, where read_transaction tries a signed envelope first and bare transaction data
 * second. The signatures serve only to recognise the envelope and are then dropped. check_limits
 * stands apart: neither from_string nor from_bytes calls it, so whoever wants the limits checked
 * does so after reading.
 */
#include "quorvant_sui/transaction.h"

#include "quorvant/encodings.h"
#include "quorvant_sui/ptb.h"
#include "quorvant_sui/signature.h"

#include <algorithm>
#include <ranges>
#include <set>
#include <span>
#include <utility>

#include <fmt/format.h>
#include <fmt/ranges.h>

namespace quorvant_sui
{
namespace
{

namespace packed = base::packed;
using quorvant::TransactionParseError;

struct SenderSignedTransaction {
    base::ByteArray<3> intent{}; // what is signed, its version, and for which application
    TransactionData transaction;
    std::vector<UserSignature> signatures;
    static constexpr auto members = std::tuple(&SenderSignedTransaction::intent, &SenderSignedTransaction::transaction,
                                               &SenderSignedTransaction::signatures);
};

// Every mismatch gives an empty result instead of an error, because the same bytes may still be
// bare transaction data.
std::optional<TransactionData> read_signed(base::ByteView bytes)
{
    auto entries = packed::read<std::vector<SenderSignedTransaction>>(bytes, packed::bcs);
    // The envelope is a list on the wire, but exactly one transaction is expected in it.
    if (!entries || entries->size() != 1)
        return std::nullopt;
    auto& entry = entries->front();
    // All three intent bytes must be zero. A list without signatures passes, since all_of holds
    // for an empty range.
    if (entry.intent != base::ByteArray<3>{} || !std::ranges::all_of(entry.signatures, signature_matches_legacy_decode))
        return std::nullopt;
    return std::move(entry.transaction);
}

std::expected<TransactionData, std::string> read_transaction(base::ByteView bytes)
{
    // Comes before any decoding, so an oversized input is never parsed. The bound counts the bytes
    // as given, signatures and envelope included.
    if (bytes.size() > longest_transaction)
        return std::unexpected(fmt::format("The transaction has {} bytes, and the network takes {} at most",
                                           bytes.size(), longest_transaction));
    if (auto transaction = read_signed(bytes))
        return *std::move(transaction);
    if (auto transaction = packed::read<TransactionData>(bytes, packed::bcs))
        return *std::move(transaction);
    // The errors of both attempts are dropped; this one text stands for them.
    return std::unexpected("Unable to decode transaction data as either `SenderSignedData` or `TransactionData`");
}

// The prefix of the error stands in its text twice, because callers know it like this.
std::unexpected<TransactionParseError> unreadable(std::string text)
{
    const TransactionParseError error{TransactionParseError::Kind::DecodeError, std::move(text)};
    return std::unexpected(TransactionParseError{TransactionParseError::Kind::DecodeError, error.message()});
}

// A number that the network bounds.
struct Limit {
    // A plural noun, as it follows the number in the message of check.
    std::string_view what;
    std::size_t most;
};
constexpr Limit commands{"commands", 1024};
constexpr Limit arguments{"arguments in one command", 512};
constexpr Limit objects{"input objects", 2048};
constexpr Limit gas_objects{"gas objects", 256};
constexpr Limit type_arguments{"type arguments", 16};
constexpr Limit type_levels{"levels in a type argument", 16};
constexpr Limit pure_bytes{"bytes in one input", 16'384};

std::expected<void, std::string> check(const Limit& limit, std::size_t number)
{
    // The bound itself is allowed: 1024 commands pass, while 1025 give "The network refuses 1025
    // commands: it takes 1024 at most".
    if (number > limit.most)
        return std::unexpected(
            fmt::format("The network refuses {} {}: it takes {} at most", number, limit.what, limit.most));
    return {};
}

std::expected<void, std::string> check_types(std::span<const TypeTag> types)
{
    TRY(check(type_arguments, types.size()));
    // The depth is kept in the tag, so nested types needn't be walked here.
    for (const auto& type : types)
        TRY(check(type_levels, type.levels));
    return {};
}

std::string join(const SuiArguments& items)
{
    // The lambda is needed because to_string is overloaded and its bare name can't be passed on.
    return fmt::format("{}", fmt::join(items | std::views::transform([](const auto& a) { return to_string(a); }), ","));
}

std::string join(const std::vector<ObjectID>& ids)
{
    return fmt::format("{}", fmt::join(ids | std::views::transform(base::prefixed_hex), ","));
}

// Merges several lambdas into one callable for std::visit. With no generic case among them, a new
// alternative without a lambda of its own stops the build instead of printing something wrong.
template<class... Cases>
struct Overloaded : Cases... {
    using Cases::operator()...;
};

} // namespace

packed::Result<Digest> Digest::read(packed::Reader& reader)
{
    // The length has to be taken off the reader first, as the array read after it has none of its
    // own.
    if (TRY(reader.count(packed::Count::Uleb128)) != 32)
        return std::unexpected("a digest has 32 bytes");
    return Digest{TRY(reader.read<base::ByteArray<32>>())};
}

packed::Result<Genesis> Genesis::read(packed::Reader& reader)
{
    if (TRY(reader.length()) != 0)
        return std::unexpected("a chain's first objects aren't read");
    return Genesis{};
}

packed::Result<AllowedProposers> AllowedProposers::read(packed::Reader& reader)
{
    const auto epoch = TRY(reader.read<std::uint64_t>());
    auto proposers = TRY(reader.read<std::vector<std::uint32_t>>());
    // An empty list would decode without trouble, so it is refused explicitly.
    if (proposers.empty())
        return std::unexpected("a list of proposers is empty");
    return AllowedProposers{epoch, std::move(proposers)};
}

const ObjectID& object_id(const ObjectInput& object)
{
    // The spelled-out return type matters: without it the lambda would return a copy, and the
    // caller would get a reference to a dead temporary. The result lives only as long as the
    // object passed in.
    return std::visit([](const auto& reference) -> const ObjectID& { return reference.id; }, object);
}

std::string to_string(const SuiArgument& argument)
{
    // Items are separated by a comma without a space: result 1 of command 3 is NestedResult(3,1).
    constexpr Overloaded text{
        [](const GasCoin&) { return std::string("GasCoin"); },
        [](const Input& input) { return fmt::format("Input({})", input.index); },
        [](const CommandResult& result) { return fmt::format("Result({})", result.command); },
        [](const NestedResult& result) { return fmt::format("NestedResult({},{})", result.command, result.result); },
    };
    return std::visit(text, argument);
}

std::string full_name(const SuiProgrammableMoveCall& call)
{
    return fmt::format("{}::{}::{}", base::prefixed_hex(call.package), call.module.text, call.function.text);
}

std::string to_string(const SuiCommand& command)
{
    constexpr Overloaded text{
        [](const SuiProgrammableMoveCall& call) {
            // A lazy view: the names are made while formatting. Without type arguments the angle
            // brackets vanish too, so the text is MoveCall(p::m::f(GasCoin)) or
            // MoveCall(p::m::f<T>(GasCoin)).
            const auto types = call.type_arguments | std::views::transform(type_tag_to_string);
            return fmt::format("MoveCall({}{}({}))", full_name(call),
                               types.empty() ? std::string() : fmt::format("<{}>", fmt::join(types, ",")),
                               join(call.arguments));
        },
        [](const TransferObjects& transfer) {
            return fmt::format("TransferObjects([{}],{})", join(transfer.objects), to_string(transfer.recipient));
        },
        [](const SplitCoins& split) {
            // Unlike in TransferObjects, the list has no brackets:
            // SplitCoins(GasCoin,Input(0),Input(1)).
            return fmt::format("SplitCoins({},{})", to_string(split.coin), join(split.amounts));
        },
        [](const MergeCoins& merge) {
            return fmt::format("MergeCoins({},{})", to_string(merge.destination), join(merge.sources));
        },
        [](const Publish& publish) { return fmt::format("Publish(<modules>,{})", join(publish.dependencies)); },
        [](const MakeMoveVec& vector) {
            // Some stands directly before the type: type T and one input give
            // MakeMoveVec(SomeT,[Input(0)]).
            return fmt::format("MakeMoveVec({},[{}])",
                               vector.element_type ? "Some" + type_tag_to_string(*vector.element_type) : "None",
                               join(vector.elements));
        },
        [](const Upgrade& upgrade) {
            // The modules are replaced by a fixed placeholder, so two upgrades that differ only in
            // code print alike.
            return fmt::format("Upgrade(<modules>, {},{}, {})", to_string(upgrade.ticket), join(upgrade.dependencies),
                               base::prefixed_hex(upgrade.package));
        },
    };
    return std::visit(text, command);
}

base::Bytes encode(const TransactionDataV1& transaction)
{
    // Wrapping it in TransactionData puts the version in front, which from_bytes expects. No
    // envelope or signature is added.
    return packed::write(TransactionData(transaction), packed::bcs);
}

// Stops at the first limit exceeded, so the order of the checks decides which message a caller
// sees.
std::expected<void, std::string> check_limits(const ProgrammableTransaction& transaction, const GasData& gas)
{
    TRY(check(gas_objects, gas.payment.size()));
    TRY(check(commands, transaction.commands.size()));
    // Counts only inputs that are objects; gas objects have their own limit above, and pure inputs
    // are bounded by size below.
    TRY(check(objects, std::ranges::count_if(transaction.inputs, [](const SuiCallArg& input) {
                  return std::holds_alternative<ObjectInput>(input);
              })));
    for (const auto& input : transaction.inputs) {
        // The limit holds for each input by itself, not for their sum.
        if (const auto* pure = std::get_if<Pure>(&input))
            TRY(check(pure_bytes, pure->bytes.size()));
    }
    // Lives across all commands, so an object sent by two separate transfers is found as well as
    // one named twice in the same transfer.
    std::set<SuiArgument> sent;
    for (const auto& command : transaction.commands) {
        TRY(check(arguments, ptb::command_arguments(command).size()));
        if (const auto* call = std::get_if<SuiProgrammableMoveCall>(&command))
            TRY(check_types(call->type_arguments));
        // The single element type is passed as a span of length 1, so in effect only its levels
        // are tested.
        if (const auto* vector = std::get_if<MakeMoveVec>(&command); vector != nullptr && vector->element_type)
            TRY(check_types({&*vector->element_type, 1}));
        const auto* transfer = std::get_if<TransferObjects>(&command);
        // A command of another kind yields an empty list and the loop does nothing.
        for (const auto& object : transfer != nullptr ? transfer->objects : SuiArguments()) {
            // Compared in canonical form, and insert reports false for an argument that is already
            // in the set.
            if (!sent.insert(ptb::canonical(object)).second)
                return std::unexpected("The network refuses to transfer one object twice");
        }
    }
    return {};
}

SuiTransactionWrapper::Result SuiTransactionWrapper::from_string(std::string_view text)
{
    // Gives empty text a message of its own before any decoding is tried.
    if (text.empty())
        return unreadable("Transaction is empty");
    const auto bytes = quorvant::encodings::decode(text);
    return bytes ? from_bytes(*bytes) : unreadable(bytes.error());
}

SuiTransactionWrapper::Result SuiTransactionWrapper::from_bytes(base::ByteView bytes)
{
    auto transaction = read_transaction(bytes);
    if (!transaction)
        return unreadable(std::move(transaction).error());
    // std::get throws for any other alternative, so a further version of TransactionData would
    // have to be handled here.
    return SuiTransactionWrapper{std::get<TransactionDataV1>(*std::move(transaction))};
}

} // namespace quorvant_sui
