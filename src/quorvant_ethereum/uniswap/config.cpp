/*
 * Keeps compile-time tables of the routers on each chain, the tokens that wrap the chains' coins
 * and a few common tokens, and answers lookups on them. `is_first_router` and `wrapped_coin`
 * search their tables directly and need no set-up. `register_contracts` copies the routers, the
 * Permit2 address and the common tokens into a registry that the caller owns, while
 * `known_contracts` does so once for a registry of its own and shares that. The table of wrapped
 * coins isn't registered; it is reached through `wrapped_coin` alone.
 */
#include "quorvant_ethereum/uniswap/config.h"

#include "base/hex.h"

#include <algorithm>
#include <string>

namespace quorvant_ethereum::uniswap
{
namespace
{

using base::address;

// The first routers have other commands than the later ones.
enum class Version : std::uint8_t { First, Later };
using enum Version;

// One router on one chain. An address doesn't identify a row by itself, as the first router of
// chain 1 is also listed for 8453 and 11155111.
struct Deployment {
    std::uint64_t chain_id;
    Version version;
    Address router;
};

// Each chain here has one First row and at least one Later row. The order of the rows doesn't
// matter to `is_first_router`, which compares whole rows. A router on a new chain also needs a row
// in `wrapped_coins`, or the build stops at the assertion below.
constexpr Deployment routers[] = {
    {1, First, address("0x3fC91A3afd70395Cd496C647d5a6CC9D4B2b7FAD")},
    {1, Later, address("0x66a9893cc07d91d95644aedd05d03f95e1dba8af")},
    {1, Later, address("0x4C82D1fBFe28C977cBB58D8C7FF8FCF9F70a2cCA")},
    {1, Later, address("0xCb640A86855f1A828c27241bA364348de28abe66")},
    {10, First, address("0xCb1355ff08Ab38bBCE60111F1bb2B784bE25D7e8")},
    {10, Later, address("0x851116d9223fabed8e56c0e6b8ad0c31d98b3507")},
    {10, Later, address("0x8B844f885672f333Bc0042cB669255f93a4C1E6b")},
    {56, First, address("0x4Dae2f939ACf50408e13d58534Ff8c2776d45265")},
    {56, Later, address("0x1906c1d672b88cd1b9ac7593301ca990f94eae07")},
    {56, Later, address("0x8B844f885672f333Bc0042cB669255f93a4C1E6b")},
    {137, First, address("0xec7BE89e9d109e7e3Fec59c222CF297125FEFda2")},
    {137, Later, address("0x1095692a6237d83c6a72f3f5efedb9a670c49223")},
    {137, Later, address("0x8B844f885672f333Bc0042cB669255f93a4C1E6b")},
    {480, First, address("0x7a250d5630B4cF539739dF2C5dAcb4c659F2488D")},
    {480, Later, address("0x8ac7bee993bb44dab564ea4bc9ea67bf9eb5e743")},
    {480, Later, address("0x8B844f885672f333Bc0042cB669255f93a4C1E6b")},
    {8453, First, address("0x3fC91A3afd70395Cd496C647d5a6CC9D4B2b7FAD")},
    {8453, Later, address("0x6ff5693b99212da76ad316178a184ab56d299b43")},
    {8453, Later, address("0xfdf682f51fe81aa4898f0ae2163d8a55c127fbc7")},
    {42161, First, address("0x5E325eDA8064b456f4781070C0738d849c824258")},
    {42161, Later, address("0xa51afafe0263b40edaef0df8781ea9aa03e381a3")},
    {42161, Later, address("0x8B844f885672f333Bc0042cB669255f93a4C1E6b")},
    {42220, First, address("0x643770e279d5d0733f21d6dc03a8efbabf3255b4")},
    {42220, Later, address("0xcb695bc5D3Aa22cAD1E6DF07801b061a05A0233A")},
    {42220, Later, address("0x8B844f885672f333Bc0042cB669255f93a4C1E6b")},
    {43114, First, address("0x4Dae2f939ACf50408e13d58534Ff8c2776d45265")},
    {43114, Later, address("0x94b75331ae8d42c1b61065089b7d48fe14aa73b7")},
    {43114, Later, address("0x8B844f885672f333Bc0042cB669255f93a4C1E6b")},
    {81457, First, address("0x643770E279d5D0733F21d6DC03A8efbABf3255B4")},
    {81457, Later, address("0xeabbcb3e8e415306207ef514f660a3f820025be3")},
    {81457, Later, address("0x8B844f885672f333Bc0042cB669255f93a4C1E6b")},
    {11155111, First, address("0x3fC91A3afd70395Cd496C647d5a6CC9D4B2b7FAD")},
    {11155111, Later, address("0x3a9d48ab9751398bbfa63ad67599bb04e4bdf98b")},
    {11155111, Later, address("0x8B844f885672f333Bc0042cB669255f93a4C1E6b")},
    {11155111, Later, address("0xB0C89059d7190EDb17eFF19829cc009cEe923916")},
};

struct WrappedCoin {
    std::uint64_t chain_id;
    Address token;
};

// The token to which the routers of a chain wrap its coin. Celo's coin is a token itself and isn't wrapped.
constexpr WrappedCoin wrapped_coins[] = {
    {1, address("0xc02aaa39b223fe8d0a0e5c4f27ead9083c756cc2")},
    {10, address("0x4200000000000000000000000000000000000006")},
    {56, address("0xbb4cdb9cbd36b01bd1cbaebf2de08d9173bc095c")},
    {137, address("0x0d500b1d8e8ef31e21c99d1db9a6444d3adf1270")},
    {480, address("0x4200000000000000000000000000000000000006")},
    {8453, address("0x4200000000000000000000000000000000000006")},
    {42161, address("0x82af49447d8a07e3bd95bd0d56f35241523fbab1")},
    {42220, {}},
    {43114, address("0xb31f66aa3c1e785363f0875a1b74e27b85fd66c7")},
    {81457, address("0x4300000000000000000000000000000000000004")},
    {11155111, address("0xfff9976782d46cc05630d1f6ebab18b2324d6b14")},
};

// Without a row, `wrapped_coin` would return the zero address and the chain's coin would pass for
// one that isn't wrapped. With two rows, the search would stop at the first and the second would
// go unnoticed. The count therefore has to be exactly one for the chain of each router.
static_assert(std::ranges::all_of(routers, [](const Deployment& known) {
    return std::ranges::count(wrapped_coins, known.chain_id, &WrappedCoin::chain_id) == 1;
}));

// The same on every chain that has a router.
constexpr Address permit2 = address("0x000000000022d473030f116ddee9f6b43ac78ba3");

struct Token {
    std::uint64_t chain_id;
    std::string_view symbol;
    std::string_view name;
    Address contract;
    // How many digits of an amount stand behind the decimal point: with 6, an amount of 1500000
    // base units is 1.5 tokens.
    std::uint8_t decimals;
};

// WETH on chain 137 is an ordinary token and differs from the wrapped coin that `wrapped_coins`
// gives for that chain, so neither table can be derived from the other.
constexpr Token tokens[] = {
    {1, "WETH", "WETH9", address("0xc02aaa39b223fe8d0a0e5c4f27ead9083c756cc2"), 18},
    {10, "WETH", "WETH9", address("0x4200000000000000000000000000000000000006"), 18},
    {137, "WETH", "WETH9", address("0x7ceb23fd6bc0add59e62ac25578270cff1b9f619"), 18},
    {8453, "WETH", "WETH9", address("0x4200000000000000000000000000000000000006"), 18},
    {42161, "WETH", "WETH9", address("0x82af49447d8a07e3bd95bd0d56f35241523fbab1"), 18},
    {1, "USDC", "USD Coin", address("0xa0b86991c6218b36c1d19d4a2e9eb0ce3606eb48"), 6},
    {1, "USDT", "Tether USD", address("0xdac17f958d2ee523a2206206994597c13d831ec7"), 6},
    {1, "DAI", "Dai Stablecoin", address("0x6b175474e89094c44da98b954eedeac495271d0f"), 18},
    {1, "SETH", "SETH", address("0xe71bdfe1df69284f00ee185cf0d95d0c7680c0d4"), 18},
};

} // namespace

// Adds to whatever the registry already holds, so a caller can combine these entries with others.
void register_contracts(ContractRegistry& registry)
{
    // Permit2 is registered once for each router row, not once for each chain: chain 1 has four
    // rows and gets the same entry four times. The registry has to put up with such repeats.
    for (const auto& [chain_id, version, router] : routers) {
        registry.register_contract(universal_router_type, chain_id, {{router}});
        registry.register_contract(permit2_type, chain_id, {{permit2}});
    }
    // The registry takes the contract as hex text and the names as strings, so the views and bytes
    // of the table are converted here.
    for (const auto& token : tokens)
        (void)registry.register_token(token.chain_id,
                                      {std::string(token.symbol), std::string(token.name),
                                       base::prefixed_hex(token.contract), TokenStandard::Erc20, token.decimals});
}

// An unlisted router yields false, just as a later one does, so false doesn't prove that the
// router is known.
bool is_first_router(std::uint64_t chain_id, const Address& router)
{
    return std::ranges::any_of(routers, [&](const Deployment& known) {
        return known.version == First && known.chain_id == chain_id && known.router == router;
    });
}

// Celo and a chain that isn't listed both yield the zero address, so a caller can't tell the two
// apart by the result.
Address wrapped_coin(std::uint64_t chain_id)
{
    const auto* known = std::ranges::find(wrapped_coins, chain_id, &WrappedCoin::chain_id);
    return known == std::end(wrapped_coins) ? Address{} : known->token;
}

const ContractRegistry& known_contracts()
{
    // A local static is initialised on the first call, and C++ makes concurrent first calls wait
    // for it. The lambda fills a registry that can still be changed, after which it is only
    // reachable as const. The reference stays valid until the program's statics are destroyed.
    static const ContractRegistry registry = [] {
        ContractRegistry known;
        register_contracts(known);
        return known;
    }();
    return registry;
}

} // namespace quorvant_ethereum::uniswap
