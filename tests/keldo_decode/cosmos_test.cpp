/*
 * Checks that a Cosmos SignDoc is reviewed only if its bytes are the one canonical encoding, only
 * for an account that can sign for Cosmos, and that addresses get a valid prefix. The document
 * tests go through refusal(), which hands a payload and an account to a new ReviewStore and
 * returns the error's text. An empty payload that ends in "no messages" therefore shows that the
 * account was accepted, because the account is judged first.
 */
#include "keldo_decode/cosmos.h"
#include "keldo_decode/review/store.h"
#include "tests/support.h"

#include <gtest/gtest.h>

using namespace keldo_decode::review;

namespace
{

std::string refusal(base::ByteView document, AccountRef account = {"m/44'/118'/0'/0/0"})
{
    ReviewStore store(1);
    const auto id = store.decode_cosmos_direct({.payload = document, .account = account}, 0);
    return id ? "none" : id.error().message();
}

} // namespace

TEST(CosmosDocument, IsReadInOneFormAlone)
{
    constexpr std::string_view no_parse = "malformed payload: SignDoc does not parse";
    constexpr std::string_view other_form =
        "malformed payload: SignDoc is not a canonical encoding of the displayed fields";
    // A tag byte is the field number times 8 plus the wire type: 20 is field 4 as a number, 1a is
    // field 3 as bytes, 2b and 2c open and close a group as field 5. So 208100 is field 4 with the
    // value 1 in two bytes where one would do. Such input parses, but encoding it again gives
    // other bytes, which is what other_form reports.
    const std::pair<std::string, std::string_view> cases[] = {
        {"", "malformed payload: no messages"},
        {"2000", other_form}, // a default that is written out
        {"0a00", other_form},
        {"208100", other_form}, // a longer number than need be
        {"2001"
         "2002",
         other_form}, // twice
        {"2001"
         "1a0163",
         other_form},         // in another order
        {"2801", other_form}, // an unknown field
        {"2b2c", other_form}, // an unknown group
        {"2b2b2c", no_parse}, // a group without its end
        {"2b34", no_parse},   // with another one's
        {"2c", no_parse},
        {test::repeat("33", 262'144), no_parse}, // groups without end
        {"1a02ff00", no_parse},                  // no UTF-8
        {"1a05", no_parse},                      // cut
        {"20ffffffffffffffffffff01", no_parse},  // a number of eleven bytes
        {"0801", no_parse},                      // a number where bytes belong
        {"07", no_parse},
        {"0a023001", "malformed payload: TxBody is not a canonical encoding of the displayed fields"},
        {"0a022002", "malformed payload: TxBody is not a canonical encoding of the displayed fields"}, // true is 1
        {"0a020a01", "malformed payload: TxBody does not parse"},
        {"12041200"
         "1200",
         "malformed payload: AuthInfo is not a canonical encoding of the displayed fields"},
    };
    // The label is cut because the row of endless groups alone has 524'288 hex digits.
    for (const auto& [document, reason] : cases)
        EXPECT_EQ(refusal(test::unhex(document)), reason) << document.substr(0, 40);
    // One byte above 4 MiB. Zero bytes don't parse either, so this answer shows that the size is
    // checked before parsing.
    EXPECT_EQ(refusal(base::Bytes(4'194'305)), "payload too large");
}

TEST(CosmosDocument, IsSignedByTheAccountsOfThisBuild)
{
    using namespace keldo_keys::registry;
    // The last two entries each differ from the first in one thing, the coin type or the label,
    // and that is enough to be refused.
    const VaultAccount vault{{},
                             SchemeRegistry({{"here", Pqhd{std::string(pqhd_label), 118}},
                                             {"elsewhere", Pqhd{std::string(pqhd_label), 397}},
                                             {"another draft", Pqhd{"pqhd", 118}}})};
    constexpr std::string_view no_account = " is not a Cosmos pqhd account of this build";
    const auto refused = [&](std::string_view path) { return refusal({}, {path, {}, &vault}); };
    EXPECT_EQ(refused("here"), "malformed payload: no messages");
    for (const std::string path : {"elsewhere", "another draft", "m/44'/118'/0'/0/0"})
        EXPECT_EQ(refused(path), "unsupported account: " + path + std::string(no_account));
    EXPECT_EQ(refusal({}, {"m/44'/60'/0'/0/0"}), "unsupported account: m/44'/60'/0'/0/0");

    // The registry is empty as well, but the mismatch is what gets reported: the vault's id is
    // compared before the path is looked up.
    const VaultAccount other{{1}, SchemeRegistry({})};
    EXPECT_EQ(refusal({}, {"here", {}, &other}), "unsupported account: vault mismatch");
}

TEST(CosmosAddress, HasALowercasePrefix)
{
    const auto key = base::to_array<33>(test::unhex("02" + test::repeat("11", 32)));
    const auto address = keldo_decode::cosmos::secp256k1_address("cosmos", key);
    // Bech32 allows upper or lower case but no mixture, so COSMOS is lowered to the same address
    // while Cosmos is refused.
    EXPECT_EQ(keldo_decode::cosmos::secp256k1_address("COSMOS", key), address);
    for (const auto* prefix : {"", "Cosmos", "a b"})
        EXPECT_FALSE(keldo_decode::cosmos::secp256k1_address(prefix, key)) << prefix;
}
