#include "base/hex.h"
#include "quorvant_ethereum/uniswap/config.h"
#include "quorvant_ethereum/uniswap/universal_router.h"
#include "tests/quorvant_ethereum/calls.h"

#include <gtest/gtest.h>

using namespace quorvant_ethereum;
using uniswap::universal_router::visualize_tx_commands;

namespace
{

constexpr std::string_view deadline = "  Deadline: 2023-11-14 22:13:20 UTC\n";

std::string outline(base::ByteView calldata, std::uint64_t chain_id = 1)
{
    auto text = test::outline(visualize_tx_commands(Tokens(chain_id, uniswap::known_contracts()), calldata));
    const auto whole = base::prefixed_hex(calldata);
    if (const auto at = text.find(whole); at != text.npos)
        text.replace(at, whole.size(), "(the whole call)");
    return test::with_names(std::move(text));
}

// The entries alone, without the line above them and the deadline that all these calls share.
std::string entries(std::string_view name, std::uint64_t chain_id = 1)
{
    auto text = outline(test::vector("calls", name), chain_id);
    text.erase(0, text.find('\n') + 1);
    EXPECT_TRUE(text.ends_with(deadline)) << name;
    return text.substr(0, text.size() - deadline.size());
}

void expect_entries(std::span<const test::Call> calls)
{
    for (const auto& [name, expected] : calls)
        EXPECT_EQ("\n" + entries(name), expected) << name;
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

    const std::string one = "Universal Router: Uniswap Universal Router Execute: 1 commands ([WrapEth])\n"
                            "  Command 1: Wrap 1.000000000000000000 ETH to WETH for the router\n";
    EXPECT_EQ(outline(test::vector("calls", "router_zero_deadline")), one);
    EXPECT_EQ(outline(test::vector("calls", "router_far_deadline")), one);
    EXPECT_EQ(outline(test::vector("calls", "router_endless_deadline")), "nothing\n");
    EXPECT_EQ(outline(test::vector("calls", "erc20_transfer")), "nothing\n");
}

TEST(UniversalRouter, ShowsSwaps)
{
    constexpr test::Call calls[] = {
        {"router_v3_in", R"(
  V3 Swap Exact In: Swap 1.000000 USDC for >=0.999999999999999999 WETH via V3 (0.05% fee) to alice
    Input Token: USDC
    Input Amount: 1.000000
    Output Token: WETH
    Minimum Output: >=0.999999999999999999
    Fee Tier: 0.05%
    Recipient: alice
)"},
        {"router_v3_in_whole_balance", R"(
  V3 Swap Exact In: Swap as much USDC as the router holds for >=0.000000000000000001 WETH via V3 (2 hops, first fee 0.3%) to the signer, paid from the router's own balance
    Input Token: USDC
    Input Amount: as much as the router holds
    Output Token: WETH
    Minimum Output: >=0.000000000000000001
    Fee Tier: 0.3%
    Recipient: the signer
    Paid From: the router's own balance
)"},
        {"router_v3_in_as_much_from_signer", R"(
  V3 Swap Exact In: Swap as much USDC as the router holds (paid by the signer) for >=0.000000000000000000 WETH via V3 (0.05% fee) to alice
    Input Token: USDC
    Input Amount: as much as the router holds (paid by the signer)
    Output Token: WETH
    Minimum Output: >=0.000000000000000000
    Fee Tier: 0.05%
    Recipient: alice
)"},
        {"router_v3_in_longer_path", R"(
  V3 Swap Exact In: Swap 0.000005 USDC for >=0.000000000000000001 WETH via V3 (0.01% fee) to the router
    Input Token: USDC
    Input Amount: 0.000005
    Output Token: WETH
    Minimum Output: >=0.000000000000000001
    Fee Tier: 0.01%
    Recipient: the router
)"},
        {"router_v3_out", R"(
  V3 Swap Exact Out: Swap <=2.000000 USDC for 0.000000000000000005 WETH via V3 (2 hops, first fee 0.3%) to alice
    Input Token: USDC
    Maximum Input: <=2.000000
    Output Token: WETH
    Output Amount: 0.000000000000000005
    Fee Tier: 0.3%
    Recipient: alice
)"},
        {"router_v2_in", R"(
  V2 Swap Exact In: Swap the WETH already paid for >=0.000007 USDC via V2 (1 hops) to alice
    Input Token: WETH
    Input Amount: already paid
    Output Token: USDC
    Minimum Output: >=0.000007
    Hops: 1
    Recipient: alice
)"},
        {"router_v2_out", R"(
  V2 Swap Exact Out: Swap <=0.000000000000000008 WETH for 0.000000000000000007 DAI via V2 (2 hops) to the signer
    Input Token: WETH
    Maximum Input: <=0.000000000000000008
    Output Token: DAI
    Output Amount: 0.000000000000000007
    Hops: 2
    Recipient: the signer
)"},
        {"router_v2_empty_path", "\n  Command 1: V2 Swap Exact Out: Empty path\n"},
    };
    expect_entries(calls);
    EXPECT_TRUE(
        entries("router_v3_in_short_path")
            .starts_with("  Command 1: V3 Swap Exact In: Invalid path, input: 0x000000000000000000000000529084"));
}

TEST(UniversalRouter, ShowsPayments)
{
    constexpr test::Call calls[] = {
        {"router_payments", R"(
  Command 1: Transfer 0.000005 USDC from the signer to the router
  Command 2: Sweep >=0.000000000000000001 ETH to the signer (all that the router holds)
  Command 3: Transfer 1461501637330902918203684832716.283019655932542981 DAI from the router to alice
  Command 4: Transfer as much bob as the router holds from the router to alice
  Pay Portion: Pay 0.2500% of USDC to ALICE
    Token: USDC
    Percentage: 0.2500%
    Recipient: alice
    Paid From: the router's own balance
  Pay Portion: Pay 1.50% of ETH to ALICE
    Token: ETH
    Percentage: 1.50%
    Recipient: alice
    Paid From: the router's own balance
  Pay Portion: Pay 340282366920938463463374607431768211456 bips (raw) of USDC to ALICE
    Token: USDC
    Percentage: 340282366920938463463374607431768211456 bips (raw)
    Recipient: alice
    Paid From: the router's own balance
  Command 8: Wrap as much ETH as the router holds to WETH for alice
  Command 9: Sweep >=0.000000 USDC to alice (all that the router holds)
)"},
        {"router_permit", R"(
  Permit2 Permit: Permit bob to spend 1.000000 of usdc
    Token: usdc
    Amount: 1000000 base units
    Spender: bob
    Expires: this block only
    Sig Deadline: 2023-11-14 22:13 UTC
  Permit2 Permit: 0x22222222222222222222222222222222222222222222222222222222222222222222222222222222222222222222222222222222222222222222222222222222222222222222
    Slot 0: 0x2222222222222222222222222222222222222222222222222222222222222222
    Slot 1: 0x2222222222222222222222222222222222222222222222222222222222222222
    Slot 2: 0x222222222222
  Input Data: (the whole call)
)"},
    };
    expect_entries(calls);
}

TEST(UniversalRouter, HidesNoCommand)
{
    constexpr test::Call calls[] = {
        {"router_may_fail", R"(
  Command 1: Transfer 0.000005 USDC from the router to alice (may fail)
  V3 Swap Exact In: Swap 1.000000 USDC for >=0.999999999999999999 WETH via V3 (0.05% fee) to alice (may fail)
    Input Token: USDC
    Input Amount: 1.000000
    Output Token: WETH
    Minimum Output: >=0.999999999999999999
    Fee Tier: 0.05%
    Recipient: alice
    If It Fails: the other commands may still run
)"},
        {"router_unknown", R"(
  Command 1: V4Swap input: 0x0102
  Command 2: Unknown Command 0x07 input: 0x
  Command 3: Unknown Command 0x45 input: 0x000000000000000000000000a0b86991c6218b36c1d19d4a2e9eb0ce3606eb4800000000000000000000000052908400098527886e0f7030069857d2e4169ee70000000000000000000000000000000000000000000000000000000000000005
  Command 4: Unknown Command 0x7f input: 0x01 (may fail)
  Input Data: (the whole call)
)"},
        {"router_v4_swap", "\n  Command 1: V4Swap input: 0x0102\n"},
        {"router_short_inputs", R"(
  Command 1: Wrap ETH: 0x000000000000000000000000000000000000000000000000000000000000000000000000000000000000000000000000000000000000000000000000000000
  Command 2: V3 Swap Exact In: 0x00000000000000000000
  Input Data: (the whole call)
)"},
    };
    expect_entries(calls);
    EXPECT_TRUE(entries("router_missing_input").ends_with("  Command 2: Sweep input: None\n"));
    for (const auto* name : {"router_sub_plan", "router_batch_behind_its_input"})
        EXPECT_TRUE(entries(name).ends_with("\n  Input Data: (the whole call)\n")) << name;
}

TEST(UniversalRouter, NamesTheCoinOfItsChain)
{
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
    for (const auto& [name, calldata] : test::vectors("hostile").items()) {
        if (name == "input_at_itself")
            continue;
        EXPECT_EQ(outline(test::vector("hostile", name)), "nothing\n") << name;
    }
    // The empty input hides what the router would read behind it, so everything is shown.
    EXPECT_TRUE(outline(test::vector("hostile", "input_at_itself")).contains("Input Data: (the whole call)"));

    const auto whole = test::vector("calls", "router_ten_commands");
    for (std::size_t size = 0; size < whole.size(); size += 7)
        (void)outline(base::ByteView(whole).first(size));

    // Many commands without inputs.
    auto flood = test::vector("calls", "router_no_deadline");
    flood[4 + 2 * 32 + 31] = 255;
    flood.resize(flood.size() + 255);
    EXPECT_EQ(outline(flood), "nothing\n");
}

} // namespace
