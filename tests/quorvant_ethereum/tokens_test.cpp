#include "quorvant_ethereum/erc1155.h"
#include "quorvant_ethereum/erc20.h"
#include "quorvant_ethereum/uniswap/config.h"
#include "quorvant_ethereum/uniswap/permit2.h"
#include "tests/quorvant_ethereum/calls.h"

#include <gtest/gtest.h>

using namespace quorvant_ethereum;

namespace
{

const Tokens mainnet(1, uniswap::known_contracts());
const Tokens unknown_chain(999, uniswap::known_contracts());
const Address usdc = *parse_address("0xa0b86991c6218b36c1d19d4a2e9eb0ce3606eb48");

template<class Visualizer>
void expect_outlines(std::span<const test::Call> calls, Visualizer&& visualize)
{
    for (const auto& [name, outline] : calls)
        EXPECT_EQ(test::with_names(test::outline(visualize(test::vector("calls", name)))), outline) << name;
}

TEST(Erc20, ShowsKnownTokensInTheirUnits)
{
    constexpr test::Call calls[] = {
        {"erc20_name", "ERC20 Name: Query token name\n"},
        {"erc20_balance_of", "ERC20 BalanceOf: Query balance of alice\n"
                             "  Account: alice\n"},
        {"erc20_allowance", "ERC20 Allowance: Query allowance for bob by alice\n"
                            "  Owner: alice\n"
                            "  Spender: bob\n"},
        {"erc20_approve", "ERC20 Approve: Approve bob to spend 115792089237316195423570985008687907853269984665640564"
                          "039457584007913129.639935 USDC\n"
                          "  Spender: bob\n"
                          "  Amount: 115792089237316195423570985008687907853269984665640564039457584007913129.639935 "
                          "USDC\n"},
        {"erc20_transfer", "ERC20 Transfer: Transfer 1.234567 USDC to alice\n"
                           "  Recipient: alice\n"
                           "  Amount: 1.234567 USDC\n"},
        {"erc20_transfer_from", "ERC20 TransferFrom: Transfer 0.000042 USDC from alice to bob\n"
                                "  Sender: alice\n"
                                "  Recipient: bob\n"
                                "  Amount: 0.000042 USDC\n"},
    };
    expect_outlines(calls, [](auto calldata) { return erc20::visualize_tx_commands(mainnet, calldata, usdc); });
}

TEST(Erc20, ClaimsNothingOfUnknownTokens)
{
    constexpr test::Call calls[] = {
        {"erc20_name", "nothing\n"},
        {"erc20_allowance", "nothing\n"},
        {"erc20_transfer", "ERC20 Transfer: Transfer 1234567 base units to alice\n"
                           "  Recipient: alice\n"
                           "  Amount: 1234567 base units\n"},
        {"erc20_transfer_from", "ERC20 TransferFrom: Transfer 42 (base units, or the id of a token) from alice to bob\n"
                                "  Sender: alice\n"
                                "  Recipient: bob\n"
                                "  Amount or Token ID: 42\n"},
    };
    expect_outlines(calls, [](auto calldata) { return erc20::visualize_tx_commands(unknown_chain, calldata, usdc); });
}

TEST(Erc20, NeedsAllArgumentsAndNothingMore)
{
    auto calldata = test::vector("calls", "erc20_transfer");
    const auto whole = erc20::visualize_tx_commands(mainnet, calldata, usdc);
    calldata.resize(100, 0xff);
    calldata[4] = 0xff; // above the address in its word
    EXPECT_EQ(erc20::visualize_tx_commands(mainnet, calldata, usdc), whole);
    for (std::size_t size = 0; size < 68; ++size)
        EXPECT_FALSE(erc20::visualize_tx_commands(mainnet, base::ByteView(calldata).first(size), usdc)) << size;
}

TEST(Erc1155, ShowsTransfers)
{
    constexpr test::Call calls[] = {
        {"erc1155_transfer", "ERC1155 Transfer: Transfer 5 of token 42 from alice to bob\n"
                             "  From: alice\n"
                             "  To: bob\n"
                             "  Token ID: 42\n"
                             "  Amount: 5\n"},
        {"erc1155_batch", "ERC1155 Batch Transfer: Batch transfer 2 token(s) from alice to bob\n"
                          "  From: alice\n"
                          "  To: bob\n"
                          "  Token 0: id 1 -> amount 10\n"
                          "  Token 1: id 2 -> amount (none)\n"},
        {"erc1155_empty_batch", "ERC1155 Batch Transfer: Batch transfer 0 token(s) from alice to bob\n"
                                "  From: alice\n"
                                "  To: bob\n"},
        {"erc20_transfer", "nothing\n"},
    };
    expect_outlines(calls, [](auto calldata) { return erc1155::visualize_tx_commands(mainnet, calldata); });

    auto calldata = test::vector("calls", "erc1155_transfer");
    calldata[4 + 32 * 5 - 2] = 0x10; // the offset of the data
    EXPECT_FALSE(erc1155::visualize_tx_commands(mainnet, calldata));
}

TEST(Permit2, ShowsItsOwnCallsAlone)
{
    constexpr test::Call calls[] = {
        {"permit2_approve",
         "Permit2 Approve: Approve bob 1.000000 USDC to spend USDC (expires: 2025-01-01 00:00 UTC)\n"},
        {"permit2_approve_now",
         "Permit2 Approve: Approve bob 1.000000 USDC to spend USDC (expires: this block only)\n"},
        {"permit2_permit", "Permit2 Permit: Permit bob to spend Unlimited Amount of usdc\n"
                           "  Token: usdc\n"
                           "  Amount: 1461501637330902918203684832716283019655932542975 base units\n"
                           "  Spender: bob\n"
                           "  Expires: 2025-01-01 00:00 UTC\n"
                           "  Sig Deadline: never\n"},
        {"permit2_permit_forever",
         "Permit2 Permit: Permit bob to spend 0.000005 of usdc\n"
         "  Token: usdc\n"
         "  Amount: 5 base units\n"
         "  Spender: bob\n"
         "  Expires: unix:281474976710655\n"
         "  Sig Deadline: unix:115792089237316195423570985008687907853269984665640564039457584007913129639935\n"},
        {"permit2_transfer_from", "Permit2 Transfer: Transfer 2.500000 USDC from ALICE to bob\n"},
        {"permit2_lockdown", "nothing\n"},
        {"erc20_transfer", "nothing\n"},
    };
    expect_outlines(calls, [](auto calldata) { return uniswap::permit2::visualize_tx_commands(mainnet, calldata); });

    auto padded = test::vector("calls", "permit2_transfer_from");
    padded.resize(300);
    EXPECT_EQ(test::outline(uniswap::permit2::visualize_tx_commands(unknown_chain, padded)),
              "Permit2 Transfer: Transfer 2500000 base units of 0xa0b86991c6218b36c1d19d4a2e9eb0ce3606eb48 from "
              "0x52908400098527886E0F7030069857D2E4169EE7 to 0xde709f2102306220921060314715629080e2fb77\n");
}

} // namespace
