/*
 * Checks how numbers, dates and networks are written for a reader, mainly at the edges of their
 * ranges. Each function is called directly with fixed values. Where a value has no usual form, the
 * tests settle what stands in for it: a fallback text or an empty optional.
 */
#include "base/date.h"
#include "base/decimal.h"
#include "quorvant_ethereum/format.h"
#include "quorvant_ethereum/networks.h"

#include <gtest/gtest.h>

using namespace quorvant_ethereum;

namespace
{

TEST(Format, PlacesThePoint)
{
    const base::U256 ether = 1'000'000'000'000'000'000U;
    EXPECT_EQ(format_ether(0), "0");
    EXPECT_EQ(format_ether(1), "0.000000000000000001");
    EXPECT_EQ(format_ether(ether), "1");
    EXPECT_EQ(format_ether(ether * 3 / 2), "1.5");
    EXPECT_EQ(format_ether(ether * 1000), "1000");
    EXPECT_EQ(format_gwei(30'000'000'000U), "30");
    EXPECT_EQ(format_gwei(1), "0.000000001");
    // Units keep all their decimals, and at least one, while ether and gwei drop the zeros at the
    // end.
    EXPECT_EQ(format_units(1'000'000, 6), "1.000000");
    EXPECT_EQ(format_units(42, 0), "42.0");
    // The largest value has 78 digits, so 77 decimals leave one before the point.
    EXPECT_EQ(format_units(~base::U256(0), 77),
              "1.15792089237316195423570985008687907853269984665640564039457584007913129639935");
    // Zeros go only behind a point; without one they are part of the number.
    EXPECT_EQ(base::trim_zeros("100"), "100");
    EXPECT_EQ(base::trim_zeros("100.000"), "100");
}

TEST(Format, WritesDates)
{
    EXPECT_EQ(base::date_time(1'700'000'000), "2023-11-14 22:13:20");
    EXPECT_EQ(base::date_time(253'402'300'799), "9999-12-31 23:59:59");
    EXPECT_EQ(base::date_time(253'402'300'800), std::nullopt);
    EXPECT_EQ(format_unix_timestamp_seconds_u64(0), "1970-01-01 00:00 UTC");
    EXPECT_EQ(format_unix_timestamp_seconds_u64(951'827'699), "2000-02-29 12:34 UTC") << "the seconds are dropped";
    // Too late for a four-digit year, so the number itself is shown.
    EXPECT_EQ(format_unix_timestamp_seconds_u64(281'474'976'710'655), "unix:281474976710655");
    EXPECT_EQ(format_unix_timestamp_seconds_u64(~std::uint64_t{0}), "never");
}

TEST(Networks, AreKnownByNumberAndName)
{
    using namespace networks;
    EXPECT_EQ(get_network_name(8453), "Base");
    EXPECT_EQ(get_network_name(2), "Unknown Network (Chain ID: 2)");
    EXPECT_EQ(get_network_name({}), "Unknown Network");
    EXPECT_EQ(network_id_to_chain_id("Ethereum_mainnet"), 1U);
    EXPECT_EQ(network_id_to_chain_id("zora_MAINNET"), 7'777'777U);
    // Case doesn't matter in a name, but spaces aren't trimmed.
    EXPECT_EQ(network_id_to_chain_id(" ethereum_MAINNET"), std::nullopt);
    EXPECT_EQ(native_symbol(80002), "POL");
    EXPECT_EQ(native_symbol(999), std::nullopt);
}

} // namespace
