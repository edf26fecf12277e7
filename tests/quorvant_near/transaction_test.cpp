/*
 * Checks how NEAR transactions are read from borsh bytes and from text. The first half works on
 * bytes: what is read must be written back unchanged, and broken input must fail with an exact
 * reason. The second half goes through NearTransaction, which tries a text as a message envelope,
 * as a NEP-413 message and as an encoded transaction, and reports why each reading failed. Signed
 * input is accepted there only when the parse options allow it.
 */
#include "base/base58.h"
#include "base/base64.h"
#include "tests/quorvant_near/vectors.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

using namespace quorvant_near;
using quorvant_near::primitives::borsh;

namespace
{

// Public examples: one with the actions 0 to 7, and one of the newer version with a gas key's nonce.
const std::string version_0 =
    "09000000746573742e6e656172000f56a5f028dfc089ec7c39c1183b321b4d8f89ba5bec9e1762803cc2491f6ef80100000000000000"
    "030000003132330000000000000000000000000000000000000000000000000000000000000000080000000001030000000102030203"
    "00000071717103000000010203e80300000000000040420f00000000000000000000000000037b000000000000000000000000000000"
    "0440420f00000000000000000000000000000f56a5f028dfc089ec7c39c1183b321b4d8f89ba5bec9e1762803cc2491f6ef805000f56"
    "a5f028dfc089ec7c39c1183b321b4d8f89ba5bec9e1762803cc2491f6ef800000000000000000000030000007a7a7a01000000030000"
    "0077777706000f56a5f028dfc089ec7c39c1183b321b4d8f89ba5bec9e1762803cc2491f6ef80703000000313233";
// Starts with its version, 01, before the signer's length 0a000000. version_0 has no such byte and
// starts with the length itself, 09000000 for the nine characters of test.near.
const std::string version_1 =
    "010a000000616c6963652e6e656172000f56a5f028dfc089ec7c39c1183b321b4d8f89ba5bec9e1762803cc2491f6ef8012b00000000"
    "000000070008000000626f622e6e656172496aca80e4d8f29fb8e8cd816c3afb48d3f103970b3a2ee1600c08ca67326dee0200000003"
    "000000a1edccce1bc2d3000000000000020b00000066745f7472616e736665720f0000007b22616d6f756e74223a223130227d00e057"
    "eb481b00000100000000000000000000000000000001";
// Key type 00 and then 64 bytes of signature. Placed behind version_1 they make a signed
// transaction.
const std::string signature_1 =
    "00a006bc6986220773dccda958d5114ef87def6f8ef8edd65fde65d3f0c9fed5ded70b62f19b482541f6db690d5da3b106b30e55dc3f"
    "3caaec2825ab1140aec003";

// Meant for input that fails: error() is taken without asking whether there is a value.
template<class T>
std::string refusal(std::string_view hex)
{
    return base::packed::read<T>(test::unhex(hex), borsh).error();
}

// Why none of the three readings of a text succeeded.
std::string refusal_of(std::string_view text, std::optional<NearParseOptions> options = {})
{
    // The message joins the reasons in the order envelope, NEP-413, borsh, which is why the tests
    // look for the borsh reason at its end.
    return NearTransaction::from_string_with_options(text, options).error().message();
}

TEST(Transaction, IsWrittenAsItWasRead)
{
    // The second text is the transaction's id, the base58 form of the SHA-256 of its bytes.
    const std::pair<std::string, std::string> examples[] = {
        {version_0, "4GXvjMFN6wSxnU9jEVT8HbXP5Yk6yELX9faRSKp6n9fX"},
        {version_1, "BkNoWvTZxZqCS9t44CRiE8EryCiQUEaMWbjT9qnikC1d"},
    };
    for (const auto& [hex, id] : examples) {
        const auto bytes = test::unhex(hex);
        const auto transaction = base::packed::read<primitives::Transaction>(bytes, borsh).value();
        EXPECT_EQ(base::packed::write(transaction, borsh), bytes);
        EXPECT_EQ(base::base58(base::sha256(bytes)), id);
        // Cuts the input at each byte boundary, from nothing at all to one byte short. A byte is
        // two hex digits, hence 2 * size.
        for (std::size_t size = 0; size < bytes.size(); ++size)
            EXPECT_EQ(refusal<primitives::Transaction>(std::string_view(hex).substr(0, 2 * size)),
                      "Unexpected length of input");
    }
    const auto vectors = *base::json::parse(test::data("vectors.json"));
    for (const auto& [name, hex] : vectors.items()) {
        const auto bytes = test::unhex(hex.get<std::string>());
        // A read has to use up its input. transfer_signed carries a signature behind the
        // transaction, so it is the one vector that may fail.
        if (const auto transaction = base::packed::read<primitives::Transaction>(bytes, borsh))
            EXPECT_EQ(base::packed::write(*transaction, borsh), bytes) << name;
        else
            EXPECT_EQ(name, "transfer_signed");
    }
}

TEST(Transaction, IsRefusedForAReason)
{
    using namespace primitives;
    // These first inputs break off early, so the reason must come from a byte already read and not
    // from the missing rest.
    EXPECT_EQ(refusal<Transaction>("0502"), "invalid transaction version tag: 5");
    EXPECT_EQ(refusal<TransactionNonce>("02"), "Unexpected variant tag: 2");
    EXPECT_EQ(refusal<Action>("0e"), "Unexpected variant tag: 14");
    EXPECT_EQ(refusal<Action>("0603"), "unknown key type '3'");
    EXPECT_EQ(refusal<FunctionCallPermission>("02"), "Invalid Option representation: 2. The first byte must be 0 or 1");
    EXPECT_EQ(refusal<AccountId>("0300000061412e"),
              "invalid value: \"aA.\", the account id contains an invalid character");
    EXPECT_EQ(refusal<NonDelegateAction>("08"), "DelegateAction mustn't contain a nested one");
    const auto zeros = [](int count) { return test::repeat("00", count); };
    // zeros(64) covers the type byte and 63 bytes, so the byte appended is the last of the
    // signature. Its top three bits must be clear: 0x20 sets the lowest of them, and 0x1f is the
    // largest value that passes.
    EXPECT_EQ(refusal<Signature>(zeros(64) + "20"), "signature error");
    EXPECT_TRUE(base::packed::read<Signature>(test::unhex(zeros(64) + "1f"), borsh));
    EXPECT_EQ(base::packed::read<PublicKey>(test::unhex(zeros(33)), borsh)->text(),
              "ed25519:11111111111111111111111111111111");
    // A key of 1952 bytes is written as the base58 form of a 32-byte hash, not in full.
    EXPECT_EQ(base::packed::read<PublicKey>(test::unhex("02" + zeros(1952)), borsh)->text(),
              "ml-dsa-65-hash:" +
                  base::base58(test::unhex("ebbc6da78b9b3c330c142b2072a266850932b887d7ece6c4df243955ac7a8f09")));
}

TEST(Input, IsHexBase64OrAMessage)
{
    const auto transfer = test::vector("transfer");
    const auto shown = test::show(transfer);
    // Rules out that the comparisons below succeed because both sides show the same refusal.
    EXPECT_THAT(shown, testing::StartsWith("Transfer\n"));
    EXPECT_EQ(test::show("0x" + transfer), shown);
    EXPECT_EQ(test::show(" " + base::base64(test::unhex(transfer)) + "\n"), shown);

    EXPECT_THAT(refusal_of(transfer + "00"), testing::EndsWith("near borsh decode: Not all bytes read"));
    EXPECT_THAT(refusal_of("{"), testing::EndsWith("near borsh decode: input is not hex or base64"));
    EXPECT_THAT(refusal_of("{}"), testing::HasSubstr("message envelope: missing field `signer_id` at line 1 column 2; "
                                                     "nep413 decode: missing field `message` at line 1 column 2; "));
    const auto ml_dsa_key = "06"
                            "02" +
                            test::repeat("00", 1952);
    // Cuts 34 digits, the 17 bytes of a transfer action (tag 03 and a 16-byte amount), and puts
    // action 06 with a key of type 2 in its place. Read on its own as a PublicKey such a key is
    // accepted, but not within this input.
    EXPECT_THAT(refusal_of(transfer.substr(0, transfer.size() - 34) + ml_dsa_key),
                testing::EndsWith("near borsh decode: unknown key type '2'"));
}

TEST(Input, MayBeSignedOnlyForDevelopers)
{
    const auto with_signature = test::vector("transfer_signed");
    EXPECT_THAT(refusal_of(with_signature), testing::EndsWith("near borsh decode: Not all bytes read"));
    // With the option both readings are tried and both reasons given. The extra byte is left over
    // in either case.
    EXPECT_THAT(refusal_of(with_signature + "00", NearParseOptions{true}),
                testing::EndsWith("near borsh decode: unsigned=Not all bytes read, signed=Not all bytes read"));
    EXPECT_TRUE(NearTransaction::from_string_with_options(with_signature, NearParseOptions{true}));
    EXPECT_TRUE(NearTransaction::from_string_with_options(version_1 + signature_1, NearParseOptions{true}));
}

} // namespace
