/*
 * Checks how quorvant tells hex from Base64 and reports faults in hex, how it writes canonical
 * JSON, what its metadata hashes cover, and how its list of signers compares keys. The inputs are
 * mostly edge cases with the exact result written out, so a change in an error text or a byte
 * layout fails here.
 */
#include "base/hex.h"
#include "quorvant/canonical_json.h"
#include "quorvant/encodings.h"
#include "quorvant/metadata_signing.h"

#include <gtest/gtest.h>
#include <nlohmann/json.hpp>

using namespace quorvant;
using namespace quorvant::encodings;

namespace
{

TEST(Encodings, TellHexFromBase64)
{
    // Empty text, a bare prefix and an odd number of digits still count as hex, because the choice
    // doesn't depend on the length.
    for (const auto* text : {"", "0x", "0XABCdef", "00", "0"})
        EXPECT_EQ(detect(text), SupportedEncodings::Hex) << text;
    // Base64 is the answer for whatever isn't hex, even for text such as " 00" that isn't proper
    // Base64.
    for (const auto* text : {"0x0g", " 00", "00 ", "00\u00e9", "x", "0x0x"})
        EXPECT_EQ(detect(text), SupportedEncodings::Base64) << text;
}

TEST(Encodings, ReadHexAndNameTheFault)
{
    EXPECT_EQ(decode_hex("0x"), base::Bytes());
    EXPECT_EQ(decode_hex("0xABcd"), (base::Bytes{171, 205}));
    EXPECT_EQ(split_hex_prefix("0x"), "");
    EXPECT_FALSE(split_hex_prefix("0"));

    EXPECT_EQ(decode_hex("abc").error().message(), "Odd number of digits");
    // Positions are counted behind the prefix, so the first 'z' is at 0.
    EXPECT_EQ(decode_hex("0xzz").error().message(), "Invalid character 'z' at position 0");
    EXPECT_EQ(decode_hex("0x12\u00e9").error().message(), "Invalid character '\u00e9' at position 2");
    // 62 digits make 31 bytes, one short of the array.
    EXPECT_EQ(decode_hex_array(std::string(62, '0')).error().message(), "length: expected 32 bytes, got 31");
    EXPECT_EQ(decode_hex_array("0x1").error().message(), "hex: Odd number of digits");
}

TEST(CanonicalJson, SortsKeysAtEveryLevel)
{
    const auto value = base::json::parse(
        R"({"b": [{"z": 1, "y": [2, {"d": null, "c": "\u00e9\n"}]}], "a": -1, "aa": 1.5})", base::json::Numbers::Any);
    ASSERT_TRUE(value) << value.error();
    // "a" sorts before "aa", and arrays keep their order while the objects inside them are sorted.
    // The accented letter is written as it is, but the newline stays escaped.
    EXPECT_EQ(to_canonical_string(*value),
              "{\"a\":-1,\"aa\":1.5,\"b\":[{\"y\":[2,{\"c\":\"\u00e9\\n\",\"d\":null}],\"z\":1}]}");
}

// The digests come from Node's crypto module over the same layout, written out by hand.
TEST(MetadataSigning, CoversScopeContextAndPayload)
{
    const auto context = base::bytes_of("context");
    // Both pairs join to "contextpayload", so the hashes differ only if the boundary between
    // context and payload is covered too.
    EXPECT_NE(metadata_signing_prehash_v1({}, context, base::bytes_of("payload")),
              metadata_signing_prehash_v1({}, base::bytes_of("contex"), base::bytes_of("tpayload")));
    EXPECT_EQ(base::hex(ethereum_metadata_prehash(1, base::to_array<20>(base::Bytes(20, 0x11)), base::bytes_of("[]"))),
              "4bf83bd2684f01440aaedb5718297740483f28909f2809cde23144b2a5fdcfcf");
    EXPECT_EQ(base::hex(near_token_metadata_prehash(base::bytes_of("NEAR_MAINNET"), base::bytes_of("nep141:wrap.near"),
                                                    base::bytes_of("{}"))),
              "4c5e951da4e5f7a3679d8791af28bc52a84667b2647b8d457c3827200dda1444");
}

TEST(SignerAllowlist, KnowsWholeKeysAlone)
{
    SignerAllowlist signers;
    EXPECT_FALSE(signers.contains({}));
    signers.insert(base::Bytes{1, 2, 3});
    // The second insertion of the same key must not raise the count.
    signers.insert(base::Bytes{1, 2, 3});
    EXPECT_EQ(signers.size(), 1U);
    EXPECT_TRUE(signers.contains(base::Bytes{1, 2, 3}));
    EXPECT_FALSE(signers.contains(base::Bytes{1, 2}));
}

} // namespace
