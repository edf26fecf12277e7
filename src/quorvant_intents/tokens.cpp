/*
 * Finds the symbol and the decimals of a token id, and writes raw amounts in those units. Entries
 * of the registry are asked first and the built-in seeds second; an id that neither knows is tried
 * again as the NEP-141 token inside its wrapper. `seeded_decimals` unwraps ids too but asks the
 * seeds alone, so no entry that was sent along can change its answer.
 */
#include "quorvant_intents/tokens.h"

#include "base/decimal.h"
#include "quorvant_intents/token_id.h"

#include <algorithm>
#include <iterator>

namespace quorvant_intents::tokens
{
namespace
{

struct Seed {
    std::string_view id;
    std::string_view symbol;
    std::uint8_t decimals;
};

constexpr Seed seeds[] = {
    {"nep141:wrap.near", "wNEAR", 24},
    {"nep141:a0b86991c6218b36c1d19d4a2e9eb0ce3606eb48.factory.bridge.near", "USDC.e", 6},
    {"nep141:dac17f958d2ee523a2206206994597c13d831ec7.factory.bridge.near", "USDT.e", 6},
    {"nep141:eth.bridge.near", "ETH.e", 18},
    {"nep141:eth.omft.near", "ETH", 18},
    {"nep141:sol.omft.near", "SOL", 9},
    {"nep141:btc.omft.near", "BTC", 8},
    {"nep141:nbtc.bridge.near", "NBTC", 8},
    {"nep141:pol.omft.near", "POL", 18},
    {"nep141:base.omft.near", "ETH.base", 18},
    {"nep141:arb.omft.near", "ETH.arb", 18},
    {"nep141:eth-0xa0b86991c6218b36c1d19d4a2e9eb0ce3606eb48.omft.near", "USDC", 6},
    {"nep141:sol-5ce3bf3a31af18be40ba30f721101b4341690186.omft.near", "USDC.sol", 6},
    {"nep141:sol-c800a4bd850783ccb82c2b2c7e84175443606352.omft.near", "USDT.sol", 6},
    {"nep141:eth-0xdac17f958d2ee523a2206206994597c13d831ec7.omft.near", "USDT", 6},
};

const Seed* find_seed(std::string_view token_id)
{
    const auto* const seed = std::ranges::find(seeds, token_id, &Seed::id);
    return seed == std::end(seeds) ? nullptr : seed;
}

// A registry entry wins over a seed with the same id and keeps its own provenance, while a seed
// counts as `Curated`.
std::optional<TokenMeta> lookup(const std::string& token_id, const Registry& registry)
{
    const auto known = registry.lookup([&](const NearTokenRegistry& layer) -> const TokenMeta* {
        const auto found = layer.find(token_id);
        return found == layer.end() ? nullptr : &found->second;
    });
    if (known != nullptr)
        return *known;
    if (const auto* seed = find_seed(token_id))
        return TokenMeta{std::string(seed->symbol), Provenance::Curated, seed->decimals};
    return std::nullopt;
}

} // namespace

std::optional<TokenMeta> resolve(const std::string& token_id, const Registry& registry)
{
    auto meta = lookup(token_id, registry);
    // The inner id is looked up only if the id itself is unknown. An entry with more than 38
    // decimals is dropped at the end, without a second try under the inner id.
    if (const auto inner = meta ? std::nullopt : mt_underlying_nep141(token_id))
        meta = lookup(*inner, registry);
    return meta && meta->decimals <= max_decimals ? meta : std::nullopt;
}

std::optional<std::uint8_t> seeded_decimals(std::string_view token_id)
{
    const auto inner = mt_underlying_nep141(token_id);
    const auto* const seed = find_seed(inner ? *inner : token_id);
    return seed != nullptr ? std::optional(seed->decimals) : std::nullopt;
}

std::optional<std::string> mt_underlying_nep141(std::string_view token_id)
{
    constexpr std::string_view wrapper = "nep245:intents.near:";
    if (!token_id.starts_with(wrapper))
        return std::nullopt;
    // From `nep245:intents.near:nep141:wrap.near` this leaves `nep141:wrap.near`, which is a seed
    // with 24 decimals. Inner ids of other standards have no fungible token behind them and give
    // nothing.
    const auto inner = TokenId::parse(token_id.substr(wrapper.size()));
    if (!inner || inner->standard != TokenStandard::Nep141)
        return std::nullopt;
    return inner->text();
}

std::string format_units(base::U128 amount, unsigned decimals)
{
    return base::trim_zeros(base::fixed_point(base::decimal(amount), decimals));
}

} // namespace quorvant_intents::tokens
