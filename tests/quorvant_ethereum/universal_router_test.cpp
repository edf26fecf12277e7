/*
 * Checks the text shown for calls to the Uniswap Universal Router. Stored calldata goes through
 * visualize_tx_commands with the tokens of a chain, and outline turns the result into text, which
 * is "nothing" for a call that is not recognised. Many tests look at the entries between the
 * summary and the deadline, and longer texts are compared by name through expect_text. The last
 * test feeds in damaged calldata, which must be turned down, shown whole or at least survived.
 */
#include "base/hex.h"
#include "quorvant_ethereum/uniswap/config.h"
#include "quorvant_ethereum/uniswap/universal_router.h"
#include "tests/expected.h"
#include "tests/quorvant_ethereum/calls.h"

#include <gtest/gtest.h>

using namespace quorvant_ethereum;
using uniswap::universal_router::visualize_tx_commands;

namespace
{

constexpr std::string_view deadline = "  Deadline: 2023-11-14 22:13:20 UTC\n";

std::string outline(base::ByteView calldata, std::uint64_t chain_id = 1)
{
    auto text = test::outline(visualize_tx_commands(Tokens(chain_id, uniswap::known_contracts()), calldata, {}, 0));
    // A fallback field can show the complete calldata in hex. Its first occurrence gives way to a
    // short marker, and this comes before with_names, while the hex is still unbroken.
    const auto whole = base::prefixed_hex(calldata);
    if (const auto at = text.find(whole); at != text.npos)
        text.replace(at, whole.size(), "(the whole call)");
    return test::with_names(std::move(text));
}

// The entries alone, without the line above them and the deadline that all these calls share.
std::string entries(std::string_view name, std::uint64_t chain_id = 1)
{
    auto text = outline(test::vector("calls", name), chain_id);
    // Drops the summary line. Without any line break find gives npos, the sum wraps to 0 and
    // nothing is erased.
    text.erase(0, text.find('\n') + 1);
    // Checked before the cut, because the next line removes as many characters as the deadline
    // has, whatever they are.
    EXPECT_TRUE(text.ends_with(deadline)) << name;
    return text.substr(0, text.size() - deadline.size());
}

void expect_entries(std::initializer_list<std::string_view> calls)
{
    for (const auto name : calls)
        test::expect_text("the Universal Router: " + std::string(name), entries(name));
}

TEST(UniversalRouter, CountsCommandsAndNamesTheDeadline)
{
    const std::string commands =
        "  Command 1: Wrap 1.000000000000000000 ETH to WETH for the router\n"
        "  Unwrap WETH: Unwrap >=0.500000000000000000 WETH to ETH for the signer (all that the router holds)\n"
        "    Minimum Amount: 0.500000000000000000\n"
        "    Recipient: the signer\n"
        "    Amount: all that the router holds\n";
    const std::string summary =
        "Universal Router: Uniswap Universal Router Execute: 2 commands ([WrapEth, UnwrapWeth])";
    EXPECT_EQ(outline(test::vector("calls", "router_wrap_unwrap")),
              summary + ", deadline 2023-11-14 22:13:20 UTC\n" + commands + std::string(deadline));
    EXPECT_EQ(outline(test::vector("calls", "router_no_deadline")), summary + "\n" + commands);

    // WETH wrapped for the router stays there, as no later command takes it out, hence the
    // warning. In the two-command calls above, the unwrap empties the router and the warning is
    // absent.
    const std::string one = "Universal Router: Uniswap Universal Router Execute: 1 commands ([WrapEth])\n"
                            "  Command 1: Wrap 1.000000000000000000 ETH to WETH for the router\n"
                            "  Left in the Router: up to 1.000000000000000000 WETH, which whoever calls it next can "
                            "take\n";
    EXPECT_EQ(outline(test::vector("calls", "router_zero_deadline")), one);
    EXPECT_EQ(outline(test::vector("calls", "router_far_deadline")), one);
    EXPECT_TRUE(outline(test::vector("calls", "router_endless_deadline")).ends_with("\n  Deadline: none\n"));
    EXPECT_EQ(outline(test::vector("calls", "erc20_transfer")), "nothing\n");
}

TEST(UniversalRouter, ShowsSwaps)
{
    expect_entries({"router_v3_in", "router_v3_in_whole_balance", "router_v3_in_as_much_from_signer",
                    "router_v3_in_longer_path", "router_v3_out", "router_v2_in", "router_v2_out",
                    "router_v2_empty_path"});
    EXPECT_TRUE(
        entries("router_v3_in_short_path")
            .starts_with("  Command 1: V3 Swap Exact In: Invalid path, input: 0x000000000000000000000000529084"));
}

TEST(UniversalRouter, ShowsPayments)
{
    expect_entries({"router_payments", "router_permit"});
}

TEST(UniversalRouter, HidesNoCommand)
{
    expect_entries({"router_may_fail", "router_unknown", "router_v4_swap", "router_short_inputs"});
    EXPECT_TRUE(entries("router_missing_input").ends_with("  Command 2: Sweep input: None\n"));
    for (const auto* name : {"router_sub_plan", "router_batch_behind_its_input"})
        EXPECT_TRUE(entries(name).ends_with("\n  Input Data: (the whole call)\n")) << name;
}

TEST(UniversalRouter, NamesTheCoinOfItsChain)
{
    // The calldata is the one used above for chain 1; the chain id alone turns ETH and WETH into
    // POL and WPOL.
    EXPECT_EQ(entries("router_wrap_unwrap", 137),
              "  Command 1: Wrap 1.000000000000000000 POL to WPOL for the router\n"
              "  Unwrap WPOL: Unwrap >=0.500000000000000000 WPOL to POL for the signer (all that the router holds)\n"
              "    Minimum Amount: 0.500000000000000000\n"
              "    Recipient: the signer\n"
              "    Amount: all that the router holds\n");
    EXPECT_TRUE(entries("router_v3_in", 56)
                    .starts_with("  V3 Swap Exact In: Swap 1000000 base units of usdc for "
                                 ">=999999999999999999 base units of weth via V3"));
}

// Whatever the calldata claims, its reader neither leaves it nor multiplies it.
TEST(UniversalRouter, ReadsNothingOutsideOfTheCall)
{
    for (const auto& name : test::vector_names("hostile")) {
        if (name == "input_at_itself")
            continue;
        EXPECT_EQ(outline(test::vector("hostile", name)), "nothing\n") << name;
    }
    // The empty input hides what the router would read behind it, so everything is shown.
    EXPECT_TRUE(outline(test::vector("hostile", "input_at_itself")).contains("Input Data: (the whole call)"));

    const auto whole = test::vector("calls", "router_ten_commands");
    // Steps of 7 share no factor with the 32-byte words, so the cuts pass through each position
    // within a word. The text is not compared: it is enough that the reader returns.
    for (std::size_t size = 0; size < whole.size(); size += 7)
        (void)outline(base::ByteView(whole).first(size));

    // Many commands without inputs.
    auto flood = test::vector("calls", "router_no_deadline");
    // Byte 99 is the last of the third word behind the four-byte selector, the length of the
    // commands, which now claims 255. The 255 added bytes give that length something to cover,
    // while the list of inputs stays as short as before.
    flood[4 + 2 * 32 + 31] = 255;
    flood.resize(flood.size() + 255);
    EXPECT_EQ(outline(flood), "nothing\n");
}

} // namespace
