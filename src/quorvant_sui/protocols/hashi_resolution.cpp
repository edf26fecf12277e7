/*
 * Works out what a Hashi call really does by tracing its arguments back, or its result forward,
 * through the transaction block. A Resolver is made for one call: deposits are followed back
 * through two utxo calls to their inputs, withdrawals back to the source of the balance, and
 * cancellations forward to the address that gets the refund. Each value read from an input is
 * first checked to be unchanged up to the command that consumes it. A shape that isn't recognized
 * becomes an error, so no amount or address is guessed. The resolved structs also list the
 * commands that were passed on the way.
 */
#include "quorvant_sui/protocols/hashi_resolution.h"

#include "base/bech32.h"
#include "quorvant_sui/inputs.h"

#include <algorithm>

#include <fmt/format.h>

namespace quorvant_sui::protocols
{
namespace
{

namespace packed = base::packed;
using ptb::is_balance_call;
using ptb::is_coin_call;
using ptb::missing;
using quorvant::QuorvantError;

// Whether a package is a version of the deployment's package.
bool owns_package(const HashiDeployment& deployment, const SuiAddress& package)
{
    // An upgraded Sui package gets a new address while its existing types keep the first one.
    // Entries with the same type_origin are therefore versions of one bridge, and a transaction
    // may mix calls to them.
    return std::ranges::any_of(hashi_deployments, [&](const HashiDeployment& other) {
        return other.type_origin == deployment.type_origin && other.package == package;
    });
}

quorvant::Result<std::string> bitcoin_txid_display(base::ByteView bytes)
{
    if (bytes.size() != 32)
        return undecoded(fmt::format("Bitcoin txid must be 32 bytes, got {}", bytes.size()));
    // Bitcoin shows transaction ids in reverse byte order: bytes 01 02 ... 1f 20 are displayed as
    // 201f...0201. Without this the id wouldn't match what wallets and explorers show.
    return base::hex(base::Bytes(bytes.rbegin(), bytes.rend()));
}

quorvant::Result<std::optional<SuiAddress>> decode_optional_address(base::ByteView bytes)
{
    // In BCS an option is a byte 0 for none, or a byte 1 and then the value. Malformed bytes must
    // stay an error, because an empty result makes the display say that nobody is credited.
    auto address = packed::read<std::optional<SuiAddress>>(bytes, packed::bcs);
    if (!address)
        return undecoded("Invalid derivation_path encoding: " + address.error());
    return *address;
}

quorvant::Result<std::string> encode_bitcoin_address(base::ByteView bytes, bool is_testnet)
{
    // The argument is a BCS byte vector, so a length prefix is read off before the program itself.
    const auto program = packed::read<base::Bytes>(bytes, packed::bcs);
    if (!program)
        return undecoded("Invalid bitcoin_address encoding: " + program.error());
    // The length alone decides the kind: 20 bytes are P2WPKH, 32 bytes are P2TR, and other lengths
    // are refused.
    const bool is_taproot = program->size() == 32;
    if (program->size() != 20 && !is_taproot)
        return undecoded(fmt::format("Bitcoin address must be a 20-byte P2WPKH or 32-byte P2TR program, got {} bytes",
                                     program->size()));
    // The bool becomes the first word, 0 for P2WPKH and 1 for P2TR. The program follows in groups
    // of five bits: 20 bytes are 160 bits and give 32 words, so 33 with the version.
    base::Bytes words{is_taproot}; // the version
    base::append(words, base::to_five_bits(*program));
    // Witness version 0 requires the Bech32 checksum and version 1 requires Bech32m; with the
    // wrong one, wallets reject the address.
    return base::bech32({is_testnet ? "tb" : "bc", std::move(words),
                         is_taproot ? base::Bech32Checksum::Bech32m : base::Bech32Checksum::Bech32});
}

// Holds references to the block, the arguments and the deployment, so it is meant to be used up
// within one expression, as the functions at the end do. Only the withdrawal path uses commands_,
// which collects the commands passed so far.
class Resolver
{
public:
    Resolver(const VisualizerContext& context, const SuiArguments& arguments, const HashiDeployment& deployment)
        : block_(context.block),
          place_(context.command_index),
          arguments_(arguments),
          deployment_(deployment),
          btc_type_(fmt::format("0x{}::btc::BTC", short_hex(deployment.type_origin)))
    {
    }

