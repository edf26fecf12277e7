/*
 * Looks coins up by their full type in a fixed table and writes amounts with the symbol and
 * decimals found there. A type outside the table keeps its full name, and its amounts stay in base
 * units. coin_amount makes the number and unit, and amount_field turns them into a field, with the
 * word "Maximum" as the sign between the two for the largest 64-bit value.
 */
#include "quorvant_sui/coin.h"

#include "base/decimal.h"
#include "quorvant/field_builders.h"

#include <algorithm>
#include <limits>

namespace quorvant_sui
{
namespace
{

// A type has to match as a whole, address included. Wrong decimals would shift the point in each
// amount of that coin.
constexpr SuiCoin coins[] = {
    {sui_type, "SUI", 9},
    {"0xdba34672e30cb065b1f93e3ab55318768fd6fef66c15942c9f7cb846e2f900e7::usdc::USDC", "USDC", 6},
    {"0x375f70cf2ae4c00bf37117d0c85a2c71545e6ee05c4a5c7d282cd66a4504b068::usdt::USDT", "USDT", 6},
    {"0x5d4b302506645c37ff133b98c4b50a5ae14841659738d6d733d59d0d217a93bf::coin::COIN", "wUSDC", 6},
    {"0xc060006111016b8a020ad5b33834984a437aaa7d3c74c18e09a95d48aceab08c::coin::COIN", "wUSDT", 6},
    {"0xaf8cd5edc19c4512f4259f0bee101a40d41ebed738ade5874359610ef8eeced5::coin::COIN", "wETH", 8},
    {"0x27792d9fed7f9844eb4839566001bb6f6cb4804f66aa2da6fe1ee242d896881::coin::COIN", "wBTC", 8},
    {"0xd0e89b2af5e4910726fbcd8b8dd37bb79b29e5f83f7491bca830e94f7f226d29::eth::ETH", "ETH", 8},
    {"0x41f9f9344cac094454cd574e333c4fdb132d7bcc9379bcd4aab485b2a63942::wbtc::WBTC", "WBTC", 8},
    {"0xd30fb3f8914efdbeb7b8e85fae1d65dc584b44a1281f66737b92bb9f03a59d06::btc::BTC", "hBTC", 8},
    {"0x876a4b7bce8aeaef60464c11f4026903e9afacab79b9b142686158aa86560b50::xbtc::XBTC", "xBTC", 8},
    {"0x2053d08c1e2bd02791056171aab0fd12bd7cd7efad2ab8f6b9c8902f14df2ff2::ausd::AUSD", "AUSD", 6},
    {"0xdeeb7a4662eec9f2f3def03fb937a663dddaa2e215b8078a284d026b7946c270::deep::DEEP", "DEEP", 6},
    {"0x356a26eb9e012a68958082340d4c4116e7f55615cf27affcff209cf0ae544f59::wal::WAL", "WAL", 9},
    {"0x5145494a5f5100e645e4b0aa950fa6b68f614e8c59e17bc5ded3495123a79178::ns::NS", "NS", 6},
    {"0xb45fcfcc2cc07ce0702cc2d229621e046c906ef14d9b25e8e4d25f6e8763fef7::send::SEND", "SEND", 6},
};

} // namespace

// Gives null for an unknown type. The pointer leads into the constant table, so it stays valid.
const SuiCoin* find_coin(std::string_view type)
{
    const auto* coin = std::ranges::find(coins, type, &SuiCoin::type);
    return coin == std::end(coins) ? nullptr : coin;
}

std::string coin_name(std::string_view type)
{
    const auto* coin = find_coin(type);
    return std::string(coin != nullptr ? coin->symbol : type);
}

Amount coin_amount(std::uint64_t units, std::string_view type)
{
    // Tested before the decimals are applied, or 18446744073709551615 would be shown as an
    // ordinary amount.
    if (units == std::numeric_limits<std::uint64_t>::max())
        return {"Maximum", coin_name(type)};
    const auto digits = std::to_string(units);
    // With the 9 decimals of SUI, 1500000000 units become "1.5" and "SUI". An unknown type keeps
    // all the digits, as its decimals aren't known.
    if (const auto* coin = find_coin(type))
        return {base::trim_zeros(base::fixed_point(digits, coin->decimals)), std::string(coin->symbol)};
    return {digits, "base units of " + std::string(type)};
}

quorvant::Result<quorvant::AnnotatedPayloadField> amount_field(std::string_view label, const Amount& amount)
{
    // The word must be the same as in coin_amount. The row leaves out the unit and is marked as
    // partial.
    if (amount.number == "Maximum") // only the network knows how much that is
        return marked(quorvant::Completeness::Partial,
                      quorvant::field_builders::create_text_field(label, amount.number));
    return quorvant::field_builders::create_amount_field(label, amount.number, amount.unit);
}

} // namespace quorvant_sui
