/*
 * Checks what a signer is shown for a payload of NEAR intents. message wraps one intent in a valid
 * envelope, and show parses it, renders it for a network and outlines the fields under a title.
 * Errors of either stage come back as text as well, so the tests can compare strings, whether they
 * expect a rendering, a warning inside one or a refusal. The last test goes through the arguments
 * of execute_intents instead.
 */
#include "quorvant_intents/strict.h"
#include "tests/expected.h"
#include "tests/quorvant/outline.h"
#include "tests/quorvant_intents/vectors.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

using namespace quorvant_intents;
using test::Value;

namespace
{

std::string show(const Value& message, SettlementNetwork network = SettlementNetwork::Mainnet)
{
    const auto payload = DefusePayload::parse(message.dump());
    if (!payload)
        return payload.error() + "\n";
    render::Fields fields;
    // The registry adds no tokens, so an asset that is not known otherwise appears as unresolved
    // under its raw id. fields is read after a success, never after an error.
    const auto shown = render::render_single(*payload, test::no_tokens(), network, fields);
    return shown ? render::title_for_intents(payload->content.intents) + "\n" + test::outline(fields)
                 : shown.error().text + "\n";
}

Value message(Value intent)
{
    return {{"signer_id", "alice.near"},
            {"verifying_contract", "intents.near"},
            {"deadline", "2035-01-01T00:00:00Z"},
            {"nonce", "AAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAA="},
            {"intents", Value::array({std::move(intent)})}};
}

TEST(Intents, SayWhatTheyDo)
{
    const auto vectors = test::json_data("vectors.json");
    for (const auto& [name, content] : vectors.at("messages").items())
        test::expect_text(name, show(content));
}

TEST(Intents, AreRefusedWhereTheVerifierRefusesThem)
{
    const auto refusal = [](Value intent) { return show(message(std::move(intent))); };
    EXPECT_EQ(refusal({{"intent", "mt_withdraw"},
                       {"token", "multi.near"},
                       {"receiver_id", "bob.near"},
                       {"token_ids", {"1", "2"}},
                       {"amounts", {"1"}}}),
              "mt_withdraw token_ids/amounts length mismatch: 2 token_ids vs 1 amounts\n");
    // An empty brace pair would become null; Value::object() makes the {} that the check for
    // entries needs. In the next case "-0" is a readable amount, refused because its value is
    // zero.
    EXPECT_EQ(refusal({{"intent", "token_diff"}, {"diff", Value::object()}}), "token_diff carries no entries\n");
    EXPECT_EQ(refusal({{"intent", "token_diff"}, {"diff", {{"nep141:wrap.near", "-0"}}}}),
              "token_diff entry for nep141:wrap.near has a zero delta\n");
}

TEST(Intents, BelongToOneNetwork)
{
    const auto withdrawal = message({{"intent", "native_withdraw"}, {"receiver_id", "bob.near"}, {"amount", "1"}});
    EXPECT_EQ(show(withdrawal, SettlementNetwork::Testnet),
              "signer account 'alice.near' does not match resolved network Testnet\n");
}

TEST(UndeclaredKeys, AreNamedInTheirOrder)
{
    const auto refusal = [](std::string_view json) {
        return strict::require_declared_keys(json, defuse_payload_keys).error();
    };
    // x occurs twice but is named once, at its first place, and intents is a declared key.
    // looks_like_intents goes by the keys: a number as signer_id and a repeated x don't trouble
    // it.
    EXPECT_EQ(refusal(R"({"x":1,"intents":[],"a":1.5,"x":2})"), "fields this payload does not declare: x, a");
    EXPECT_EQ(refusal("[1]"), "not a JSON object");
    EXPECT_TRUE(strict::looks_like_intents(R"({"signer_id":5,"x":1.5,"x":2})"));
    EXPECT_FALSE(strict::looks_like_intents("{}"));
}

TEST(Intents, MayBeLeftOutButNotNull)
{
    auto cancelling = message({});
    cancelling.erase("intents");
    EXPECT_THAT(show(cancelling), testing::EndsWith("Warning: empty-intents: this envelope carries no intents; signing "
                                                    "it moves nothing but spends the nonce\n"));
    cancelling["intents"] = nullptr;
    EXPECT_THAT(show(cancelling), testing::StartsWith("invalid type: null"));
}

TEST(Intents, WarnOfADeadlineAndOfATransferToOneself)
{
    auto late =
        message({{"intent", "transfer"}, {"receiver_id", "alice.near"}, {"tokens", {{"nep141:wrap.near", "+1"}}}});
    // 02:00:00.5 at two hours ahead of UTC is half a second past midnight, the form in which it is
    // shown. An expired deadline and a self-transfer are warnings, so one rendering carries both.
    late["deadline"] = "2020-01-01T02:00:00.5+02:00";
    EXPECT_THAT(show(late), testing::HasSubstr("Deadline: 2020-01-01T00:00:00.500+00:00\n"));
    EXPECT_THAT(show(late),
                testing::HasSubstr("Warning: deadline: deadline has passed; the intents would be rejected\n"));
    EXPECT_THAT(show(late), testing::EndsWith("Warning: self-transfer: the recipient is the signer's own account; the "
                                              "contract rejects a transfer to self\n"));
}

TEST(Intents, KeepTheWholeRangeOfAmounts)
{
    const auto change = [](std::string_view amount) {
        return show(message({{"intent", "token_diff"}, {"diff", {{"nep141:x.near", amount}}}}));
    };
    // -2^127 is the lowest number of 128 signed bits. It is shown as an amount sent, without its
    // sign, and 2^127 itself does not fit in the same signed type. As a positive amount it is one
    // too large and is refused.
    EXPECT_THAT(change("-170141183460469231731687303715884105728"),
                testing::HasSubstr("Send: 170141183460469231731687303715884105728 (unresolved nep141:x.near)"));
    EXPECT_THAT(change("170141183460469231731687303715884105728"), testing::HasSubstr("within 128 bits"));
}

// The verifier drops a notification that it can't read, and transfers all the same.
TEST(Intents, ShowANotificationOnlyWhereOneIsSent)
{
    const auto transfer = [](const Value& more) {
        Value intent{{"intent", "transfer"}, {"receiver_id", "bob.near"}, {"tokens", {{"nep141:wrap.near", "1"}}}};
        intent.update(more);
        return show(message(intent));
    };
    EXPECT_THAT(transfer({{"msg", "hi"}, {"min_gas", nullptr}}), testing::HasSubstr("Message: hi\n"));
    // A null min_gas counts as absent and the message stays. A word in its place makes the
    // notification unreadable, so showing the message would promise something that is not sent.
    EXPECT_THAT(transfer({{"msg", "hi"}, {"min_gas", "much"}}), testing::Not(testing::HasSubstr("Message")));
    EXPECT_THAT(transfer({{"state_init", {{"version", "v1"}, {"code", {{"hash", "x"}}}, {"data", Value::object()}}}}),
                testing::Not(testing::HasSubstr("State Init")));
}

TEST(ExecuteIntents, SaysWhatItCannotRead)
{
    const auto show_call = [](const Value& args) {
        render::Fields fields;
        const auto shown = render::try_decode_execute_intents(base::bytes_of(args.dump()), test::no_tokens(),
                                                              SettlementNetwork::Mainnet, fields);
        return shown ? test::outline(fields) : shown.error().text;
    };
    EXPECT_EQ(show_call({{"signed", Value::array()}}), "");
    EXPECT_THAT(show_call({{"signed", Value::array()}, {"x", 1}}),
                testing::StartsWith("input was not valid JSON: unknown field `x`, expected `signed`"));
    // Column 2 is the closing bracket of the input [].
    EXPECT_EQ(show_call(Value::array()), "input was not valid JSON: invalid length 0, expected struct "
                                         "ExecuteIntentsArgs with 1 element at line 1 column 2");

    auto payload = test::json_data("known_answers.json").at(4);
    EXPECT_THAT(show_call({{"signed", {payload}}}),
                testing::EndsWith("Warning: extraction: could not extract the envelope/intents: expected value at line "
                                  "1 column 1  [raw]\n"));

    // Decoding this would take minutes.
    payload["signature"] = "ed25519:" + std::string(260'000, 'z');
    // The error names the expected length, without an attempt at the 260,000 characters; the work
    // of base58 decoding grows with the square of the length.
    EXPECT_THAT(show_call({{"signed", {payload}}}), testing::HasSubstr("expected 64 bytes of ed25519 in base58"));
}

} // namespace
