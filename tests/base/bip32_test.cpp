/*
 * Checks the derivation of public child keys against extended keys in text form. One parent is
 * derived at several indexes, and key and chain code are compared with those read from the
 * expected text.
 */
#include "base/base58.h"
#include "base/bip32.h"
#include "tests/support.h"

#include <gtest/gtest.h>

using namespace base;

namespace
{

// The chain code and the key of an extended public key in its text form.
bip32::ExtendedKey read(std::string_view text)
{
    // Version (4 bytes), depth (1), the parent's fingerprint (4) and the child's number (4) come
    // first, so the chain code starts at 13 and the key at 13 + 32 = 45.
    const auto bytes = unbase58(text).value();
    return {to_array<33>(ByteView(bytes).subspan(45)), to_array<32>(ByteView(bytes).subspan(13))};
}

TEST(Bip32, DerivesTheChildrenThatScureBip32Derives)
{
    const auto parent =
        read("xpub6Bo21cBQxCSspGoQZhi59yayQdmv3cBo1aCNf7JNhz6MLLYJyRi5sxP5cUcGTe4xi8pMBs4jvZPvMNcTVhe1excu"
             "1rwpYhFiEDE27YywKr4");
    struct Case {
        std::uint32_t index;
        std::string_view child;
    };
    const Case cases[] = {
        {0,
         "xpub6EKaKUf94qmmobCPX2FtgNPN3wywjYj78cnYvGEY8tnd1A95eENWY3Y2tpu4cNq9fkJCc7i49rJPiMTBpE6qTx4pcPjGhPo4EiwEUd58u"
         "fL"},
        {7,
         "xpub6EKaKUf94qmn88BxT2mgvfBnoHJGXDrP2E8PLyqEer1SgSrz1fHMjubtiAerwz7qYWY22UD51qjMo63Cp7dLPNDDQ93F6BsHRMFSyX3BB"
         "Q1"},
        {2147483647,
         "xpub6EKaKUfHQWJjyXtnHHvXw7CfC2fmnoeiW3ggG9mNUjN63EZVGp761dKTpkx5m9WY2XzANUidN6bD8AkWrXhKT3rGvXxi78L"
         "VhVALdu99432"},
    };
    for (const auto& [index, text] : cases) {
        SCOPED_TRACE(index);
        const auto child = bip32::child(parent, index);
        ASSERT_TRUE(child);
        EXPECT_EQ(hex(child->key), hex(read(text).key));
        EXPECT_EQ(hex(child->chain_code), hex(read(text).chain_code));
    }
    // From 2^31 on, indexes are hardened and need the private key; 2147483647 above is the last
    // that a public key can derive.
    EXPECT_FALSE(bip32::child(parent, 2147483648));
    EXPECT_FALSE(bip32::child({{}, parent.chain_code}, 0));
}

} // namespace
