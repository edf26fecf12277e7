/*
 * Runs named transactions and hand-written JSON messages through the NEAR converter and compares
 * the text a person would read. Input goes to show(), which gives either the title and rows or the
 * refusal, so payloads and errors are checked the same way. Long results go to test::expect_text
 * under a name, while short phrases are matched in place. The later tests vary the network, set on
 * the converter or in the request's metadata, and the token metadata.
 */
#include "tests/expected.h"
#include "tests/quorvant_near/vectors.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

using test::show;

namespace
{

TEST(Converter, ShowsWhatTransactionsDo)
{
    // A name serves twice, as the key in vectors.json and as the name of the expected text.
    // test::vector throws on a missing key, so a new name needs its entry there first.
    for (const auto* const name : {"transfer",
                                   "account_set_up",
                                   "limited_key",
                                   "key_and_account_removal",
                                   "global_contracts",
                                   "no_actions",
                                   "delegate",
                                   "state_init",
                                   "transfer_to_gas_key",
                                   "withdraw_from_gas_key",
                                   "gas_key",
                                   "unknown_call",
                                   "call_without_arguments",
                                   "token_transfer",
                                   "token_transfer_undeclared_key",
                                   "token_transfer_bad_amount",
                                   "bridge_transfer",
                                   "wrap",
                                   "unwrap",
                                   "deposit_for_another",
                                   "deposit_for_oneself",
                                   "deposit_with_call",
                                   "deposit_with_intents",
                                   "verifier_add_key",
                                   "verifier_withdrawal",
                                   "execute_intents"})
        test::expect_text(name, show(test::vector(name)));
}

// Wraps a text in a NEP-413 message. What is passed as more lands behind the recipient unescaped,
// so it has to be JSON that starts with a comma.
std::string nep413(std::string_view message, std::string_view more = "")
{
    // Dumping through a JSON value escapes quotes and line breaks. Without it a message that is
    // itself JSON, like {"a":1}, would end the string at its first inner quote.
    const base::json::Value text = message;
    return R"({"message":)" + text.dump() +
           R"(,"nonce":"AAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAA=","recipient":"intents.near")" + std::string(more) +
           "}";
}

TEST(Converter, ShowsMessages)
{
    test::expect_text("nep413_text", show(nep413("Log in\nas 50% admin", R"(,"callbackUrl":"https://example.com/é")")));
    // Has no braces, so that it can stand both inside a NEP-413 message and in a bare envelope
    // with further members behind it.
    const std::string content = R"("signer_id":"alice.near","deadline":"2035-01-01T00:00:00Z")";
    test::expect_text(
        "nep413_intents",
        show(nep413("{" + content + R"(,"intents":[{"intent":"set_auth_by_predecessor_id","enabled":false}]})")));
    test::expect_text("envelope", show("{" + content +
                                       R"(,"verifying_contract":"intents.near",)"
                                       R"("nonce":"AAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAA="})"));

    EXPECT_THAT(
        show(nep413("{" + content + R"(,"memo":""})")),
        testing::HasSubstr("the intents in this NEP-413 message carry fields this payload does not declare: memo"));
    // The verifier would run this message as soon as it knows the intent "swap", so it may not pass for ordinary text.
    EXPECT_THAT(show(nep413("{" + content + R"(,"intents":[{"intent":"swap"}],"x":1.5})")),
                testing::HasSubstr("malformed intents in NEP-413 message: unknown variant `swap`"));
}

TEST(Converter, KeepsTheNetworksApart)
{
    // Keeps the default converter, so that the network comes from the metadata.
    const auto on = [](std::string_view name, std::string network_id) {
        return show(test::vector(name), {}, {.metadata = quorvant::NearMetadata{std::move(network_id), {}}});
    };
    const quorvant_near::NearQuorvantConverter testnet{.network = quorvant_intents::SettlementNetwork::Testnet};
    EXPECT_THAT(show(test::vector("transfer_testnet"), testnet), testing::HasSubstr("Network: NEAR Testnet\n"));
    // Equality with the whole output proves that no row is shown beside the refusal.
    EXPECT_EQ(show(test::vector("transfer"), testnet),
              "Validation failed: signer account 'alice.near' does not match resolved network Testnet\n");
    EXPECT_THAT(on("transfer_testnet", "near_testnet"), testing::HasSubstr("Network: NEAR Testnet\n"));
    // An unknown id is refused instead of falling back to a default network.
    EXPECT_EQ(on("transfer", "near_devnet"), "Validation failed: Invalid NEAR network_id: near_devnet\n");
}

// Metadata is asked for only where a token's amount is shown.
TEST(Converter, SaysWhichTokenMetadataIsUnverifiedOrRefused)
{
    // The transfer below moves gold.near and not wrap.near, so the second entry is supplied
    // without being needed.
    const quorvant::NearMetadata metadata{{},
                                          {{"nep141:gold.near", {R"({"symbol":"GOLD","decimals":3})", {}, {}}},
                                           {"nep141:wrap.near", {R"({"symbol":"X","decimals":1})", {}, {}}}}};
    // Ends inside the open intents array: a caller appends its intents, if it has some, and then
    // the closing ]}.
    const std::string envelope =
        R"({"signer_id":"alice.near","deadline":"2035-01-01T00:00:00Z","verifying_contract":"intents.near",)"
        R"("nonce":"AAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAA=","intents":[)";
    test::expect_text(
        "token_metadata",
        show(envelope + R"({"intent":"transfer","receiver_id":"bob.near","tokens":{"nep141:gold.near":"1500"}}]})", {},
             {.metadata = metadata}));
    EXPECT_THAT(show(envelope + "]}", {}, {.metadata = metadata}), testing::Not(testing::HasSubstr("metadata")));
}

} // namespace
