/*
 * Checks what the Sui converter shows for stored transactions, for the kinds that validators
 * write, and for transactions beyond the limits of the network. Stored ones are read by name,
 * outlined as text and compared with expected text; the others are built in place by of_kind() or
 * from raw hex. Limits are mostly tried on both sides, with the largest accepted value and the
 * next one.
 */
#include "tests/expected.h"
#include "tests/quorvant_sui/transactions.h"

#include <gtest/gtest.h>

using namespace quorvant_sui;

namespace
{

TEST(Converter, SaysWhatEachTransactionDoes)
{
    for (const auto& [name, value] : test::transactions().items()) {
        const auto encoding = value.get<std::string>();
        const auto wrapper = SuiTransactionWrapper::from_string(encoding);
        ASSERT_TRUE(wrapper) << name << ": " << wrapper.error().message();
        // Encoding must give back the very digits that were read, so no part of the transaction is
        // lost or normalized on the way.
        EXPECT_EQ(base::hex(encode(wrapper->transaction)), encoding) << name;
        test::expect_text(name, test::outline(*wrapper));
    }
}

SuiTransactionWrapper of_kind(TransactionKind kind)
{
    SuiTransactionWrapper wrapper;
    wrapper.transaction.kind = std::move(kind);
    return wrapper;
}

TEST(Converter, NamesWhatValidatorsWrite)
{
    // Takes a kind through encoding, hex, reading and encoding again before it is shown, so a
    // mistake in the layout appears as a read error or as different bytes. An error message is
    // returned in place of the title.
    const auto show = [](TransactionKind kind) {
        const auto bytes = encode(of_kind(std::move(kind)).transaction);
        const auto read = SuiTransactionWrapper::from_string(base::hex(bytes));
        if (!read)
            return read.error().message();
        EXPECT_EQ(encode(read->transaction), bytes);
        const auto result = SuiQuorvantConverter().to_quorvant_payload(*read, {.decode_transfers = true});
        return result ? fmt::format("{}, {} fields", result->payload.title, result->payload.fields.size())
                      : result.error().message();
    };
    using End = EndOfEpochTransaction;
    ConsensusCommitPrologueV3 commit;
    commit.sub_dag_index = 1;
    commit.assignments = CancelledTransactions<ObjectVersion>{{Digest(), {{{ObjectID(), 1}, 2}}}};
    AuthenticatorStateUpdate keys;
    keys.new_keys.push_back({"https://accounts.example.com", "key", "RSA", "AQAB", "x", "RS256", 1});

    EXPECT_EQ(show(ChangeEpoch{.packages = {{}}}), "Change Epoch, 2 fields");
    EXPECT_EQ(show(Genesis()), "Genesis, 2 fields");
    EXPECT_EQ(show(ConsensusCommitPrologue()), "Consensus Commit, 2 fields");
    EXPECT_EQ(show(keys), "Authenticator State Update, 2 fields");
    EXPECT_EQ(show(End{{End::AuthenticatorStateCreate(), End::BridgeStateCreate()}}),
              "End of Epoch Transaction, 2 fields");
    EXPECT_EQ(show(End{{End::ForwardingAddressRegistryCreate()}}),
              "Failed to parse transaction: Decode error: Unsupported end-of-epoch kind");
    EXPECT_EQ(show(RandomnessStateUpdate()), "Randomness State Update, 2 fields");
    EXPECT_EQ(show(ConsensusCommitPrologueV2()), "Consensus Commit Prologue V2, 2 fields");
    EXPECT_EQ(show(commit), "Consensus Commit Prologue V3, 2 fields");
    EXPECT_EQ(show(ConsensusCommitPrologueV4{commit, {}}), "Consensus Commit Prologue V4, 2 fields");
    EXPECT_EQ(show(ProgrammableSystemTransaction()), "Programmable Transaction, 2 fields");
}

TEST(Converter, RefusesWhatTheNetworkRefuses)
{
    const auto refusal = [](ProgrammableTransaction program) {
        const auto result = SuiQuorvantConverter().to_quorvant_payload(of_kind(std::move(program)), {});
        // Drops "Failed to parse transaction: Decode error: ", which is 43 characters long. A
        // shorter message would make substr() throw.
        return result ? "none" : result.error().message().substr(43);
    };
    const auto many = [](std::size_t count) { return SuiArguments(count, GasCoin()); };
    const auto commands = [](std::size_t count) {
        return ProgrammableTransaction{{}, std::vector<SuiCommand>(count, MakeMoveVec())};
    };
    EXPECT_EQ(refusal(commands(1024)), "none");
    EXPECT_EQ(refusal(commands(1025)), "The network refuses 1025 commands: it takes 1024 at most");
    // The gas coin stands here 512 times and is accepted, so the rule against repeats below
    // applies to transfers and not to lists.
    EXPECT_EQ(refusal({{}, {MakeMoveVec{{}, many(512)}}}), "none");
    EXPECT_EQ(refusal({{}, {MakeMoveVec{{}, many(513)}}}),
              "The network refuses 513 arguments in one command: it takes 512 at most");
    EXPECT_EQ(refusal({{}, {TransferObjects{many(2), Input()}}}), "The network refuses to transfer one object twice");
    // CommandResult{0} and NestedResult{0, 0} count as the same object, and the comparison reaches
    // across commands.
    EXPECT_EQ(
        refusal({{}, {TransferObjects{{CommandResult{0}}, Input()}, TransferObjects{{NestedResult{0, 0}}, Input()}}}),
        "The network refuses to transfer one object twice");
    EXPECT_EQ(refusal({{Pure{base::Bytes(16'385)}}, {}}),
              "The network refuses 16385 bytes in one input: it takes 16384 at most");

    // Gas objects belong to the whole transaction and not to its kind, so this case starts from a
    // complete one. The line break in the expected text comes from outline().
    auto rich = test::transaction("send");
    rich.transaction.gas.payment.resize(257);
    EXPECT_EQ(test::outline(rich), "Failed to parse transaction: Decode error: The network refuses 257 gas objects: it "
                                   "takes 256 at most\n");
}

TEST(Converter, ReadsNoTypeThatNestsWithoutEnd)
{
    // A vector of a vector and so on, as the type of an empty list.
    const auto nested = [](int levels) {
        // Each 06 opens a vector and the final 01 is u8. The zeros behind the empty list stand for
        // the sender, no gas objects, their owner, price and budget together, and no expiration:
        // 82 bytes.
        auto digits = test::repeat("06", levels) + "01";
        return SuiTransactionWrapper::from_string("0000000105"
                                                  "01" +
                                                  digits + "00" + test::repeat("00", 32 + 1 + 32 + 16 + 1));
    };
    // 127 vectors around u8 make 128 levels. The reader still takes them, and only the converter
    // applies the network's limit of 16.
    const auto deepest = nested(127);
    ASSERT_TRUE(deepest) << deepest.error().message();
    EXPECT_EQ(test::outline(*deepest), "Failed to parse transaction: Decode error: The network refuses 128 levels in a "
                                       "type argument: it takes 16 at most\n");
    EXPECT_FALSE(nested(128));
    // This makes about 60,000 bytes, less than the 131072 that a transaction may have, so it is
    // the depth that gets refused. Without such a bound, reading could exhaust the stack.
    EXPECT_FALSE(nested(60'000));
}

TEST(Converter, TakesTheCallersTitle)
{
    const auto title = [](std::string_view name, quorvant::QuorvantOptions options) {
        const auto payload = SuiQuorvantConverter().to_quorvant_payload(test::transaction(name), options)->payload;
        return fmt::format("{} | {}", payload.title, payload.subtitle.value_or("-"));
    };
    EXPECT_EQ(title("hashi_deposit_for_nobody", {}),
              "Warning: Hashi deposit from Bitcoin Signet credits no one | 0.00000001 BTC, no recipient");
    // The caller's title replaces the subtitle as well, so the warning about the missing recipient
    // goes from both.
    EXPECT_EQ(title("hashi_deposit_for_nobody", {.transaction_name = "Mine"}), "Mine | -");
    EXPECT_EQ(title("send", {}), "Programmable Transaction | -");
}

TEST(Converter, ShowsTheGas)
{
    const auto wrapper = test::transaction("sponsored_send");
    const auto result = SuiQuorvantConverter().to_quorvant_payload(wrapper, {});
    // The options leave decode_transfers off, so the command at index 1 is reported as uncovered
    // instead of being explained.
    EXPECT_EQ(result->uncovered_commands, (std::vector<std::size_t>{1})) << "nobody asked for transfers";
    // The first and the last field hold the network and the gas, which outline() leaves out, so
    // they are compared here.
    test::expect_text("gas", test::with_names(test::whole_outline(result->payload.fields.front()) +
                                              test::whole_outline(result->payload.fields.back())));
}

} // namespace
