/*
 * Checks the review of NEAR sign requests: intent messages in the NEP-413 form and plain
 * transactions signed with a vault's key. For intents, payload_of() builds a message around a
 * fixed signer and deadline, refusal_of() compares another text with the intents already read, and
 * review_before() sends a whole request through a ReviewStore at a chosen time. The transaction
 * test builds its bytes by hand, so that key type, path and vault can be varied one by one.
 */
#include "base/json_record.h"
#include "keldo_decode/near_intents.h"
#include "keldo_decode/review/store.h"
#include "tests/show-review/show.h"
#include "tests/support.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

using namespace keldo_decode;
using base::json::Value;
using quorvant_intents::Nep413Payload;

namespace
{

// Must stay equal to the deadline text in payload_of(), because review_before() counts back from
// this number.
constexpr std::int64_t deadline = 1'893'456'000; // 2030

// The content is pasted behind the deadline member, so it is either empty or starts with a comma.
Nep413Payload payload_of(std::string_view content)
{
    return {.message = R"({"signer_id":"alice.near","deadline":"2030-01-01T00:00:00Z")" + std::string(content) + "}",
            .nonce = {},
            .recipient = "intents.near"};
}

std::string refusal(const Result<void>& result)
{
    return result ? "none" : result.error().message();
}

// What is said of a message whose text holds something else than the intents that were read.
std::string refusal_of(std::string_view message)
{
    // One native_withdraw is what was read, whatever the message says. An empty list in the
    // message is therefore a count mismatch, and a lone intent is compared with this one.
    const auto intents =
        payload_of(R"(,"intents":[{"intent":"native_withdraw","receiver_id":"bob.near","amount":"1"}])").intents();
    return refusal(near_intents::check_declared_keys(*base::json::parse(message), intents->content.intents));
}

// A message without intents, reviewed so many seconds before its deadline.
std::string review_before(std::int64_t seconds)
{
    // The nonce is 32 zero bytes in Base64, the length that NEP-413 asks for.
    const Value payload{{"message", payload_of("").message},
                        {"nonce", "AAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAA="},
                        {"recipient", "intents.near"}};
    // A named variable, since the request takes a view of these bytes and they have to outlive the
    // call.
    const auto text = payload.dump();
    const base::ByteArray<32> key{};
    review::ReviewStore store(1);
    // A negative argument lies after the deadline: -1 gives 1'893'456'001.
    const auto now = static_cast<std::uint64_t>(deadline - seconds);
    const auto id = store.decode_near_nep413(
        {.payload = base::bytes_of(text), .account = {"m/44'/397'/0'", key}, .near_account_id = "alice.near"}, now);
    return id ? test::show(store.take(*id, now).value()) : id.error().message();
}

} // namespace

TEST(NearIntents, RefuseWhatWasNotRead)
{
    const std::string prefix = "malformed payload: NEAR Intents message: ";
    EXPECT_EQ(refusal_of("[]"), prefix + "not a JSON object");
    EXPECT_EQ(refusal_of(R"({"foo":1})"), prefix + "the message carries fields it does not declare: foo");
    EXPECT_EQ(refusal_of(R"({"intents":{}})"), prefix + "intents is not a list");
    EXPECT_EQ(refusal_of(R"({"intents":[]})"), prefix + "intent count mismatch");
    EXPECT_EQ(refusal_of(R"({"intents":[1]})"), prefix + "intent 1 is not an object");
    EXPECT_EQ(refusal_of(R"({"intents":[{}]})"), prefix + "intent 1 has no kind");
    // An unknown kind is reported as unsupported and not as malformed, so it lacks the common
    // prefix.
    EXPECT_EQ(refusal_of(R"({"intents":[{"intent":"swap"}]})"), "unsupported: intent kind \"swap\"");
}

// The released verifier tells the version by a member, newer ones by the key.
TEST(NearIntents, TakeAStateInBothForms)
{
    // Both forms have to pass the check for undeclared keys, although "version" occurs in the
    // first alone and "V1" in the second.
    for (const auto* const state : {R"({"data":{},"code":{"account_id":"global.near"},"version":"v1"})",
                                    R"({"V1":{"code":{"account_id":"global.near"},"data":{"YQ==":"Yg=="}}})"}) {
        const auto payload =
            payload_of(R"(,"intents":[{"intent":"auth_call","contract_id":"app.near","msg":"","state_init":)" +
                       std::string(state) + "}]");
        const auto intents = payload.intents().value().content.intents;
        EXPECT_EQ(refusal(near_intents::check_declared_keys(*base::json::parse(payload.message), intents)), "none")
            << state;
    }
}

