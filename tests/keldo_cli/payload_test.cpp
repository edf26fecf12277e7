/*
 * Checks the way of a signing request from raw bytes to a verified answer. build_request()
 * recognizes the payload and wraps it as a typed CBOR body; check_response() holds an answer
 * against the validated request; describe() turns the answer into text and, for some types, raw
 * bytes. receive_parts() reads an answer from lines of text. Bodies come from the record files or
 * are put together here, and refusals are mostly compared as whole messages, so a change of
 * wording in the program fails these tests.
 */
#include "base/base64.h"
#include "base/hex.h"
#include "keldo_cli/payload/response.h"
#include "keldo_wire/urtypes/ethereum.h"
#include "keldo_wire/urtypes/near.h"
#include "keldo_wire/urtypes/post_quantum.h"
#include "quorvant_near/primitives.h"
#include "tests/secp256k1.h"
#include "tests/support.h"

#include <sstream>

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <nlohmann/json.hpp>

using namespace keldo_cli;
using namespace keldo_cli::payload;
using test::unhex;

namespace
{

// The first five bytes here and the first four of the PCZT mark the format; what follows is
// filler. Tests that build requests from them thus rely on recognition by the marker, not on
// parsing. The lengths, 10 and 8 bytes, return in the expected CBOR heads.
const std::string psbt = "70736274ff0102030405";
const std::string pczt = "50435a5401020304";

base::Bytes text(std::string_view content)
{
    return base::copy(base::bytes_of(content));
}

// Keeps the Request, which check_response() needs; build() below releases it to the bare message
// for tests that look at type and body alone.
Result<Request> build_checked(base::Bytes payload, const RequestOptions& options = {})
{
    keldo_wire::entropy::OsEntropy entropy;
    return build_request(std::move(payload), options, entropy);
}

Result<UrMessage> build(base::Bytes payload, const RequestOptions& options = {})
{
    return TRY(build_checked(std::move(payload), options)).release();
}

// An unexpected success comes back as text too, so a failed comparison shows which type was built
// instead of reading an error that isn't there.
std::string refusal(const Result<UrMessage>& request)
{
    return request ? fmt::format("built a {}", request->type.as_str()) : request.error().message();
}

// One of the valid bodies that the tests of the records read.
UrMessage record(std::string_view file)
{
    // The type is the file name up to the first dot: eth-signature.least gives eth-signature.
    // Without a dot find() returns npos and substr() keeps the whole name. The name must begin
    // with a known type, as the result is dereferenced unchecked.
    return {*UrType::from_str(file.substr(0, file.find('.'))),
            text(test::data(fmt::format("../../keldo_wire/data/records/{}", file)))};
}

TEST(BuildRequest, KnowsAPsbtAndAPcztInEverySpelling)
{
    const auto broken = [](std::string_view line) {
        return fmt::format(" {}\r\n\t{}\n", line.substr(0, 4), line.substr(4));
    };
    const auto expect = [&](const std::string& hex, UrType type, std::string_view body) {
        // Ten bytes make 16 base64 characters ending in two padding signs, eight bytes make 12
        // ending in one. A payload whose length divides by three has no padding, and resize(npos)
        // would then throw.
        auto unpadded = base::base64(unhex(hex));
        unpadded.resize(unpadded.find('='));
        for (const auto& payload : {unhex(hex), text(hex), text("0x" + hex), text(broken(hex)),
                                    text(base::base64(unhex(hex))), text(broken(unpadded))}) {
            const auto request = build(payload);
            ASSERT_TRUE(request) << request.error().message();
            EXPECT_EQ(request->type, type);
            EXPECT_EQ(base::hex(request->body), body);
        }
    };
    // In CBOR 4a heads a byte string of 10 bytes (0x40 + 10). For the PCZT, a1 opens a map of one
    // pair, 01 is its key and 48 heads a string of 8 bytes.
    expect(psbt, UrType::CryptoPsbt, "4a" + psbt);
    expect(pczt, UrType::ZcashPczt, "a10148" + pczt);
    EXPECT_EQ(build(unhex(psbt), {.ur_type = UrType::Psbt})->type, UrType::Psbt);
}

TEST(BuildRequest, AsksForAnEip1559Signature)
{
    // The chain id stands in the transaction as 822105: two bytes, 0x2105, which is 8453. The
    // option must agree with it and cannot override it.
    const std::string payment = "02e382210507021e82520894111111111111111111111111111111111111111182303980c0";
    const auto request = build(text("0x" + payment), {.chain_id = 8453, .source_fingerprint = 0xdeadbeef});
    ASSERT_TRUE(request) << request.error().message();
    const auto record = keldo_wire::urtypes::EthSignRequest::from_cbor(request->body).value();
    EXPECT_EQ(record.sign_data, unhex(payment));
    EXPECT_EQ(record.data_type, keldo_wire::urtypes::EthDataType::TypedTransaction);
    EXPECT_EQ(record.chain_id, 8453);
    EXPECT_EQ(record.derivation_path.to_string(), "m/44'/60'/0'/0/0");
    EXPECT_EQ(record.derivation_path.source_fingerprint, 0xdeadbeef);
    EXPECT_EQ(record.origin, "keldo-cli");

    EXPECT_EQ(refusal(build(text("0x" + payment), {.chain_id = 1})),
              "payload: the transaction is for chain 8453, not for --chain-id 1");
    // The leading 02 is enough to be taken for an EIP-1559 transaction, so this fails later, when
    // the fields are read.
    EXPECT_THAT(refusal(build(text("0x02"), {.chain_id = 1})),
                testing::StartsWith("payload: this is no EIP-1559 transaction that can be signed: "));

    // The same payload and chain get a new request id each time, which lets an answer be tied to
    // one request.
    const auto another = build(text("0x" + payment), {.chain_id = 8453});
    EXPECT_NE(keldo_wire::urtypes::EthSignRequest::from_cbor(another->body)->request_id, record.request_id);
}

TEST(BuildRequest, PassesAPreparedRecordOnUnchanged)
{
    const auto solana = record("sol-sign-request");
    EXPECT_EQ(build(solana.body, {.prepared = true, .ur_type = UrType::SolSignRequest})->body, solana.body);
    // Passing a body on unchanged does not mean passing it unread: it must still parse as the type
    // that was named.
    EXPECT_EQ(refusal(build(solana.body, {.prepared = true, .ur_type = UrType::TronSignRequest})),
              "CBOR: expected unsigned integer");
}

TEST(BuildRequest, SaysWhyThereIsNone)
{
    const std::string unknown = "payload: unrecognized payload (not a PSBT, PCZT or EIP-1559 transaction); pass a "
                                "prepared request body with --ur-type <type> --cbor";
    struct Case {
        std::string_view name;
        base::Bytes payload;
        RequestOptions options;
        std::string refusal;
    };
    // Some cases fix the order of the checks. The lone byte 02 with a wrong type and no chain id
    // is refused for the type; with no chain id and a bad path, for the chain id. Neither gets as
    // far as parsing the transaction. Base64, which is accepted for a PSBT, does not work for a
    // transaction even when the chain id is given.
    const Case cases[] = {
        {"nothing", {}, {}, unknown},
        {"four bytes of a PSBT's five", unhex("70736274"), {}, unknown},
        {"an EIP-1559 transaction in base64", text(base::base64(unhex("02c0ffee"))), {.chain_id = 1}, unknown},
        {"a PSBT as another type",
         unhex(psbt),
         {.ur_type = UrType::EthSignRequest},
         "payload: --ur-type eth-sign-request does not fit a PSBT"},
        {"a PCZT as another type",
         unhex(pczt),
         {.ur_type = UrType::Psbt},
         "payload: --ur-type psbt does not fit a PCZT"},
        {"a transaction as another type",
         unhex("02"),
         {.ur_type = UrType::Psbt},
         "payload: --ur-type psbt does not fit an EIP-1559 transaction"},
        {"no chain id, and a bad path",
         unhex("02"),
         {.key_path = "m"},
         "payload: EIP-1559 transaction: --chain-id is required"},
        {"a bad path", unhex("02"), {.chain_id = 1, .key_path = "m"}, "payload: bad key path m"},
        {"a prepared record of no type", unhex("a0"), {.prepared = true}, "payload: --cbor needs --ur-type"},
        {"a prepared answer",
         unhex("a0"),
         {.prepared = true, .ur_type = UrType::EthSignature},
         "payload: eth-signature is not a signing request type"},
    };
    for (const auto& [name, payload, options, message] : cases) {
        SCOPED_TRACE(name);
        EXPECT_EQ(refusal(build(payload, options)), message);
    }
}

TEST(ParsePath, AcceptsBothMarksAndRefusesEverythingElse)
{
    // Both ' and h mark a hardened step and are printed as '. The greatest index is 2147483647, or
    // 2^31 - 1, because the top bit of the 32-bit number marks hardening; 2147483648 below would
    // collide with hardened 0.
    const auto path = parse_path("m/44'/60h/2147483647/+0/7", std::nullopt);
    ASSERT_TRUE(path);
    EXPECT_EQ(path->to_string(), "m/44'/60'/2147483647/0/7");
    for (const std::string bad : {"", "m", "m/", "44'/60'", "M/0", "m/0/", "m/0//1", "m/0''", "m/'", "m/+", "m/-1",
                                  "m/ 1", "m/1x", "m/2147483648", "m/99999999999"})
        EXPECT_EQ(parse_path(bad, std::nullopt).error().message(), "payload: bad key path " + bad);
}

TEST(CheckResponse, TakesOnlyTheAnswerToTheRequest)
{
    constexpr std::string_view another_id = "protocol: response request id does not match";
    // request and response name record files, and an empty refusal means that the answer is
    // accepted. A request with an identifier needs it back, so a .least answer is refused; a
    // request without one takes an answer with or without it. Types must fit exactly, even psbt
    // and crypto-psbt. For Cosmos the post-quantum signature is a fitting type, and the signer is
    // what fails.
    struct Case {
        std::string_view request, response, refusal;
    };
    // The records without ".least" carry an identifier, which is the same in all of them.
    const Case cases[] = {
        {"psbt", "crypto-psbt", "protocol: crypto-psbt does not answer psbt"},
        {"eth-sign-request", "eth-signature.least", another_id},
        {"tron-sign-request", "tron-signature.least", another_id},
        {"tron-sign-request.least", "tron-signature.least", ""},
        {"tron-sign-request.least", "tron-signature", ""},
        {"sol-sign-request", "eth-signature", "protocol: eth-signature does not answer sol-sign-request"},
        {"sol-sign-request", "sol-signature.least", another_id},
        {"cosmos-sign-request", "keldo-pq-signature", "protocol: Cosmos signer mismatch"},
        {"sui-sign-request", "keldo-pq-signature", "protocol: keldo-pq-signature does not answer sui-sign-request"},
    };
    for (const auto& [request, response, refusal] : cases) {
        SCOPED_TRACE(fmt::format("{} answered by {}", request, response));
        const auto checked = check_response(validate_request(record(request)).value(), record(response));
        EXPECT_EQ(checked ? "" : checked.error().message(), refusal);
    }
}

// The key that signs stands in the transaction.
TEST(CheckResponse, CountsTheSignaturesOfNearTransactions)
{
    using namespace quorvant_near::primitives;
    // Taken from the record that later serves as the answer, so that the signer agrees and the
    // number of signatures decides.
    const auto key = keldo_wire::urtypes::PqSignature::from_cbor(record("keldo-pq-signature").body)->public_key;
    Transaction transaction;
    transaction.header.signer_id = transaction.header.receiver_id = {{"alice.near"}};
    transaction.header.public_key = {PublicKey::Type::MlDsa65, key};
    const auto bytes = base::packed::write(transaction, borsh);
    // Takes one serialized transaction or a list of them; the request needs one signature for
    // each.
    const auto check = [](keldo_wire::urtypes::NearSignData transactions, std::string_view response) {
        keldo_wire::urtypes::NearSignRequest asked;
        asked.sign_data = std::move(transactions);
        const auto checked =
            check_response(validate_request({UrType::NearSignRequest, asked.to_cbor()}).value(), record(response));
        return checked ? "" : checked.error().message();
    };
    EXPECT_EQ(check(bytes, "keldo-pq-signature"), "");
    EXPECT_EQ(check(std::vector{bytes, bytes}, "keldo-pq-signature"),
              "protocol: response carries 1 signatures where the request needs 2");
    EXPECT_EQ(check(bytes, "near-signature"), "protocol: response carries 2 signatures where the request needs 1");
}

TEST(Describe, ShowsWhatCameBack)
{
    const auto described = [](UrMessage response) { return describe(parse_response(std::move(response)).value()); };
    // The body is the CBOR byte string, while the size shown and the raw bytes are those of the
    // PSBT inside: 10, not 11.
    const auto returned_psbt = described({UrType::Psbt, unhex("4a" + psbt)});
    EXPECT_EQ(returned_psbt.text, "psbt: 10 bytes\nbase64: cHNidP8BAgMEBQ==");
    EXPECT_EQ(returned_psbt.raw, unhex(psbt));

    const auto returned_pczt = described({UrType::ZcashPczt, unhex("a10148" + pczt)});
    EXPECT_EQ(returned_pczt.text, "zcash-pczt: 8 bytes");
    EXPECT_EQ(returned_pczt.raw, unhex(pczt));

    const std::string id = "0102030405060708090a0b0c0d0e0f10";
    const auto near = described(record("near-signature"));
    EXPECT_TRUE(near.text.starts_with(fmt::format("near-signature\nrequest-id: {}\nsignature[0]: 010203", id)));
    EXPECT_NE(near.text.find("\nsignature[1]: 020304"), std::string::npos);
    // A NEAR answer may hold several signatures, which are listed by index in the text; there are
    // no raw bytes to hand back.
    EXPECT_FALSE(near.raw);
    EXPECT_NE(described(record("sui-signature")).text.find("\npublic-key: 036b17d1"), std::string::npos);

    EXPECT_EQ(parse_response(record("eth-sign-request")).error().message(),
              "payload: eth-sign-request is not a response the coordinator accepts");
}

// The signer's key is the number 1.
constexpr std::string_view hypercore_request = R"({
    "version": 1, "request_id": "000102030405060708090a0b0c0d0e0f", "network": "mainnet", "role": "conversion",
    "signer": "0x7e5f4552091a69125d5dfcb7b8c2659029395bdf", "path": "m/44'/60'/0'/0/0", "multisig": null,
    "leader": null, "action": {"type": "convertToMultiSigUser", "signatureChainId": "0x66eee",
        "hyperliquidChain": "Mainnet", "nonce": 1700000000000,
        "signers": "{\"authorizedUsers\": [\"0x2b5ad5c4795c026514f8317c7a215e218dccd6cf\"], \"threshold\": 1}"},
    "nonce": 1700000000000, "vault_address": null, "expires_after": null, "signatures": []})";

