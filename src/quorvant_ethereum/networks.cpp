/*
 * Answers questions about chains from one constant table, which is searched by chain id or by
 * textual id. An unknown chain is an ordinary result: the name lookup still gives a text that can
 * be shown, and the other two give nothing.
 */
#include "quorvant_ethereum/networks.h"

#include "base/text.h"

#include <algorithm>

#include <fmt/format.h>

namespace quorvant_ethereum::networks
{
namespace
{

// The views point at string literals, so a symbol that native_symbol returns stays valid for the
// whole run.
struct Network {
    std::uint64_t chain_id;
    std::string_view name;
    std::string_view network_id;
    std::string_view symbol;
};

// The searches are linear and stop at the first match, so the order is for readers alone, but a
// second row with the same chain_id or network_id would go unnoticed.
constexpr Network networks[] = {
    {1, "Ethereum Mainnet", "ethereum_MAINNET", "ETH"},
    {5, "Ethereum Goerli (deprecated)", "ethereum_GOERLI", "ETH"},
    {10, "OP Mainnet", "optimism_MAINNET", "ETH"},
    {56, "BNB Smart Chain Mainnet", "bsc_MAINNET", "BNB"},
    {97, "BNB Smart Chain Testnet", "bsc_TESTNET", "BNB"},
    {100, "Gnosis Chain", "gnosis_MAINNET", "XDAI"},
    {130, "Unichain", "unichain_MAINNET", "ETH"},
    {137, "Polygon Mainnet", "polygon_MAINNET", "POL"},
    {250, "Fantom Opera", "fantom_MAINNET", "FTM"},
    {324, "zkSync Era", "zksync_MAINNET", "ETH"},
    {480, "World Chain", "worldchain_MAINNET", "ETH"},
    {5000, "Mantle", "mantle_MAINNET", "MNT"},
    {8453, "Base", "base_MAINNET", "ETH"},
    {17000, "Ethereum Holesky", "ethereum_HOLESKY", "ETH"},
    {42161, "Arbitrum One", "arbitrum_MAINNET", "ETH"},
    {42220, "Celo Mainnet", "celo_MAINNET", "CELO"},
    {43113, "Avalanche Fuji Testnet", "avalanche_FUJI", "AVAX"},
    {43114, "Avalanche C-Chain", "avalanche_MAINNET", "AVAX"},
    {44787, "Celo Alfajores Testnet", "celo_ALFAJORES", "CELO"},
    {59144, "Linea", "linea_MAINNET", "ETH"},
    {80002, "Polygon Amoy", "polygon_AMOY", "POL"},
    {81457, "Blast", "blast_MAINNET", "ETH"},
    {84532, "Base Sepolia", "base_SEPOLIA", "ETH"},
    {421614, "Arbitrum Sepolia", "arbitrum_SEPOLIA", "ETH"},
    {534352, "Scroll", "scroll_MAINNET", "ETH"},
    {7777777, "Zora", "zora_MAINNET", "ETH"},
    {11155111, "Ethereum Sepolia", "ethereum_SEPOLIA", "ETH"},
    {11155420, "OP Sepolia", "optimism_SEPOLIA", "ETH"},
};

// Returns a pointer into the table, or null for an unknown chain, which callers must test before
// use.
const Network* find(std::uint64_t chain_id)
{
    const auto* network = std::ranges::find(networks, chain_id, &Network::chain_id);
    return network == std::end(networks) ? nullptr : network;
}

} // namespace

std::string get_network_name(std::optional<std::uint64_t> chain_id)
{
    if (!chain_id)
        return "Unknown Network";
    if (const auto* network = find(*chain_id))
        return std::string(network->name);
    // The number is kept in the text so that unknown chains can be told apart: 999 gives "Unknown
    // Network (Chain ID: 999)".
    return fmt::format("Unknown Network (Chain ID: {})", *chain_id);
}

std::optional<std::uint64_t> network_id_to_chain_id(std::string_view name)
{
    // Both sides are lowercased for the comparison, so "BASE_mainnet" finds 8453 although the
    // table writes "base_MAINNET".
    const auto* network = std::ranges::find(networks, base::lowercase(name),
                                            [](const Network& n) { return base::lowercase(n.network_id); });
    if (network == std::end(networks))
        return std::nullopt;
    return network->chain_id;
}

std::optional<std::string_view> native_symbol(std::uint64_t chain_id)
{
    const auto* network = find(chain_id);
    if (network == nullptr)
        return std::nullopt;
    return network->symbol;
}

} // namespace quorvant_ethereum::networks
