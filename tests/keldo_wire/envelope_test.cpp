/*
 * Checks the envelope around a payload or a refusal: what Payload::request writes, what
 * Reply::decode and envelope::decode_any read back, and in which order a bad envelope is refused.
 * Request ids come from a counting entropy source, so the encoded bytes can be compared with fixed
 * hex. Reply::decode also compares the request id with the one expected, while decode_any takes
 * the bytes alone.
 */
#include "keldo_wire/envelope.h"
#include "tests/support.h"

#include <gtest/gtest.h>

using namespace keldo_wire;
using envelope::Payload;
using envelope::Reply;
using qr::UrType;
using test::unhex;

namespace
{

// Gives 01 02 03 and so on, or fails.
struct Counting final : entropy::Entropy {
    // Set by a test to make the next fill refuse, as a system without randomness would.
    bool fails = false;

    Result<void> fill(std::span<std::uint8_t> out) override
    {
        if (fails)
            return refuse(Kind::Rng);
        // Counting starts again at 1 in each call, so a second request from the same source would
        // get the same id.
        for (std::size_t i = 0; i < out.size(); ++i)
            out[i] = static_cast<std::uint8_t>(i + 1);
        return {};
    }
};

// The 16 bytes that Counting gives for a request id.
const std::string id = "0102030405060708090a0b0c0d0e0f10";
const std::string type = "026d6574682d7369676e6174757265"; // "eth-signature"
// Key 2 with the type text that makes the reader expect a refusal instead of a payload.
const std::string refusal = "026d6b656c646f2d7265667573616c";

TEST(Payload, WritesWhatTheReplyReaderReads)
{
    Counting entropy;
    const auto payload = Payload::request(UrType::EthSignature, {0xab}, entropy);
    ASSERT_TRUE(payload);
    // a4 opens four entries: version 1 under key 1, the type under 2, the one-byte body 41ab under
    // 3 and the id under 4, where 50 announces 16 bytes.
    EXPECT_EQ(base::hex(payload->encode()), "a40101" + type + "0341ab0450" + id);

    const auto reply = Reply::decode(payload->encode(), payload->request_id);
    ASSERT_TRUE(reply);
    const auto& read = std::get<Payload>(*reply);
    EXPECT_EQ(read.ur_type, UrType::EthSignature);
    EXPECT_EQ(read.body, base::Bytes{0xab});
    EXPECT_EQ(Reply::decode(payload->encode(), {}).error().kind, Kind::RequestIdMismatch);
}

TEST(Payload, HoldsABodyOfItsLimitsAlone)
{
    Counting entropy;
    const auto message = [&](std::size_t size) {
        const auto payload = Payload::request(UrType::ZcashUnifiedFullViewingKey, base::Bytes(size), entropy);
        return payload ? std::string() : payload.error().message();
    };
    EXPECT_EQ(message(0), "CBOR: envelope body is empty");
    EXPECT_EQ(message(envelope::max_body), "");
    EXPECT_EQ(message(envelope::max_body + 1), "size limit exceeded: envelope body");

    // Built directly, without Payload::request, so its id is the same {} that the reader is told
    // to expect. It shows that a body of the full size still fits within the reader's limit for
    // the whole envelope.
    const Payload largest{UrType::ZcashUnifiedFullViewingKey, base::Bytes(envelope::max_body), {}};
    EXPECT_TRUE(Reply::decode(largest.encode(), {}));

    entropy.fails = true;
    EXPECT_EQ(Payload::request(UrType::Psbt, {1}, entropy).error().kind, Kind::Rng);
}

TEST(Refusal, CarriesItsCodeAndReason)
{
    // Key 5 holds 1903e8, which is 1000, and key 6 holds 626e6f, the text "no".
    const auto reply = envelope::decode_any(unhex("a50101" + refusal + "0450" + id + "051903e806626e6f"));
    ASSERT_TRUE(reply) << reply.error().message();
    const auto& read = std::get<envelope::Refusal>(*reply);
    EXPECT_EQ(base::hex(read.request_id), id);
    EXPECT_EQ(read.code, 1000);
    EXPECT_EQ(read.reason, "no");
}

TEST(Reply, RefusesInTheOrderOfItsChecks)
{
    // Key 6, then a text head with a two-byte length: 0x0101 is 257, one more than 256.
    const std::string reason_of_257 = "06790101" + base::hex(base::Bytes(257, 'a'));
    struct Case {
        std::string_view name;
        std::string hex;
        std::string_view refusal;
    };
    // Several rows carry two faults to show which is reported. An empty body wins over an unknown
    // type, an unknown type over a short id, and a reason that is too long over an empty id. Keys
    // must also stand in ascending order: 1, 3, 2, 4 is refused like a missing key.
    const Case cases[] = {
        {"a byte behind it", "a40101" + type + "034101" + "0450" + id + "00", "CBOR: trailing bytes"},
        {"a list", "80", "CBOR: envelope must be a map"},
        {"a text as key", "a16000", "CBOR: envelope keys must be unsigned integers"},
        {"nothing in it", "a0", "CBOR: envelope must have exactly keys 1, 2, 3, 4"},
        {"another order", "a40101034101" + type + "0450" + id, "CBOR: envelope must have exactly keys 1, 2, 3, 4"},
        {"a fifth key", "a50101" + type + "0341010450" + id + "0500",
         "CBOR: envelope must have exactly keys 1, 2, 3, 4"},
        {"negative version", "a40120" + type + "0341010450" + id, "CBOR: envelope version"},
        {"version 2", "a40102" + type + "0341010450" + id, "CBOR: unsupported envelope version"},
        {"type as bytes", "a401010241aa0341010450" + id, "CBOR: envelope type"},
        {"empty body before an unknown type",
         "a401010260"
         "03400450" +
             id,
         "CBOR: envelope body is empty"},
        {"unknown type before a short id",
         "a401010260"
         "034101"
         "0440",
         "UR: unknown type"},
        {"id as text", "a40101" + type + "0341010460", "CBOR: request id"},
        {"id of 15 bytes", "a40101" + type + "034101044f" + id.substr(2), "CBOR: request id must be 16 bytes"},

        {"refusal with a payload's keys", "a40101" + refusal + "0341010450" + id,
         "CBOR: refusal must have exactly keys 1, 2, 4, 5, 6"},
        {"refusal without a code", "a50101" + refusal + "0450" + id + "05600660", "CBOR: refusal code"},
        {"reason of 257 bytes",
         "a50101" + refusal +
             "0440"
             "0500" +
             reason_of_257,
         "size limit exceeded: refusal reason"},
        {"refusal with an id of 15 bytes", "a50101" + refusal + "044f" + id.substr(2) + "05000660",
         "CBOR: request id must be 16 bytes"},
    };
    for (const auto& [name, hex, message] : cases) {
        SCOPED_TRACE(name);
        const auto reply = envelope::decode_any(unhex(hex));
        ASSERT_FALSE(reply);
        EXPECT_EQ(reply.error().message(), message);
    }

    // A zero byte is a complete CBOR integer, so at the size limit the decoder gets as far as the
    // bytes behind it. One byte more and the size is refused instead.
    EXPECT_EQ(envelope::decode_any(base::Bytes(envelope::max_encoded)).error().message(), "CBOR: trailing bytes");
    EXPECT_EQ(envelope::decode_any(base::Bytes(envelope::max_encoded + 1)).error().message(),
              "size limit exceeded: envelope");
}

} // namespace
