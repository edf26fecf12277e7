/*
 * Checks how Ethereum signing requests and signatures are read from CBOR and how a request is
 * written again. The hex fragments for path and id already contain their map keys, so a test joins
 * them behind a map head with the right count. Requests are compared as bytes after a round trip,
 * refusals by their exact text.
 */
#include "keldo_wire/urtypes/ethereum.h"
#include "tests/support.h"

#include <string>

#include <gtest/gtest.h>

using namespace keldo_wire;
using test::unhex;

namespace
{

// Key 5, tag 304, then a map whose key 1 lists ten items, an index and a hardened flag by turns:
// 182cf5 is 44', 00f4 is a plain 0.
const std::string path = "05d90130a1018a182cf5183cf500f500f400f4";
const std::string id = "01d82550000102030405060708090a0b0c0d0e0f";

TEST(EthSignRequest, WritesBackWhatItRead)
{
    // The seven fields at once, with the largest 64-bit number, 2^64 - 1, under key 4.
    const std::string whole =
        "a7" + id + "0242beef0304041b" + "ffffffffffffffff" + path + "0654" + std::string(40, '1') + "07636f7267";
    const auto request = urtypes::EthSignRequest::from_cbor(unhex(whole));
    ASSERT_TRUE(request) << request.error().message();
    EXPECT_EQ(request->derivation_path.to_string(), "m/44'/60'/0'/0/0");
    EXPECT_EQ(base::hex(request->to_cbor()), whole);

    const auto without_type = urtypes::EthSignRequest::from_cbor(unhex("a20240" + path));
    ASSERT_TRUE(without_type) << without_type.error().message();
    EXPECT_EQ(base::hex(without_type->to_cbor()), "a302400301" + path) << "an absent data type is written as 1";
}

TEST(EthSignRequest, RefusesInTheOrderOfItsFields)
{
    struct Case {
        std::string_view name;
        std::string hex;
        std::string_view refusal;
    };
    // A field that is present but wrong is reported before a missing one: the 19-byte address
    // stands without data or path, and data type 5 without a path. An index of 0x80000000 is
    // refused because hardening belongs in the flag, and null doesn't count as an absent origin.
    const Case cases[] = {
        {"not a map", "80", "expected map"},
        {"unknown key", "a10800", "unexpected map key"},
        {"short address, nothing else", "a10653" + std::string(38, '0'), "address must be 20 bytes"},
        {"id without its tag", "a10150" + std::string(32, '0'), "expected tag 37 UUID"},
        {"id of 15 bytes", "a101d8254f" + std::string(30, '0'), "UUID must be 16 bytes"},
        {"no data", "a0", "missing required key"},
        {"data as text", "a10260", "expected byte string"},
        {"data type 5", "a202400305", "unknown eth data type"},
        {"negative data type", "a202400320", "expected unsigned integer"},
        {"no path", "a10240", "missing required key"},
        {"hardened bit in the index", "a2024005d90130a101821a80000000f4", "keypath component"},
        {"null origin", "a30240" + path + "07f6", "expected text"},
    };
    for (const auto& [name, hex, refusal] : cases) {
        SCOPED_TRACE(name);
        const auto request = urtypes::EthSignRequest::from_cbor(unhex(hex));
        ASSERT_FALSE(request);
        EXPECT_EQ(request.error().message(), "CBOR: " + std::string(refusal));
    }
}

TEST(EthSignature, ReadsAnAnswerWithAndWithoutAnId)
{
    const std::string signature = "025841" + std::string(130, 'a');
    EXPECT_TRUE(urtypes::EthSignature::from_cbor(unhex("a2" + id + signature)));
    EXPECT_TRUE(urtypes::EthSignature::from_cbor(unhex("a1" + signature)));
    // 5840 announces 64 bytes, one fewer than the 5841 above.
    EXPECT_EQ(urtypes::EthSignature::from_cbor(unhex("a1025840" + std::string(128, 'a'))).error().detail,
              "eth signature must be 65 bytes");
}

} // namespace
