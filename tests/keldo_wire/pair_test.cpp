/*
 * Pins the exact CBOR of a pair: a map of four entries under keys 1 to 4, in which an emptied name
 * is still written, as 60, rather than left out.
 */
#include "base/hex.h"
#include "keldo_wire/urtypes/pair.h"

#include <gtest/gtest.h>

using namespace keldo_wire;

TEST(KeldoPair, WritesItsFourEntries)
{
    urtypes::KeldoPair pair{.name = "office", .fingerprint = {}, .psk = {}};
    pair.fingerprint.fill(0xfe);
    std::ranges::fill(pair.psk.span(), 0x5a);
    const auto fingerprint = base::hex(pair.fingerprint);
    const auto psk = base::hex(pair.psk);
    EXPECT_EQ(base::hex(pair.to_cbor()), "a40101025820" + fingerprint + "03666f6666696365045820" + psk);

    pair.name.clear();
    EXPECT_EQ(base::hex(pair.to_cbor()), "a40101025820" + fingerprint + "0360045820" + psk);
}
