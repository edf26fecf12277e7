/*
 * Checks the readers for HD keys and account descriptors against CBOR written by hand as hex. The
 * constants are encoded map entries, each with its key in front, and the tests join them behind a
 * map header whose low digit must equal the number of entries. The order of the refusals is part
 * of what is tested.
 */
#include "keldo_wire/urtypes/account.h"
#include "tests/support.h"

#include <string>

#include <gtest/gtest.h>

using namespace keldo_wire;
using test::unhex;

namespace
{

// Map key 3 with a byte string of 0x21 = 33 bytes, each 22. The next constant is key 4 with 0x20 =
// 32 bytes.
const std::string key_data = "035821" + std::string(66, '2');
const std::string chain_code = "045820" + std::string(64, 'c');
// Map key 6 with tag 304: a list of six, a number and a hardened flag for each step, then the
// fingerprint a1b2c3d4.
const std::string origin = "06d90130a20186182cf5183cf500f5021aa1b2c3d4"; // m/44'/60'/0'

// The header fixes fingerprint 0 and a list of exactly one item, so the argument has to be a
// single descriptor.
std::string account(const std::string& descriptors)
{
    return "a201000281" + descriptors;
}

TEST(HdKey, ReadsEveryField)
{
    const auto key = urtypes::HdKey::from_cbor(
        unhex("a6" + key_data + chain_code + "05d90131a101183c" + origin + "0800" + "096453617665"));
    ASSERT_TRUE(key) << key.error().message();
    EXPECT_EQ(base::hex(key->key_data), std::string(66, '2'));
    EXPECT_EQ(base::hex(*key->chain_code), std::string(64, 'c'));
    EXPECT_EQ(key->use_info->coin_type, 60U);
    // The coin info above gives just the coin type, 3c = 60, so this is the default for a missing
    // network.
    EXPECT_EQ(key->use_info->network, 0U);
    EXPECT_EQ(key->origin.to_string(), "m/44'/60'/0'");
    EXPECT_EQ(key->origin.source_fingerprint, 0xa1b2c3d4U);
    EXPECT_EQ(key->parent_fingerprint, 0U);
    EXPECT_EQ(key->name, "Save");
    // Key data and origin are enough; the other fields may be absent.
    EXPECT_TRUE(urtypes::HdKey::from_cbor(unhex("a2" + key_data + origin)));
}

TEST(HdKey, RefusesInTheOrderOfItsFields)
{
    struct Case {
        std::string_view name;
        std::string hex;
        std::string_view refusal;
    };
    // In "kinds before limits" the coin type is 2^31, which is too large, and the network is an
    // empty text. The text is reported, so the kinds of both fields are checked before the range
    // of either. Key 2 is refused even with the value false.
    const Case cases[] = {
        {"tag at the top", "d9012fa2" + key_data + origin, "expected map"},
        {"marked as not private", "a302f4" + key_data + origin, "unexpected map key"},
        {"no key", "a1" + origin, "missing required key"},
        {"key of 31 bytes", "a103581f" + std::string(62, '2'), "hdkey key-data length"},
        {"short chain code", "a2" + key_data + "0440", "hdkey chain-code length"},
        {"coin info without its tag", "a2" + key_data + "05a0", "expected tag 305 coininfo"},
        {"kinds before limits", "a2" + key_data + "05d90131a2011a800000000260", "expected unsigned integer"},
        {"coin type 2^31", "a2" + key_data + "05d90131a1011a80000000", "coin type must be below 2^31"},
        {"network 2^32", "a2" + key_data + "05d90131a1021b0000000100000000", "coin network"},
        {"no origin", "a1" + key_data, "missing required key"},
        {"parent 2^32", "a3" + key_data + origin + "081b0000000100000000", "fingerprint"},
        {"name as bytes", "a3" + key_data + origin + "0940", "expected text"},
    };
    for (const auto& [name, hex, refusal] : cases) {
        SCOPED_TRACE(name);
        const auto key = urtypes::HdKey::from_cbor(unhex(hex));
        ASSERT_FALSE(key);
        EXPECT_EQ(key.error().message(), "CBOR: " + std::string(refusal));
    }
}

TEST(CryptoAccount, TakesThreeKindsOfScript)
{
    const std::string key = "d9012fa2" + key_data + origin;
    struct Case {
        std::string_view name;
        std::string hex;
        std::string_view outcome;
    };
    // Tags in hex: 0134 is 308 around the output, 0193, 0194 and 0199 are the scripts 403, 404 and
    // 409, and 012f is 303 around the key. The oversized fingerprint comes without a list, and the
    // fingerprint is reported first.
    const Case cases[] = {
        {"no descriptor", "a201000280", "0 descriptors"},
        {"public key hash", account("d90134d90193" + key), "script 0"},
        {"witness public key hash", account("d90134d90194" + key), "script 1"},
        {"Taproot", account("d90134d90199" + key), "script 2"},
        {"nested in a script hash", account("d90134d90190d90194" + key), "unsupported script tag"},
        {"no output tag", account("d90193" + key), "expected tag 308 crypto-output"},
        {"no script", account("d9013400"), "expected script tag"},
        {"key without its tag", account("d90134d90193a0"), "expected tag 303 hdkey"},
        {"bad key", account("d90134d90193d9012fa0"), "missing required key"},
        {"fingerprint 2^32", "a1011b0000000100000000", "fingerprint"},
        {"no list", "a201000200", "expected array"},
    };
    for (const auto& [name, hex, outcome] : cases) {
        SCOPED_TRACE(name);
        const auto read = urtypes::CryptoAccount::from_cbor(unhex(hex));
        // The outcome is either a result or a refusal, so a record read against expectation fails
        // by comparing "script 0", say, with the refusal. The detail has no "CBOR: " prefix.
        if (!read)
            EXPECT_EQ(read.error().detail, outcome);
        else if (read->descriptors.empty())
            EXPECT_EQ("0 descriptors", outcome);
        else
            EXPECT_EQ("script " + std::to_string(static_cast<int>(read->descriptors.at(0).script)), outcome);
    }
}

} // namespace
