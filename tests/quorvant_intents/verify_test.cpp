/*
 * Checks signatures of the seven payload standards against stored examples. A payload goes through
 * extract, which gives a verdict on the signature and, apart from it, the payload that was read;
 * signer turns the verdict into an account, "failed" or a reason. Many tests start from a good
 * payload, alter one part of the JSON and expect another verdict, with change doing this for
 * base58 values.
 */
#include "base/base58.h"
#include "tests/quorvant_intents/vectors.h"

#include <gtest/gtest.h>

using test::extract;
using test::signer;
using test::Value;

namespace
{

// A signature or a key in base58 with other bytes.
void change(Value& text, auto&& change_bytes)
{
    const auto old = text.get<std::string>();
    // Keeps the prefix up to and including the colon, such as "ed25519:". Without a colon npos + 1
    // is 0 and the whole text is decoded.
    const auto colon = old.find(':') + 1;
    auto bytes = *base::unbase58(old.substr(colon));
    change_bytes(bytes);
    text = old.substr(0, colon) + base::base58(bytes);
}

// What r and s become when s is taken from the group's order: a second signature over the same message.
void negate_s(base::Bytes& signature, std::string_view order)
{
    const auto modulus = test::unhex(order);
    int borrow = 0;
    // Subtracts from the last, least significant byte upwards, over the 32 bytes of s behind r.
    // With 0x51 - 0x60 the digit is -15: the borrow becomes 1 and the cast stores 241. s must not
    // exceed the order, as a borrow left at the end is dropped.
    for (int i = 31; i >= 0; --i) {
        const int digit = modulus[i] - signature[32 + i] - borrow;
        borrow = digit < 0 ? 1 : 0;
        signature[32 + i] = static_cast<std::uint8_t>(digit);
    }
}

// Public examples. Some aren't intents, and the others have a deadline in an older form that isn't read any more, so
// only the signatures count.
TEST(Signature, VerifiesInThePublicExampleOfEveryStandard)
{
    const auto known = test::json_data("known_answers.json");
    ASSERT_EQ(known.size(), 7U);
    for (const auto& payload : known) {
        const auto extracted = extract(payload);
        const auto* verified = std::get_if<quorvant_intents::verify::Verified>(&extracted.signature);
        ASSERT_TRUE(verified) << payload;
        // A payload without a public key has its account recovered from the signature, so an
        // address is expected instead.
        if (payload.contains("public_key"))
            EXPECT_EQ(verified->signer.text(), payload.at("public_key").get<std::string>());
        else
            EXPECT_EQ(signer(extracted), "0x0551f7c9a91ee579c9e40444ffc490001c323108");
        EXPECT_FALSE(extracted.payload);
    }
}

TEST(Signature, HoldsForNoOtherTextKeyOrSignature)
{
    const auto vectors = test::json_data("vectors.json").at("signed");
    for (const auto* const name : {"nep413", "erc191", "tip191", "raw_ed25519", "webauthn", "ton_connect", "sep53"}) {
        const auto& good = vectors.at(name);
        const auto account = signer(extract(good));
        EXPECT_EQ(account, extract(good).payload->content.signer_id.text) << name;

        auto other_text = good;
        auto& payload = other_text.at("payload");
        // The signed text sits in one of three places: the payload itself, its message or its
        // text. The reference points into other_text, so the added space lands in the payload that
        // is extracted.
        auto& text = payload.is_string()           ? payload
                     : payload.contains("message") ? payload.at("message")
                                                   : payload.at("text");
        text = text.get<std::string>() + " ";
        // Not compared with "failed": where the key is recovered from the signature, another text
        // can yield another account.
        EXPECT_NE(signer(extract(other_text)), account) << name;
        EXPECT_TRUE(extract(other_text).payload) << "it is shown all the same: " << name;

        auto other_signature = good;
        change(other_signature.at("signature"), [](auto& bytes) { bytes[40] ^= 1; });
        EXPECT_NE(signer(extract(other_signature)), account) << name;

        if (!good.contains("public_key"))
            continue;
        auto other_key = good;
        other_key.at("public_key") =
            name == std::string("webauthn")
                ? "p256:4gwKUFcfN5B2UD1D16UTKPvsNF9Js8PssAGVK5TJJg3vAJug4QgPrMNsCth3F3ma7LGyMmSztMKKP97TwC41d1b2"
                : "ed25519:GGmuj19BsuQ4fwgk3rMsWyDuxEPcTttWjtdqFPfLtPX5";
        EXPECT_EQ(signer(extract(other_key)), "failed") << name;
    }
}

TEST(Signature, HasOneFormAlone)
{
    auto passkey = test::json_data("vectors.json").at("signed").at("webauthn");
    // For plain ECDSA (r, n - s) is as valid as (r, s); it must fail here, so that a signature has
    // one form.
    change(passkey.at("signature"),
           [](auto& bytes) { negate_s(bytes, "ffffffff00000000ffffffffffffffffbce6faada7179e84f3b9cac2fc632551"); });
    EXPECT_EQ(signer(extract(passkey)), "failed");

    auto ethereum = test::json_data("vectors.json").at("signed").at("erc191");
    // Negating s also flips the parity that the recovery id carries, so its lowest bit is flipped
    // along. The same key would be recovered, which leaves the form of s as the reason to refuse
    // it.
    change(ethereum.at("signature"), [](auto& bytes) {
        negate_s(bytes, "fffffffffffffffffffffffffffffffebaaedce6af48a03bbfd25e8cd0364141");
        bytes[64] ^= 1;
    });
    EXPECT_EQ(signer(extract(ethereum)), "failed");

    // Libraries that accept this key accept this signature for any message.
    auto ed25519 = test::json_data("vectors.json").at("signed").at("raw_ed25519");
    // A first byte of 1 with zeros after it encodes the neutral point. With that as key and as R,
    // and with S zero, the equation holds whatever the message.
    ed25519.at("public_key") = "ed25519:" + base::base58(base::ByteArray<32>{1});
    ed25519.at("signature") = "ed25519:" + base::base58(base::ByteArray<64>{1});
    EXPECT_EQ(signer(extract(ed25519)), "failed");
}

TEST(Signature, NamesARecoveryIdThatIsNone)
{
    auto payload = test::json_data("vectors.json").at("signed").at("erc191");
    change(payload.at("signature"), [](auto& bytes) { bytes[64] = 27; });
    EXPECT_EQ(signer(extract(payload)), "malformed signature encoding: recovery id 27, expected 0-3 (Ethereum v=27/28 "
                                        "must be normalized)");
    change(payload.at("signature"), [](auto& bytes) { bytes[64] = 4; });
    EXPECT_EQ(signer(extract(payload)), "malformed signature encoding: recovery id 4, expected 0-3");
}

TEST(WebAuthn, NeedsAPersonWhoWasAskedForThisText)
{
    const auto vectors = test::json_data("vectors.json");
    for (const auto& [name, payload] : vectors.at("refused").items())
        EXPECT_EQ(signer(extract(payload)), "failed") << name;
}

TEST(SignedMessage, IsReadAsTheVerifierReadsIt)
{
    auto payload = test::json_data("vectors.json").at("signed").at("sep53");
    auto text = payload.at("payload").get<std::string>();
    const auto token = text.find("\"nep141:");
    // The trailing comma keeps the JSON valid in front of the entry that was there. The signature
    // no longer fits the text, which doesn't stop the payload from being read.
    text.insert(token, R"("nep141:wrap.near":"1","nep141:wrap.near":"2",)");
    payload.at("payload") = text;
    const auto intents = extract(payload).payload.value().content.intents;
    EXPECT_EQ(intents.at(0).token_amounts().at(1).amount, 2U);
}

TEST(TonConnect, RefusesWhatIsSignedBehindItsDeadline)
{
    auto payload = test::json_data("vectors.json").at("signed").at("ton_connect");
    payload.at("timestamp") = "2035-01-01T00:00:01Z";
    EXPECT_EQ(extract(payload).payload.error(), "the deadline lies before the time of signing");
    payload.at("timestamp") = "-1";
    EXPECT_EQ(signer(extract(payload)), "failed");
    payload.at("payload") = {{"type", "binary"}, {"bytes", "AAAA"}};
    EXPECT_EQ(extract(payload).payload.error(), "only text payload supported");
}

TEST(TonConnect, TakesNoNumberForZeroThatIsTooLarge)
{
    auto payload = test::json_data("vectors.json").at("signed").at("ton_connect");
    payload.at("address").get_ref<std::string&>().insert(0, "429496729");
    EXPECT_EQ(signer(extract(payload)), "failed");
    payload.at("timestamp") = "99999999999999999999";
    // Decoded without args_of, which calls value() and would throw on the expected error. Twenty
    // nines exceed 64 bits, so decoding the arguments fails before a signature is looked at.
    const auto args = Value{{"signed", Value::array({payload})}}.dump();
    EXPECT_EQ(quorvant_intents::args::decode_args(base::bytes_of(args)).error(),
              "expected a time such as 2030-01-01T00:00:00Z, or in seconds at line 1 column 788");
}

TEST(TonConnect, ReadsBothFormsOfAnAddress)
{
    auto payload = test::json_data("vectors.json").at("signed").at("ton_connect");
    const auto account = signer(extract(payload));
    // The same address with its flags and checksum.
    payload.at("address") = "EQAREREREREREREREREREREREREREREREREREREREREREeYT";
    EXPECT_EQ(signer(extract(payload)), account);
    // Differs from the address above in its last character, which belongs to the checksum.
    payload.at("address") = "EQAREREREREREREREREREREREREREREREREREREREREREeYU";
    EXPECT_EQ(signer(extract(payload)), "failed");
}

} // namespace
