/*
 * Checks how text becomes a Solana transaction or a signed message. The same small transaction is
 * written to bytes and read back from hex, prefixed hex and base64, and a JSON envelope is read
 * and then shown by the converter. Refusals are compared as whole messages where the wording
 * matters.
 */
#include "base/base64.h"
#include "base/hex.h"
#include "quorvant_solana/converter.h"
#include "quorvant_solana/transaction.h"

#include <string>

#include <gtest/gtest.h>

namespace quorvant_solana
{
namespace
{

trenvik::Transaction transaction()
{
    // One signer pays and the second key is the read-only program. The instruction calls key 1
    // with account 0 and three bytes of data.
    trenvik::Message message;
    message.header = {1, 0, 1};
    message.account_keys = {trenvik::Address{1}, trenvik::Address{2}};
    message.instructions = {{1, {0}, {1, 2, 3}}};
    return {{{}}, message};
}

std::string refusal(std::string_view text)
{
    const auto wrapper = SolanaTransactionWrapper::from_string(text);
    return wrapper ? "none" : wrapper.error().message();
}

TEST(SolanaTransaction, IsReadInHexAndBase64)
{
    auto bytes = write(transaction());
    bytes.push_back(0xFF); // what stands behind a transaction is ignored
    for (const auto& text : {base::hex(bytes), base::prefixed_hex(bytes), base::base64(bytes)}) {
        const auto wrapper = SolanaTransactionWrapper::from_string(text);
        ASSERT_TRUE(wrapper) << wrapper.error().message();
        EXPECT_EQ(std::get<trenvik::Transaction>(wrapper->content), transaction());
    }
    // A leading space spoils hex, whereas the JSON envelope in the next test may start with a
    // newline and a space.
    EXPECT_NE(refusal(" " + base::hex(bytes)), "none");
    EXPECT_NE(refusal(""), "none");

    bytes = write(transaction());
    // One byte counts the signatures and 64 hold the only one, so the message starts at offset 65.
    // There the high bit marks a version and the rest gives 1.
    bytes[65] = 0x81;
    EXPECT_EQ(refusal(base::hex(bytes)),
              "Unsupported transaction version: Solana message format v1 (SIMD-0385) is not supported");
    EXPECT_TRUE(refusal("8101").starts_with("Unsupported transaction version: Solana transaction format v1 "));
}

TEST(SolanaTransaction, TakesTheEnvelopeOfAMessage)
{
    const std::string signer = R"("signerAddress": "So11111111111111111111111111111111111111112")";
    const auto wrapper =
        SolanaTransactionWrapper::from_string("\n {" + signer + R"(, "message": "50% \u00e9\n\\ ok"} )");
    ASSERT_TRUE(wrapper) << wrapper.error().message();
    const auto shown = SolanaQuorvantConverter().to_quorvant_payload(*wrapper, {.transaction_name = "Not this"});
    EXPECT_EQ(shown->payload.title, "Solana Message");
    // The message is percent-encoded except for its spaces, so a newline or a backslash in it
    // stays visible.
    EXPECT_EQ(shown->payload.fields[0].common.fallback_text, "50%25 %C3%A9%0A%5C ok");

    // The columns show when each check runs. A duplicate is refused at the colon behind its name,
    // column 27, but a missing field or a bad address only at the closing brace, columns 16 and
    // 39.
    const struct {
        std::string envelope, reason;
    } cases[] = {
        {R"({"message": "a"})", "envelope has no signerAddress field at line 1 column 16"},
        {"{" + signer + "}", "envelope has no message field at line 1 column 64"},
        {R"({"message": "a", "note": 1})", "unexpected field \"note\" at line 1 column 26"},
        {R"({"message": "a", "message": "b"})", "duplicate field \"message\" at line 1 column 27"},
        {R"({"message": 1})", "invalid type: number, expected a string at line 1 column 13"},
        {R"({"message": "a", "signerAddress": "Ab"})", "signerAddress is not a Solana address at line 1 column 39"},
    };
    for (const auto& [envelope, reason] : cases)
        EXPECT_EQ(refusal(envelope), "Decode error: input is JSON but not a Solana message envelope: " + reason);
}

} // namespace
} // namespace quorvant_solana