    quorvant::Result<DepositUtxo> resolve_utxo()
    {
        // Argument 1 of the deposit must come from utxo::utxo, whose argument 0 must come from
        // utxo::utxo_id. The txid and output index are read from the inner call, the amount and
        // recipient from the outer one.
        const auto utxo = TRY(producing_hashi_call(arguments_, 1, place_, "utxo"));
        // call() can't be null here, because producing_hashi_call only succeeds for a Move call.
        const auto& utxo_arguments = block_.call(utxo)->arguments;
        const auto id = TRY(producing_hashi_call(utxo_arguments, 0, utxo, "utxo_id"));
        const auto& id_arguments = block_.call(id)->arguments;

        DepositUtxo deposit;
        // Inputs are checked up to the call that reads them (id or utxo), not up to the deposit. A
        // later change no longer affects the value that was built.
        deposit.txid = TRY(bitcoin_txid_display(TRY(pure_bytes(id_arguments, 0, id, "txid"))));
        deposit.output_index = TRY(decode_number<std::uint32_t>(*TRY(input(id_arguments, 1, id, "vout"))));
        deposit.amount = TRY(decode_number<std::uint64_t>(*TRY(input(utxo_arguments, 1, utxo, "amount"))));
        deposit.recipient = TRY(decode_optional_address(TRY(pure_bytes(utxo_arguments, 2, utxo, "derivation_path"))));
        deposit.commands = {id, utxo};
        return deposit;
    }

    quorvant::Result<HashiWithdrawal> resolve_withdrawal()
    {
        // Looks at all inputs before any tracing, so a sponsor withdrawal is refused even if it
        // doesn't feed this balance.
        if (std::ranges::any_of(block_.inputs(), draws_on_sponsor))
            return missing("Withdrawing from the sponsor's address balance is not supported");
        const auto balance = TRY(ptb::argument_at(arguments_, 2, "btc"));
        const auto producer = TRY(ptb::producing_command(block_, place_, balance, "btc"));
        const auto* call = block_.call(producer);
        const bool is_redeemed = call != nullptr && is_balance_call(*call, "redeem_funds");
        // Past this test, call is not null and is one of the two accepted functions, which the
        // lines below rely on.
        if (!is_redeemed && (call == nullptr || !is_coin_call(*call, "into_balance")))
            return missing("Withdrawal balance is not produced by 0x2::coin::into_balance or "
                           "0x2::balance::redeem_funds");
        // Checks the coin type once for both ways. Move's typing then ties the coin that goes into
        // into_balance to the same type.
        if (call->type_arguments.empty() || !is_btc(call->type_arguments[0]))
            return missing(fmt::format("Withdrawal balance is not a Balance<{}>", btc_type_));
        // A balance that was joined or split after it was made would no longer hold the amount
        // found below.
        TRY(ensure_untouched(balance, place_, "btc"));

        HashiWithdrawal withdrawal;
        // Must be set before the amount is resolved, as resolve_coin_amount appends to it. With a
        // split at 0 and into_balance at 1, the list ends as {1, 0}.
        commands_ = {producer};
        withdrawal.amount = TRY(is_redeemed ? resolve_redeemed_amount(call->arguments, producer)
                                            : resolve_coin_amount(call->arguments, producer));
        withdrawal.bitcoin_address = TRY(encode_bitcoin_address(
            TRY(pure_bytes(arguments_, 3, place_, "bitcoin_address")), deployment_.is_bitcoin_testnet));
        withdrawal.commands = std::move(commands_);
        return withdrawal;
    }

    quorvant::Result<Cancellation> resolve_cancellation()
    {
        Cancellation cancellation;
        cancellation.request_id = TRY(pure_address(*TRY(input(arguments_, 1, place_, "request_id"))));

        // The cancel call returns the refund as its result 0. From here the trace goes forward,
        // and each value must have a single consumer, or part of the refund could go elsewhere.
        const auto balance = TRY(ptb::output(place_, 0));
        const auto conversion = TRY(ptb::only_consumer(block_, place_, balance, "refund balance"));
        const auto* call = block_.call(conversion);
        if (call == nullptr || !is_coin_call(*call, "from_balance") || !passes_btc(*call, 1, balance))
            return unsupported_refund();
        const auto coin = TRY(ptb::output(conversion, 0));
        const auto transfer = TRY(ptb::only_consumer(block_, conversion, coin, "refund coin"));
        const auto recipient = TRY(refund_recipient(transfer, coin));
        TRY(ensure_untouched(recipient, transfer, "recipient"));
        // The address is read from an input, so a recipient computed by another command is an
        // error.
        cancellation.recipient = TRY(pure_address(*TRY(ptb::input_at(block_, recipient, "recipient"))));
        // The caller compares the size of this list with the block to see whether the cancellation
        // stands alone, so both commands must be in it.
        cancellation.commands = {conversion, transfer};
        return cancellation;
    }

private:
    static bool draws_on_sponsor(const SuiCallArg& candidate)
    {
        // std::get_if on the variant gives null for other kinds of input, so those don't count.
        const auto* withdrawal = std::get_if<FundsWithdrawal>(&candidate);
        return withdrawal != nullptr && std::holds_alternative<FundsWithdrawal::FromSponsor>(withdrawal->source);
    }

