/*
 * Checks the CBOR wrapper around HyperCore JSON: a map of exactly two fields, version 1 under key
 * 1 and the JSON text under key 2. Both payload helpers build such bytes, one from any fields and
 * one from the JSON alone. The tests send a sample request through reading and writing, then alter
 * the wrapper or its size and compare the outcome, where "accepted" stands for success.
 */
#include "keldo_wire/hypercore.h"
#include "tests/keldo_wire/edit.h"

#include <gtest/gtest.h>

using namespace keldo_wire;
using test::message;
using test::number;

namespace
{

// The signers field is a string that itself contains JSON, hence the escaped quotes, which have to
// survive the round trip.
const std::string request =
    R"({"version":1,"request_id":"000102030405060708090a0b0c0d0e0f","network":"mainnet","role":"conversion",)"
    R"("signer":"0x7e5f4552091a69125d5dfcb7b8c2659029395bdf","path":"m/44'/60'/0'/0/0","multisig":null,"leader":null,)"
    R"("action":{"type":"convertToMultiSigUser","signatureChainId":"0x66eee","hyperliquidChain":"Mainnet",)"
    R"("signers":"{\"authorizedUsers\": [\"0x2b5ad5c4795c026514f8317c7a215e218dccd6cf\", )"
    R"(\"0x6813eb9362372eef6200f3b1dbc3f819671cba69\"], \"threshold\": 2}","nonce":1700000000000},)"
    R"("nonce":1700000000000,"vault_address":null,"expires_after":null,"signatures":[]})";

const std::string response =
    R"({"version":1,"request_id":"000102030405060708090a0b0c0d0e0f",)"
    R"("commitment":"0x1111111111111111111111111111111111111111111111111111111111111111",)"
    R"("signer":"0x7e5f4552091a69125d5dfcb7b8c2659029395bdf","signature":{"r":"0x1","s":"0x2","v":27}})";

base::Bytes payload(cbor::Map fields)
{
    return cbor::encode(std::move(fields));
}

base::Bytes payload(std::string json)
{
    return payload({{number(1), number(1)}, {number(2), std::move(json)}});
}

TEST(HyperCore, CarriesRequestsAndResponsesAsTheyAre)
{
    const auto read = hypercore::request_from_cbor(payload(request));
    ASSERT_TRUE(read) << read.error().message();
    const auto written = hypercore::request_to_cbor(*read);
    ASSERT_TRUE(written);
    // Compared with what to_json gives, not with the literal above, so the layout of the sample
    // text is free.
    EXPECT_EQ(*written, payload(read->to_json()));
    EXPECT_EQ(hypercore::request_from_cbor(*written), read);
    // The two fields may come in either order, unlike the keys of an envelope.
    EXPECT_EQ(hypercore::request_from_cbor(payload({{number(2), request}, {number(1), number(1)}})), read);

    const auto answer = hypercore::response_from_cbor(payload(response));
    ASSERT_TRUE(answer) << answer.error().message();
    EXPECT_EQ(answer->signature.v, 27);

    // Writing checks the request too, so a version changed after reading is refused before any
    // bytes are made.
    auto invalid = *read;
    invalid.version = 2;
    EXPECT_EQ(message(hypercore::request_to_cbor(invalid)), "malformed: HyperCore request");
    EXPECT_EQ(message(hypercore::request_from_cbor(payload(response))), "malformed: HyperCore request");
    EXPECT_EQ(message(hypercore::response_from_cbor(payload(request))), "malformed: HyperCore response");
}

TEST(HyperCore, RefusesAnotherPayload)
{
    // Pads with spaces, which JSON allows at its end, so the text stays valid at any length. The
    // size must not be below that of the request, or the unsigned subtraction would wrap.
    const auto json_of = [](std::size_t size) { return request + std::string(size - request.size(), ' '); };
    struct Case {
        std::string name;
        base::Bytes payload;
        std::string outcome;
    };
    const std::string field = "CBOR: invalid HyperCore payload field or version";
    const std::string count = "CBOR: HyperCore payload requires exactly two fields";
    // The JSON may have 262144 bytes and the whole payload 16 more. The wrapper of the longest
    // JSON takes 9: one for the map, two for the version, one for key 2 and five for the text
    // head. Payloads of zeros show the outer limit: up to it the first zero is read as an integer
    // with bytes behind it, past it the size is refused.
    const Case cases[] = {
        {"list", cbor::encode(cbor::Array()), "CBOR: HyperCore payload must be a map"},
        {"no version", payload({{number(2), request}}), count},
        {"three fields", payload({{number(1), number(1)}, {number(2), request}, {number(3), number(1)}}), count},
        {"version 2", payload({{number(1), number(2)}, {number(2), request}}), field},
        {"JSON as bytes", payload({{number(1), number(1)}, {number(2), cbor::Bytes()}}), field},
        {"another key", payload({{number(1), number(1)}, {number(3), request}}), field},
        {"the longest JSON", payload(json_of(262'144)), "accepted"},
        {"longer JSON", payload(json_of(262'145)), field},
        {"the longest payload", base::Bytes(262'160), "CBOR: trailing bytes"},
        {"a longer payload", base::Bytes(262'161), "size limit exceeded: HyperCore CBOR"},
    };
    for (const auto& [name, payload, outcome] : cases)
        EXPECT_EQ(message(hypercore::request_from_cbor(payload)), outcome) << name;
}

} // namespace