TEST(NearIntents, KeepTheirDeadline)
{
    // The deadline's own second still counts as valid. A warning about a long validity is absent
    // at exactly 24 hours (86'400 seconds) and present at 25 hours; the extra minute in 90'060
    // shows that the rest isn't rounded away.
    EXPECT_EQ(review_before(-1), "unsupported: the intent deadline has passed");
    EXPECT_THAT(review_before(0), testing::StartsWith("NEAR Intent\ncompleteness: Complete\n"));
    EXPECT_THAT(review_before(86'400), testing::Not(testing::HasSubstr("Valid for")));
    EXPECT_THAT(review_before(90'000),
                testing::HasSubstr("warning: Valid for 25 hours (until 2030-01-01T00:00:00+00:00)\n"));
    EXPECT_THAT(review_before(90'060), testing::HasSubstr("Valid for 25 hours 1 minutes ("));
}

TEST(NearIntents, AreSignedByTheHashOfTheMessage)
{
    // With an empty message and a zero nonce, the digest pins the framing that is put around them:
    // a changed tag, length or field order would change it.
    const Nep413Payload empty{.message = "", .nonce = {}, .recipient = "intents.near"};
    EXPECT_EQ(base::hex(base::sha256(empty.signed_bytes())),
              "957c6de0eeae8ab711db9c95bfd78760b5af5d6ae2d8f09e60028d48eeeab0c2");
}

TEST(NearTransaction, IsSignedWithAVaultsKeyOnlyByTheVault)
{
    using namespace keldo_keys::registry;
    // m/0 and m/2 are NEAR accounts under two different schemes. m/1 has the same label as m/0 but
    // the coin type of Cosmos, and is refused for that.
    const review::VaultAccount vault{{1},
                                     SchemeRegistry({{"m/0", Pqhd{std::string(pqhd_label), 397}},
                                                     {"m/1", Pqhd{std::string(pqhd_label), 118}},
                                                     {"m/2", Nep649{std::string(nep649_label), {0}}}})};
    const auto review = [&](std::string_view path, std::string_view key, review::VaultId id) {
        // A transaction in Borsh, with little-endian lengths: signer "aa", the public key, a nonce
        // of 8 bytes, receiver "bb", a block hash of 32 bytes, then a list with one action of kind
        // 0, which has no content.
        const auto bytes = test::unhex("02000000"
                                       "6161" +
                                       std::string(key) + test::repeat("00", 8) +
                                       "02000000"
                                       "6262" +
                                       test::repeat("00", 32) +
                                       "01000000"
                                       "00");
        // The lambda is called review too, but a name before :: is looked up among namespaces and
        // types alone, so this still means the namespace.
        review::ReviewStore store(1);
        const auto number =
            store.decode_near({.payload = bytes, .account = {.path = path, .vault = &vault}, .vault_id = id}, 0);
        return number ? test::show(store.take(*number, 0).value()) : number.error().message();
    };
    // 02 is the key type that precedes the 1952 key bytes; the Ed25519 key below has type 00 and
    // 32 bytes.
    const auto ml_dsa = "02" + test::repeat("00", 1952);
    for (const auto* const path : {"m/0", "m/2"})
        EXPECT_THAT(review(path, ml_dsa, {1}),
                    testing::HasSubstr("Access key: ml-dsa-65-hash:GsDTSpXDhiutJazktZEpKNQZit7U91LskL2Fq541u8PJ\n"));
    // Base58 writes each leading zero byte as a 1, hence 32 of them.
    EXPECT_EQ(review("m/0", "00" + test::repeat("00", 32), {1}),
              "unsupported account: transaction is signed by a ed25519:11111111111111111111111111111111 key");
    EXPECT_EQ(review("m/1", ml_dsa, {1}), "unsupported account: m/1' is not a NEAR PQ account of this build");
    EXPECT_EQ(review("m/0", ml_dsa, {2}), "unsupported account: vault mismatch");
}
