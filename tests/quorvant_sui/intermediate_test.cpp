/*
 * Checks the intermediate output, a flat form of a programmable transaction with its arguments as
 * JSON. The test builds it directly and also gets it from the converter as Borsh bytes, and
 * outline() turns both into text that can be compared. The second test gives one input and one
 * command at a time and expects the reason for a refusal.
 */
#include "quorvant_sui/intermediate.h"
#include "tests/expected.h"
#include "tests/quorvant_sui/transactions.h"

#include <gtest/gtest.h>

using namespace quorvant_sui;
namespace packed = base::packed;

namespace
{

std::string outline(const SuiIntermediateOutput& output)
{
    auto text = fmt::format("version {}, sender {}\n", output.version, output.sender);
    for (const auto& command : output.commands)
        text += fmt::format("{} {}::{}::{}<{}> {}\n", command.kind, command.package, command.module, command.function,
                            fmt::join(command.type_arguments, "; "), command.arguments);
    return text + fmt::format("gas {} at {} of {} from {}\nexpires {}\n", output.gas.budget, output.gas.price,
                              output.gas.owner, fmt::join(output.gas.payment, "; "), output.expiration);
}

TEST(IntermediateOutput, HoldsEveryArgument)
{
    for (const std::string name : {"everything", "valid_during", "send"}) {
        // An error is compared with the expected text just like an output, so a stored transaction
        // may also be one that is refused.
        const auto output = build_intermediate_output(test::transaction(name).transaction);
        test::expect_text("intermediate " + name,
                          test::with_names(output ? outline(*output) : output.error().message() + "\n"));
    }

    const auto wrapper = test::transaction("send");
    // The bytes appear only when the option asks for them. Read back, they must give the same
    // outline as the output built directly.
    const auto result = SuiQuorvantConverter().to_quorvant_payload(wrapper, {.include_intermediate_output = true});
    ASSERT_TRUE(result && result->intermediate_output);
    const auto read = packed::read<SuiIntermediateOutput>(*result->intermediate_output, packed::borsh);
    ASSERT_TRUE(read) << read.error();
    EXPECT_EQ(outline(*read), outline(*build_intermediate_output(wrapper.transaction)));
    EXPECT_FALSE(SuiQuorvantConverter().to_quorvant_payload(wrapper, {})->intermediate_output);
}

TEST(IntermediateOutput, RefusesWhatItCannotHold)
{
    const SuiArgument input = Input{0};
    // Puts the value in as input 0, the only one. It returns the bare text of the error, without
    // the prefix that message() adds in the last check.
    const auto refusal = [](SuiCallArg value, SuiCommand command) {
        TransactionDataV1 transaction;
        transaction.kind = ProgrammableTransaction{{std::move(value)}, {std::move(command)}};
        const auto output = build_intermediate_output(transaction);
        return output ? "none" : output.error().text;
    };
    const auto pure = [](std::size_t size) { return Pure{base::Bytes(size)}; };
    const ObjectInput shared = SharedObject{};
    // Each byte takes two characters of JSON, so 524281 bytes take 1048562 and leave 14 for what
    // surrounds them. One byte more leaves 12, which is too few. The converter's limit of 16384
    // bytes per input doesn't apply here.
    EXPECT_EQ(refusal(pure(524'281), MakeMoveVec{{}, {input}}), "none");
    EXPECT_EQ(refusal(pure(524'282), MakeMoveVec{{}, {input}}), "Argument JSON exceeds 1048576 bytes");
    // The slot decides the size: an amount to split off needs 8 bytes and a recipient 32, while a
    // list without a type takes any length.
    EXPECT_EQ(refusal(pure(4), SplitCoins{GasCoin{}, {input}}), "u64 argument is not 8 bytes");
    EXPECT_EQ(refusal(pure(20), TransferObjects{{}, input}), "Address argument is not 32 bytes");
    EXPECT_EQ(refusal(shared, TransferObjects{{}, input}), "Object or funds withdrawal in an address or u64 slot");
    EXPECT_EQ(refusal(pure(0), TransferObjects{{}, GasCoin{}}), "Gas coin in an address or u64 slot");
    EXPECT_EQ(refusal(pure(0), MakeMoveVec{{}, {Input{1}}}), "Input 1 is out of range");
    EXPECT_EQ(build_intermediate_output({ChangeEpoch{}, {}, {}, {}}).error().message(),
              "Failed to decode instruction: Sui intermediate output only covers programmable transactions");
}

} // namespace
