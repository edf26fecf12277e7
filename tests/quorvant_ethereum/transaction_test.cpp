/*
 * Checks that text becomes an EthereumTransaction and back without loss, and that malformed or
 * unsupported input is refused with an exact message. Stored hex, its base64 form and JSON objects
 * enter through from_string, and two helpers reduce the result: read gives the transaction,
 * refusal gives the message. The tables of refused inputs pin down the wording and also which
 * check speaks first when an input has several faults.
 */
#include "base/base64.h"
#include "quorvant_ethereum/transaction.h"
#include "tests/quorvant_ethereum/vectors.h"

#include <gtest/gtest.h>

using namespace quorvant_ethereum;

namespace
{

std::string hex_of(std::string_view name)
{
    return test::vector_text("transactions", name);
}

std::string refusal(std::string_view text)
{
    const auto wrapper = EthereumTransactionWrapper::from_string(text);
    return wrapper ? "accepted" : wrapper.error().message();
}

// A failed read is recorded but does not end the test: the caller gets a default
// EthereumTransaction and goes on comparing. The message is streamed just when the expectation
// fails, so error() is not asked for on success.
EthereumTransaction read(std::string_view text, EthereumParseOptions options = {})
{
    auto wrapper = EthereumTransactionWrapper::from_string_with_options(text, options);
    EXPECT_TRUE(wrapper) << wrapper.error().message();
    return wrapper ? wrapper->transaction : EthereumTransaction();
}

TEST(EthereumTransaction, ReadsWhatItSigns)
{
    const auto transfer = read(hex_of("eip1559_transfer"));
    EXPECT_EQ(transfer.type, TransactionType::Eip1559);
    EXPECT_EQ(transfer.chain_id, 1U);
    EXPECT_EQ(transfer.nonce, 7U);
    EXPECT_EQ(transfer.gas_limit, 21000U);
    // For this type gas_price holds the maximum fee per gas: the JSON form gives the same number
    // as maxFeePerGas 0x6fc23ac00, which is 30,000,000,000.
    EXPECT_EQ(transfer.gas_price, 30'000'000'000U);
    EXPECT_EQ(transfer.max_priority_fee_per_gas, 1'500'000'000U);
    EXPECT_EQ(checksummed(*transfer.to), "0x52908400098527886E0F7030069857D2E4169EE7");
    EXPECT_EQ(transfer.value, 1'000'000'000'000'000'000U);

    EXPECT_EQ(read(hex_of("legacy_eip155")).chain_id, 137U);
    EXPECT_EQ(read(hex_of("legacy_any_chain")).chain_id, std::nullopt);
    EXPECT_FALSE(read(hex_of("eip1559_creation")).to);

    // Each stored encoding must survive three ways in, hex, raw bytes and base64, and come out of
    // signing_encoding byte for byte.
    for (const auto* name :
         {"eip1559_transfer", "eip1559_access_list", "eip1559_creation", "legacy_eip155", "legacy_any_chain"}) {
        const auto bytes = test::vector("transactions", name);
        EXPECT_EQ(read(hex_of(name)).signing_encoding(), bytes) << name;
        EXPECT_EQ(EthereumTransactionWrapper::from_bytes(bytes)->transaction, read(hex_of(name))) << name;
        EXPECT_EQ(read(base::base64(bytes)), read(hex_of(name))) << name;
    }
}

TEST(EthereumTransaction, TakesSignedOnesOnlyWhenAsked)
{
    const std::string not_signable = "Decode error: Failed to decode transaction: unexpected length";
    EXPECT_EQ(refusal(hex_of("eip1559_signed")), not_signable);
    EXPECT_EQ(read(hex_of("eip1559_signed"), {.allow_signed = true}), read(hex_of("eip1559_transfer")));
    // A signed legacy transaction has nine items, as many as an unsigned one with a chain id, so
    // its length raises no objection. It is caught when the transaction is encoded again and
    // compared with the input; the EIP-1559 one has three items too many and fails earlier.
    EXPECT_EQ(refusal(hex_of("legacy_signed")),
              "Decode error: Not a canonical unsigned transaction encoding: input bytes "
              "differ from the transaction's signing encoding");
    EXPECT_EQ(read(hex_of("legacy_signed"), {.allow_signed = true}), read(hex_of("legacy_eip155")));
}

TEST(EthereumTransaction, RefusesAllOtherBytes)
{
    const auto transfer = hex_of("eip1559_transfer");
    // Several inputs break one rule of RLP each. In c28100 the list holds 81 00, though a byte
    // below 0x80 must stand for itself; f80180 uses the long form for a length of 1, which belongs
    // to lengths from 56 up; f90001 pads its length with a zero byte; ff announces a length in
    // eight bytes, which the input cannot fill.
    const struct {
        std::string text, refusal;
    } cases[] = {
        {"", "Failed to decode transaction: Input too short"},
        {"0x", "Failed to decode transaction: Input too short"},
        {" " + transfer, "Failed to decode transaction: Failed to decode base64: not in the standard padded form"},
        {"AvA", "Failed to decode transaction: Failed to decode base64: not in the standard padded form"},
        {transfer + "0", "Failed to decode transaction: Failed to decode hex: Odd number of digits"},
        {transfer + "ff", "Unexpected trailing data: ff"},
        {"00", "Failed to decode transaction: Unexpected type flag 0."},
        {"80", "Failed to decode transaction: Unexpected type flag 128."},
        {"06", "Failed to decode transaction: Unexpected type flag. Got 6."},
        {hex_of("eip2930"), "Unsupported transaction type: eip-2930"},
        {hex_of("eip4844"), "Unsupported transaction type: eip-4844"},
        {hex_of("eip7702"), "Unsupported transaction type: eip-7702"},
        {"02", "Failed to decode transaction: input too short"},
        {"c100", "Failed to decode transaction: leading zero"},
        {"c28100", "Failed to decode transaction: non-canonical single byte"},
        {"f80180", "Failed to decode transaction: non-canonical size"},
        {"f90001", "Failed to decode transaction: leading zero"},
        {"c1c0", "Failed to decode transaction: unexpected list"},
        {"c980808081ff80808080", "Failed to decode transaction: unexpected length"},
        {"ffffffffffffffffff", "Failed to decode transaction: input too short"},
    };
    for (const auto& [text, expected] : cases)
        EXPECT_EQ(refusal(text), "Decode error: " + expected) << text.substr(0, 80);

    // Cuts the encoding at each possible place, from nothing to one byte short of the whole, since
    // a truncated transaction must not pass for a shorter one.
    const auto bytes = test::vector("transactions", "eip1559_access_list");
    for (std::size_t size = 0; size < bytes.size(); ++size)
        EXPECT_NE(refusal(base::hex(base::ByteView(bytes).first(size))), "accepted") << size;
}

TEST(EthereumTransaction, ReadsJson)
{
    // Differs from the hex vector in form alone: space before the brace, an underscore among the
    // digits, an address without 0x, null for absent data. The gas is left out and becomes 21000;
    // from is accepted, and the result still equals the transaction read from hex.
    const auto transfer =
        read(R"( {"type": "transaction", "chainId": "0x1", "nonce": "0x7", "value": "0xde0_b6b3a7640000",
                                     "to": "52908400098527886e0f7030069857d2e4169ee7", "data": null,
                                     "from": "0x52908400098527886e0f7030069857d2e4169ee7",
                                     "maxFeePerGas": "0x6fc23ac00", "maxPriorityFeePerGas": "0x59682f00"})");
    EXPECT_EQ(transfer, read(hex_of("eip1559_transfer")));
    EXPECT_EQ(
        read(R"({"type":"transaction","chainId":"0x1","data":"0x)" + std::string(524'288, '0') + "\"}").input.size(),
        262'144U);
}

TEST(EthereumTransaction, RefusesJsonByItsFirstFault)
{
    const std::string long_text(100, 'a');
    // Each row is pasted behind a valid type and chainId. The first row has two faults, a priority
    // fee without a maximum fee and a mix with gasPrice, and the first is reported.
    // 0x10000000000000000 is 2^64, one more than fits; 524,290 digits are an even number, so just
    // the limit can object.
    const struct {
        std::string members, refusal;
    } cases[] = {
        {R"("maxPriorityFeePerGas":"0x1","gasPrice":"0x1")",
         "'maxPriorityFeePerGas' requires 'maxFeePerGas' to be set"},
        {R"("maxFeePerGas":"0x1","gasPrice":"0x1")",
         "Cannot specify both 'gasPrice' (legacy) and 'maxFeePerGas' (EIP-1559)"},
        {R"("gas":"0x0")", "'gas' must be greater than 0; omit the field to use the default (21000)"},
        {R"("nonce":"0x")", "'nonce': Empty hex u64 '0x'; use '0x0' for zero"},
        {R"("nonce":"12")", "'nonce': Hex value '12' must start with '0x' prefix"},
        {R"("nonce":"0x+")", "'nonce': Invalid hex u64 '0x+': invalid digit found in string"},
        {R"("nonce":"0x10000000000000000")",
         "'nonce': Invalid hex u64 '0x10000000000000000': number too large to fit in target type"},
        {R"("to":"0x12")", "'to': Invalid address '0x12': invalid string length"},
        {R"("to":")" + long_text + "\"",
         "'to': Invalid address '" + long_text.substr(0, 61) + "...': invalid string length"},
        {R"("data":"0x123")", "'data': Invalid hex data '0x123': odd number of digits"},
        {R"("data":"0x)" + std::string(524'290, '0') + "\"", "'data': Hex data too large: 524290 chars (max 524288)"},
        {R"("maxFeePerGas":"0x1","maxPriorityFeePerGas":"0x2")", "'maxPriorityFeePerGas' cannot exceed 'maxFeePerGas'"},
        {R"("gasLimit":"0x1")", "unknown field `gasLimit`"},
        {R"("gas":21000)", "field `gas` must be a string"},
    };
    for (const auto& [members, expected] : cases)
        EXPECT_EQ(refusal(R"({"type":"transaction","chainId":"0x1",)" + members + "}"),
                  "Invalid transaction format: Failed to parse JSON transaction: " + expected);

    const std::string prefix = "Invalid transaction format: Failed to parse JSON transaction: ";
    EXPECT_EQ(refusal(R"({"type":"transaction"})"), prefix + "'chainId' is required");
    EXPECT_EQ(refusal(R"({"chainId":"0x1"})"), prefix + "field `type` must be `transaction`");
    // One brace and 1,048,576 spaces make one byte too many. The text is no valid JSON either, so
    // the message shows that the size is checked before parsing.
    EXPECT_EQ(refusal("{" + std::string(1'048'576, ' ')), prefix + "JSON input too large: 1048577 bytes (max 1048576)");
    EXPECT_TRUE(refusal(R"({"type":"transaction","type":"transaction","chainId":"0x1"})").starts_with(prefix));
}

} // namespace