    static std::unexpected<QuorvantError> unsupported_refund()
    {
        return missing("Cancelled withdrawal is not refunded through 0x2::coin::from_balance and then "
                       "0x2::coin::send_funds or TransferObjects");
    }

    bool is_btc(const TypeTag& type) const { return type_tag_to_string(type) == btc_type_; }

    // Whether a call's only type argument is the bridge's bitcoin, and the value is the first of so many arguments.
    bool passes_btc(const SuiProgrammableMoveCall& call, std::size_t arguments, const SuiArgument& value) const
    {
        // The exact argument count keeps a call with an unexpected signature from passing as a
        // known one.
        return call.type_arguments.size() == 1 && is_btc(call.type_arguments[0]) &&
               call.arguments.size() == arguments && ptb::refers_to(call.arguments[0], value);
    }

    quorvant::Result<SuiArgument> refund_recipient(std::size_t place, const SuiArgument& coin) const
    {
        const auto* call = block_.call(place);
        // send_funds takes the coin and then the recipient, hence two arguments and the address at
        // position 1.
        if (call != nullptr && is_coin_call(*call, "send_funds") && passes_btc(*call, 2, coin))
            return call->arguments[1];
        const auto* transfer = std::get_if<TransferObjects>(&block_.commands()[place]);
        // The refund coin must be the only object. Others would go to the same address without the
        // display mentioning them.
        if (transfer != nullptr && transfer->objects.size() == 1 && ptb::refers_to(transfer->objects[0], coin))
            return transfer->recipient;
        return unsupported_refund();
    }

    quorvant::Result<void> ensure_untouched(const SuiArgument& value, std::size_t consumer, std::string_view name) const
    {
        // These calls only read the value or take it as a copy, so an input handed to them still
        // has its original bytes afterwards. For example, an address used by an earlier send_funds
        // can be used again. Other uses are judged by ensure_unmodified_before.
        const auto exempt = [this](const SuiProgrammableMoveCall& call) {
            return is_balance_call(call, "value") || is_coin_call(call, "value") || is_coin_call(call, "send_funds") ||
                   is_coin_call(call, "from_balance") || is_utxo_call(deployment_, call);
        };
        return ptb::ensure_unmodified_before(block_, value, consumer, name, exempt, ptb::Transfers::Change);
    }

    // The input behind an argument, as the command that consumes it finds it.
    quorvant::Result<const SuiCallArg*> input(const SuiArguments& arguments, std::size_t position, std::size_t consumer,
                                              std::string_view name) const
    {
        // The order matters: the argument is proven unchanged before its input is handed out, so
        // callers can decode the result directly.
        const auto argument = TRY(ptb::argument_at(arguments, position, name));
        TRY(ensure_untouched(argument, consumer, name));
        return ptb::input_at(block_, argument, name);
    }
    quorvant::Result<base::ByteView> pure_bytes(const SuiArguments& arguments, std::size_t position,
                                                std::size_t consumer, std::string_view name) const
    {
        return pure_bcs_bytes(*TRY(input(arguments, position, consumer, name)));
    }

    quorvant::Result<std::size_t> producing_hashi_call(const SuiArguments& arguments, std::size_t position,
                                                       std::size_t consumer, std::string_view function) const
    {
        // The function name also serves as the argument's name in error messages.
        const auto argument = TRY(ptb::argument_at(arguments, position, function));
        const auto producer = TRY(ptb::producing_command(block_, consumer, argument, function));
        const auto* call = block_.call(producer);
        // is_utxo_call accepts both utxo functions, so the name is compared as well; otherwise a
        // utxo_id could stand where a utxo is expected.
        if (call == nullptr || !is_utxo_call(deployment_, *call) || call->function.text != function)
            return missing(fmt::format("Expected argument to come from Hashi `utxo::{}`", function));
        TRY(ensure_untouched(argument, consumer, function));
        return producer;
    }

