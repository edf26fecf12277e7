/*
 * Checks the readers of token and Permit2 calls directly, without the converter around them. Most
 * tests run a list of call vectors through one reader and compare each outline with a stored text,
 * so a change in wording shows up there. The others alter single bytes or the length of a vector,
 * to settle which input is tolerated and which is refused.
 */
#include "quorvant_ethereum/erc1155.h"
#include "quorvant_ethereum/erc20.h"
#include "quorvant_ethereum/uniswap/config.h"
#include "quorvant_ethereum/uniswap/permit2.h"
#include "tests/expected.h"
#include "tests/quorvant_ethereum/calls.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

using namespace quorvant_ethereum;

namespace
{

const Tokens mainnet(1, uniswap::known_contracts());
// Has the same contracts to ask but a chain on which the token isn't known, so amounts can only be
// given in base units.
const Tokens unknown_chain(999, uniswap::known_contracts());
const Address usdc = *parse_address("0xa0b86991c6218b36c1d19d4a2e9eb0ce3606eb48");

// The stored text is found by who and the name of the call together, so who has to differ between
// tests that share a vector.
template<class Visualizer>
void expect_outlines(std::string_view who, std::initializer_list<std::string_view> calls, Visualizer&& visualize)
{
    for (const auto name : calls)
        test::expect_text(fmt::format("{}: {}", who, name),
                          test::with_names(test::outline(visualize(test::vector("calls", name)))));
}

TEST(Erc20, ShowsKnownTokensInTheirUnits)
{
    expect_outlines(
        "a known token",
        {"erc20_name", "erc20_balance_of", "erc20_allowance", "erc20_approve", "erc20_transfer", "erc20_transfer_from"},
        [](auto calldata) { return erc20::visualize_tx_commands(mainnet, calldata, usdc); });
}

TEST(Erc20, ClaimsNothingOfUnknownTokens)
{
    expect_outlines("an unknown token", {"erc20_name", "erc20_allowance", "erc20_transfer", "erc20_transfer_from"},
                    [](auto calldata) { return erc20::visualize_tx_commands(unknown_chain, calldata, usdc); });
}

TEST(Erc20, NeedsAllArgumentsAndNothingMore)
{
    auto calldata = test::vector("calls", "erc20_transfer");
    const auto whole = erc20::visualize_tx_commands(mainnet, calldata, usdc);
    // The call needs 4 + 2 * 32 = 68 bytes. The 32 added ones and the 12 that pad the address in
    // its word must not change what is shown, while each shorter length is refused.
    calldata.resize(100, 0xff);
    calldata[4] = 0xff; // above the address in its word
    EXPECT_EQ(erc20::visualize_tx_commands(mainnet, calldata, usdc), whole);
    for (std::size_t size = 0; size < 68; ++size)
        EXPECT_FALSE(erc20::visualize_tx_commands(mainnet, base::ByteView(calldata).first(size), usdc)) << size;
}

TEST(Erc1155, ShowsTransfers)
{
    expect_outlines("a contract of many tokens",
                    {"erc1155_transfer", "erc1155_batch", "erc1155_empty_batch", "erc20_transfer"},
                    [](auto calldata) { return erc1155::visualize_tx_commands(mainnet, calldata); });

    auto calldata = test::vector("calls", "erc1155_transfer");
    // The second lowest byte of the fifth word: the offset becomes at least 4096 and no longer
    // leads to the data.
    calldata[4 + 32 * 5 - 2] = 0x10; // the offset of the data
    EXPECT_FALSE(erc1155::visualize_tx_commands(mainnet, calldata));
}

TEST(Permit2, ShowsItsOwnCallsAlone)
{
    expect_outlines("Permit2",
                    {"permit2_approve", "permit2_approve_now", "permit2_permit", "permit2_permit_forever",
                     "permit2_transfer_from", "permit2_lockdown", "erc20_transfer"},
                    [](auto calldata) { return uniswap::permit2::visualize_tx_commands(mainnet, calldata); });

    auto padded = test::vector("calls", "permit2_transfer_from");
    // The call takes 4 + 4 * 32 = 132 bytes, and the zeros behind them are ignored. The names are
    // left out here to show the addresses as they are written: the token in lowercase, the sender
    // with its checksum.
    padded.resize(300);
    EXPECT_EQ(test::outline(uniswap::permit2::visualize_tx_commands(unknown_chain, padded)),
              "Permit2 Transfer: Transfer 2500000 base units of 0xa0b86991c6218b36c1d19d4a2e9eb0ce3606eb48 from "
              "0x52908400098527886E0F7030069857D2E4169EE7 to 0xde709f2102306220921060314715629080e2fb77\n");
}

} // namespace