TEST(HyperCore, RequestsAreBuiltFromJsonAndTheirAnswersVerified)
{
    const RequestOptions options{.ur_type = UrType::KeldoHypercoreRequest};
    const auto request = build_checked(text(hypercore_request), options);
    ASSERT_TRUE(request) << request.error().message();
    // Parsed separately from build_checked(), so that the digest and the commitment used in the
    // answer come straight from the JSON.
    const auto asked = keldo_hypercore::Request::from_json(hypercore_request).value();
    // The key is a big-endian number, so setting the last byte makes it 1.
    base::Digest one{};
    one[31] = 1;
    const auto [signature, recovery_id] = test::secp256k1::sign(base::Secret<32>(one), asked.signing_digest().value());
    const auto r_and_s = base::hex(signature);
    // Builds an answer that is right except, if the caller wishes, for the signer. The 128 hex
    // digits of the signature are split into r and s, 64 each, and the recovery id 0 or 1 becomes
    // 27 or 28. The record holds the number 1 under key 1 and the JSON under key 2.
    const auto answer = [&](std::string signer) {
        const keldo_hypercore::SignedResponse response{
            1,
            asked.request_id,
            base::prefixed_hex(asked.commitment().value()),
            std::move(signer),
            {"0x" + r_and_s.substr(0, 64), "0x" + r_and_s.substr(64), static_cast<std::uint8_t>(27 + recovery_id)}};
        return UrMessage{UrType::KeldoHypercoreSignature,
                         keldo_wire::urtypes::Writer().put(1, 1u).put(2, response.to_json()).encode()};
    };
    const auto right = answer(asked.signer);
    const auto checked = check_response(*request, right);
    ASSERT_TRUE(checked) << checked.error().message();
    const auto [shown, raw] = describe(*checked);
    EXPECT_TRUE(shown.starts_with(R"({"version":1,"request_id":"000102)"));
    EXPECT_EQ(base::text_of(raw.value()), shown);
    // Signature, request id and commitment stay right here; the well-formed address of another
    // signer must be enough for a refusal.
    EXPECT_EQ(check_response(*request, answer("0x" + std::string(40, '1'))).error().message(),
              "protocol: invalid HyperCore request: response does not bind this request/signer");

    EXPECT_EQ(refusal(build(text("{}"), options)).substr(0, 35), "payload: invalid HyperCore request:");
    // The byte ff never occurs in UTF-8, so the text is refused before any JSON is read.
    EXPECT_EQ(refusal(build({0xff}, options)), "payload: the HyperCore request is not UTF-8 text");
    EXPECT_EQ(check_response(*request, record("eth-signature")).error().message(),
              "protocol: expected HyperCore signature");
}

TEST(ReceiveParts, NamesTheLineThatIsWrong)
{
    const auto body = unhex("4a" + psbt);
    const auto part = keldo_wire::qr::encode_single(UrType::Psbt, body).value();
    // Hands over one line per call, and an empty string at the end of the input. The newline that
    // getline() removes is put back, because a blank line would otherwise look like the end.
    const auto receive = [](const std::string& text) {
        std::istringstream lines(text);
        return receive_parts([&]() -> Outcome<std::string> {
            std::string line;
            return std::getline(lines, line) ? line + '\n' : "";
        });
    };
    // Comment lines, blank lines and the white space around a part are skipped. The junk does no
    // harm, since the message is complete before it.
    const auto message = receive("# from the phone\n\n " + part + "\r\njunk");
    ASSERT_TRUE(message) << message.error().message();
    EXPECT_EQ(message->message.body, body);

    const auto received = [&](const std::string& text) { return receive(text).error().message(); };
    EXPECT_EQ(received("#\n\n#\n \njunk").substr(0, 16), "payload: line 5:");
    EXPECT_EQ(received(""), "payload: input ended before the message was complete");
    const auto request = record("eth-sign-request");
    EXPECT_EQ(received(keldo_wire::qr::encode_single(request.type, request.body).value()),
              "payload: eth-sign-request is not a response the coordinator accepts");
}

} // namespace