    quorvant::Result<std::uint64_t> resolve_coin_amount(const SuiArguments& arguments, std::size_t consumer)
    {
        const auto coin = TRY(ptb::argument_at(arguments, 0, "coin"));
        // The gas coin holds SUI, not the bridge's bitcoin.
        if (std::holds_alternative<GasCoin>(coin))
            return missing("The gas coin cannot fund an hBTC withdrawal");
        // An input coin is only a reference to an object; its balance is on the chain, so no
        // amount could be shown.
        if (std::holds_alternative<Input>(coin))
            return missing("Withdrawing a whole coin is not supported: its amount is not part of the transaction");
        const auto producer = TRY(ptb::producing_command(block_, consumer, coin, "withdrawal coin"));
        TRY(ensure_untouched(coin, consumer, "withdrawal coin"));
        commands_.push_back(producer);
        // A coin redeemed from an address balance has its amount in the withdrawal input, as with
        // the balance form.
        if (const auto* call = block_.call(producer); call != nullptr && is_coin_call(*call, "redeem_funds"))
            return resolve_redeemed_amount(call->arguments, producer);
        const auto* split = std::get_if<SplitCoins>(&block_.commands()[producer]);
        if (split == nullptr)
            return missing("Withdrawal coin is not produced by SplitCoins or 0x2::coin::redeem_funds");
        // The split's source may itself be a piece of the gas coin, so the whole chain of splits
        // is examined.
        if (TRY(split_from_gas_coin(split->coin, producer)))
            return missing("The gas coin cannot fund an hBTC withdrawal");
        // Inputs and the gas coin were refused above, so the coin is a command's result and
        // std::get fits. Its index picks the amount: with amounts 500 and 700, result 1 gives 700.
        const auto part = std::get<NestedResult>(ptb::canonical(coin)).result;
        if (part >= split->amounts.size())
            return missing("SplitCoins amount for the withdrawal coin not found");
        return decode_number<std::uint64_t>(*TRY(input(split->amounts, part, producer, "split amount")));
    }

    quorvant::Result<bool> split_from_gas_coin(SuiArgument coin, std::size_t consumer) const
    {
        // Walks back from split to split. If command 0 splits the gas coin and command 1 splits
        // that piece, the walk starts with the piece, finds command 0 and ends at the gas coin
        // with true. A source made by something other than a split ends it with false. Each
        // producer lies before its consumer, so the loop ends.
        while (std::holds_alternative<NestedResult>(ptb::canonical(coin))) {
            consumer = TRY(ptb::producing_command(block_, consumer, coin, "split source"));
            const auto* split = std::get_if<SplitCoins>(&block_.commands()[consumer]);
            if (split == nullptr)
                return false;
            coin = split->coin;
        }
        return std::holds_alternative<GasCoin>(coin);
    }

    quorvant::Result<std::uint64_t> resolve_redeemed_amount(const SuiArguments& arguments, std::size_t consumer) const
    {
        // input() refuses a withdrawal that an earlier command may have altered, so its stated
        // maximum is still what gets redeemed.
        const auto* withdrawal = std::get_if<FundsWithdrawal>(TRY(input(arguments, 0, consumer, "withdrawal")));
        if (withdrawal == nullptr)
            return missing("Redeemed withdrawal is not a funds withdrawal input");
        // The withdrawal names its own coin type, which is compared apart from the call's type
        // argument.
        if (!is_btc(std::get<TypeTag>(withdrawal->coin_type)))
            return missing(fmt::format("Funds withdrawal is not denominated in {}", btc_type_));
        return std::get<std::uint64_t>(withdrawal->maximum);
    }

    const ptb::Block& block_;
    std::size_t place_;
    const SuiArguments& arguments_;
    const HashiDeployment& deployment_;
    std::string btc_type_;
    std::vector<std::size_t> commands_;
};

} // namespace

quorvant::Result<DepositUtxo> resolve_utxo(const VisualizerContext& context, const SuiArguments& arguments,
                                           const HashiDeployment& deployment)
{
    return Resolver(context, arguments, deployment).resolve_utxo();
}

quorvant::Result<HashiWithdrawal> resolve_withdrawal(const VisualizerContext& context, const SuiArguments& arguments,
                                                     const HashiDeployment& deployment)
{
    return Resolver(context, arguments, deployment).resolve_withdrawal();
}

quorvant::Result<Cancellation> resolve_cancellation(const VisualizerContext& context, const SuiArguments& arguments,
                                                    const HashiDeployment& deployment)
{
    return Resolver(context, arguments, deployment).resolve_cancellation();
}

const HashiDeployment* deployment_for(const SuiAddress& package)
{
    // Compares the exact package address, so each version needs its own entry in the table. An
    // unknown package gives null, which the caller must rule out before using the result.
    const auto* deployment = std::ranges::find(hashi_deployments, package, &HashiDeployment::package);
    return deployment == std::end(hashi_deployments) ? nullptr : deployment;
}

bool is_utxo_call(const HashiDeployment& deployment, const SuiProgrammableMoveCall& call)
{
    // Accepts every listed version of the same bridge, but not another deployment's package, so
    // test and main networks don't mix.
    return owns_package(deployment, call.package) && call.module.text == "utxo" &&
           (call.function.text == "utxo" || call.function.text == "utxo_id");
}

} // namespace quorvant_sui::protocols
