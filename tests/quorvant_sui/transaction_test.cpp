/*
 * Checks how text becomes a Sui transaction, with or without signatures. Stored envelopes are read
 * and their parts written again, which must give the same bytes, and malformed text must give the
 * right message. Hex and base64 are both accepted, so some cases show which of them was tried.
 */
#include "base/base64.h"
#include "quorvant_sui/signature.h"
#include "tests/quorvant_sui/transactions.h"

#include <gtest/gtest.h>

using namespace quorvant_sui;
namespace packed = base::packed;

namespace
{

std::string refusal(std::string_view text)
{
    const auto wrapper = SuiTransactionWrapper::from_string(text);
    return wrapper ? "none" : wrapper.error().message();
}

const std::string undecodable =
    "Decode error: Decode error: Unable to decode transaction data as either `SenderSignedData` or `TransactionData`";

TEST(Transaction, IsReadWithItsSignatures)
{
    const auto file = nlohmann::json::parse(test::data("signatures.json"));
    const std::string transaction = file.at("transaction");
    for (const auto& [name, value] : file.at("accepted").items()) {
        const auto encoding = value.get<std::string>();
        const auto wrapper = SuiTransactionWrapper::from_string(encoding);
        ASSERT_TRUE(wrapper) << name << ": " << wrapper.error().message();
        EXPECT_EQ(base::hex(encode(wrapper->transaction)), transaction) << name;

        // Signatures are written as they were read.
        const auto bytes = test::unhex(encoding);
        // The signatures start behind the transaction, whose hex has two digits per byte. The 4
        // bytes before it are the length of the list and the three bytes of the intent. The view
        // points into bytes, which must outlive it.
        const auto signatures = base::ByteView(bytes).subspan(4 + transaction.size() / 2);
        const auto read = packed::read<std::vector<UserSignature>>(signatures, packed::bcs);
        ASSERT_TRUE(read) << name << ": " << read.error();
        EXPECT_TRUE(base::equal(packed::write(*read, packed::bcs), signatures)) << name;
    }
    for (const auto& [name, encoding] : file.at("refused").items())
        EXPECT_EQ(refusal(encoding.get_ref<const std::string&>()), undecodable) << name;
}

TEST(Transaction, IsReadInHexAndBase64)
{
    const std::string hex = test::transactions().at("send");
    const auto bytes = test::unhex(hex);
    for (const auto& text : {hex, "0X" + hex, base::base64(bytes)})
        EXPECT_EQ(refusal(text), "none");
    EXPECT_EQ(refusal(""), "Decode error: Decode error: Transaction is empty");
    EXPECT_EQ(refusal("0x123"), "Decode error: Decode error: Odd number of digits");
    // The plus sign rules out hex, and as base64 this is well formed: three bytes that make no
    // transaction. With one more sign the length is no multiple of four.
    EXPECT_EQ(refusal("AAA+"), undecodable);
    EXPECT_EQ(refusal("AAA+="), "Decode error: Decode error: Failed to decode base64: not in the standard padded form");
    // One byte too many is refused, so a transaction must use up its input.
    EXPECT_EQ(refusal(hex + "00"), undecodable);
    // Zeros are valid in both encodings. The 150000 bytes in the message show that the 300000
    // digits were taken as hex.
    EXPECT_EQ(refusal(std::string(300'000, '0')),
              "Decode error: Decode error: The transaction has 150000 bytes, and the network takes 131072 at most");
}

} // namespace
