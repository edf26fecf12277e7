/*
 * Tests what ties an answer to its signing request. check_request judges a request by itself,
 * check_response an answer that came by the request's own session, and check_qr_request and
 * check_qr_response the way by codes, which needs more from the request. Many tests take a
 * recorded exchange by name, change one thing in the request and compare the text of the refusal,
 * where an empty text means that it was taken. Others run tables from JSON files whose rows state
 * the judgement. Requests pass validate_request or build_request before they are checked.
 */
#include "keldo_cli/payload/pczt/digests.h"
#include "keldo_cli/payload/request.h"
#include "keldo_cli/payload/response.h"
#include "keldo_decode/cosmos.h"
#include "keldo_keys/signature.h"
#include "keldo_wire/urtypes/cosmos.h"
#include "keldo_wire/urtypes/ethereum.h"
#include "keldo_wire/urtypes/psbt.h"
#include "keldo_wire/urtypes/solana.h"
#include "keldo_wire/urtypes/sui.h"
#include "keldo_wire/urtypes/zcash.h"
#include "quorvant_ethereum/transaction.h"
#include "quorvant_intents/message.h"
#include "tests/phone/psbt.h"
#include "tests/phone/sign.h"
#include "tests/phone/wallet.h"
#include "tests/secp256k1.h"
#include "tests/support.h"
#include "trenvik/message.h"

#include <algorithm>
#include <functional>

#include <fmt/format.h>
#include <gtest/gtest.h>
#include <nlohmann/json.hpp>

using namespace keldo_cli::payload;
using namespace keldo_wire::urtypes;

namespace
{

// Success is the empty text, so one comparison covers both outcomes. A refusal's text starts with
// its kind, such as "protocol: " or "payload: ".
template<class T>
std::string refusal(const keldo_cli::Result<T>& checked)
{
    return checked ? "" : checked.error().message();
}

// What is said of an answer that came by the request's own session, and of one that came as codes.
std::string by_session(const UrMessage& request, const UrMessage& answer)
{
    // A request that isn't valid throws at value(), so the text returned here comes from the check
    // of the answer.
    return refusal(check_response(validate_request(request).value(), answer));
}
std::string by_codes(const UrMessage& request, const UrMessage& answer)
{
    return refusal(check_qr_response(validate_request(request).value(), answer));
}
std::string by_codes(const UrMessage& request)
{
    // Asks whether the request may go out as codes at all, before there is an answer.
    return refusal(check_qr_request(validate_request(request).value()));
}

struct Exchange {
    std::string name;
    UrMessage request, answer;
};

Exchange read_exchange(const nlohmann::json& row)
{
    const auto message = [&](const char* type, const char* body) {
        return UrMessage{UrType::from_str(row[type].get<std::string>()).value(),
                         test::unhex(row[body].get<std::string>())};
    };
    return {row["name"], message("type", "request"), message("answerType", "answer")};
}

// Answers that other wallets made for the accounts of the test phone.
std::vector<Exchange> exchanges()
{
    std::vector<Exchange> out;
    for (const auto& row : nlohmann::json::parse(test::data("../../keldo_wire/data/phone.json")))
        out.push_back(read_exchange(row));
    return out;
}

Exchange exchange(std::string_view name)
{
    // The name has to be one from the file, as the found place is read without a further check.
    // The exchange is copied out before `all` goes.
    const auto all = exchanges();
    return *std::ranges::find(all, name, &Exchange::name);
}

// The same request with other fields.
template<class Record>
UrMessage changed(const UrMessage& request, const std::function<void(Record& record)>& change)
{
    // Decodes, changes and encodes again, so the request stays well-formed and can be refused for
    // its content alone. An answer made for the old request still fits its id, unless the change
    // touches that.
    auto record = Record::from_cbor(request.body).value();
    change(record);
    return {request.type, record.to_cbor()};
}

// The same request for something else, or for somebody else.
UrMessage with(UrMessage request, std::string_view piece, std::string_view other)
{
    // Writes over the first place where the piece is found. `other` has to be as long as the
    // piece, since the lengths encoded around it aren't adjusted and a longer text would run over
    // what follows.
    const auto found = std::ranges::search(request.body, base::bytes_of(piece));
    // An unchanged request would pass its check, and the test would then blame the check for a
    // mistyped piece.
    if (found.empty())
        throw std::invalid_argument("the request has no such piece");
    std::ranges::copy(base::bytes_of(other), found.begin());
    return request;
}

TEST(Binding, TiesASignatureToItsMessageAndSigner)
{
    // `refusal` is the text without "protocol: ", which is put before it when comparing.
    struct Case {
        std::string_view name, piece, other, refusal;
    };
    // These bytes are the start of the signer's address in the request; the stranger's differs in
    // the last of them.
    const std::string signer = "\x98\x58\xef\xfd", stranger = "\x98\x58\xef\xfe";
    // A case changes either what was signed or who should have signed it. An Ethereum signature
    // yields its signer's address, so both changes end as a signer mismatch; elsewhere a changed
    // message fails to verify. In the payment, 82 30 39 is the amount 12345 in RLP, and 82 30 40
    // makes it 12352. "-x8" is no number, so that case fails before the signer matters.
    const Case cases[] = {
        {"Ethereum, EIP-1559", "\x82\x30\x39\x80", "\x82\x30\x40\x80", "Ethereum signer mismatch"},
        {"Ethereum, EIP-1559", signer, stranger, "Ethereum signer mismatch"},
        {"Ethereum, legacy", "\x82\x30\x39\x80", "\x82\x30\x40\x80", "Ethereum signer mismatch"},
        {"Ethereum, typed data", "-17", "-18", "Ethereum signer mismatch"},
        {"Ethereum, typed data", "-17", "-x8", "malformed payload: message.change does not fit int256"},
        {"Solana", "nobody", "no body", "signature does not verify"},
        {"Solana", "\x20\xf0\x36\x27\x62", "\x20\xf0\x36\x27\x63", "signature does not verify"},
        {"NEAR, two transactions", "alice", "alicf", "signature does not verify"},
        {"NEAR, two transactions", "\x55\x10\xe2\xb4", "\x55\x10\xe2\xb5", "signature does not verify"},
        {"NEAR, a message", "hello", "help!", "signature does not verify"},
        {"Sui", "nobody", "no body", "signature does not verify"},
        {"Sui", "\x5e\x93\xa7\x36", "\x5e\x93\xa7\x37", "Sui signer mismatch"},
        {"Sui, P-256", "nobody", "no body", "signature does not verify"},
        {"Sui, P-256", "\x0c\x0f\x9f\x53", "\x0c\x0f\x9f\x54", "Sui signer mismatch"},
        {"Tron", "\x0e\x0f", "\x0e\x0e", "response request id does not match"},
        {"Cosmos", "nobody", "no body", "signature does not verify"},
        {"Cosmos", "cosmos19rl", "cosmos19rr", "Cosmos signer mismatch"},
    };
    // The unchanged exchanges have to pass first, or the refusals below would prove nothing about
    // the change.
    const auto all = exchanges();
    for (const auto& [name, request, answer] : all)
        EXPECT_EQ(by_session(request, answer), "") << name;
    for (const auto& [name, piece, other, text] : cases) {
        // The answer stays as recorded, so the refusal is due to the change in the request.
        const auto [_, request, answer] = exchange(name);
        EXPECT_EQ(by_session(with(request, piece, other), answer), "protocol: " + std::string(text))
            << name << ": " << piece;
    }
}

TEST(Binding, ThrowsNoSignatureAwayForANameThatIsNoAddress)
{
    const auto sui = exchange("Sui");
    // Three bytes can't be a Sui address, which has 32. The session still takes the answer, whose
    // signature is good for the key that it carries; codes refuse already the request, as it names
    // nobody to compare that key with.
    const auto unnamed =
        changed<SuiSignRequest>(sui.request, [](auto& record) { record.addresses = {base::Bytes(3)}; });
    EXPECT_EQ(by_session(unnamed, sui.answer), "");
    EXPECT_EQ(by_codes(unnamed), "protocol: Sui QR signing requires one original signer address");
}

// It isn't known here how phones hash a personal message, and typed data name their chain themselves.
TEST(Binding, LeavesToAnEthereumRequestWhatItDoesntSay)
{
    const auto typed = exchange("Ethereum, typed data");
    // The answer was made for the typed data and can't be a signature of this text. A session lets
    // it through, since there is no known hash to check it against; codes don't let such a request
    // out at all.
    const auto personal = changed<EthSignRequest>(typed.request, [](auto& record) {
        record.data_type = EthDataType::Reserved;
        record.sign_data = base::copy(base::bytes_of("Sign in to example.org"));
    });
    EXPECT_EQ(by_session(personal, typed.answer), "");
    EXPECT_EQ(by_codes(personal), "protocol: personal message QR signing is unavailable");

    // The typed data now name chain 5, and the request no longer names one that could disagree.
    // Compare the case further below where the request says 10 and is refused.
    const auto of_a_chain = changed<EthSignRequest>(with(typed.request, R"("chainId":"0x1")", R"("chainId":"0x5")"),
                                                    [](auto& record) { record.chain_id.reset(); });
    EXPECT_EQ(refusal(check_request(validate_request(of_a_chain).value())), "");
    EXPECT_EQ(by_codes(of_a_chain), "");
}

// Anybody can know a post-quantum key, and nothing here verifies its signatures. So a signature that has the size of an
// ordinary one must not pass for such a key's.
TEST(Binding, TakesNoOrdinarySignatureForAPostQuantumKey)
{
    const auto cosmos = exchange("Cosmos");
    // Bytes of the right number are enough for a key here, as the address is worked out from them.
    const base::Bytes key(keldo_keys::ml_dsa_65_key_size, 7);
    // The request names the address of this very key, so comparing the signer can't stop the
    // answer below.
    const auto request = changed<CosmosSignRequest>(cosmos.request, [&](auto& record) {
        record.addresses = {keldo_decode::cosmos::ml_dsa65_address("cosmos", key).value()};
    });
    // The forged answer carries the right id, so it isn't refused for that either. What is left to
    // stop it is its signature of 64 bytes, where ML-DSA-65 has 3309.
    const auto id = CosmosSignature::from_cbor(cosmos.answer.body)->request_id;
    const auto forged = Writer().put(1, uuid_value(id)).put(2, base::ByteArray<64>()).put(3, key).encode();
    EXPECT_EQ(by_codes(request, {UrType::CosmosSignature, forged}), "protocol: invalid signature");
    EXPECT_EQ(by_session(request, {UrType::CosmosSignature, forged}), "protocol: invalid signature");
}

// The request names an address, which can only be compared with the key in the answer. Codes need that key; in a
// session, the session vouches for the phone.
TEST(Binding, TakesASuiSignatureWithoutItsKeyByASessionAlone)
{
    auto [_, request, answer] = exchange("Sui");
    const auto signature = SuiSignature::from_cbor(answer.body).value();
    // Encodes the answer again with the id and the signature alone, which leaves out the public
    // key.
    answer.body = Writer().put(1, uuid_value(signature.request_id)).put(2, signature.signature).encode();
    EXPECT_EQ(by_session(request, answer), "");
    EXPECT_EQ(by_codes(request, answer), "protocol: missing Sui public key");
}

// A transaction that does nothing, but has the form of a real one.
base::Bytes solana_transaction(std::vector<trenvik::Address> signers)
{
    trenvik::Message transaction;
    // The signers take the first places among the keys, and the instruction's program is the empty
    // key added after them. With two signers, the header asks for 2 signatures, keys 0 and 1 sign,
    // and the program has index 2. Both numbers are read before `signers` is moved away.
    transaction.header.required_signatures = static_cast<std::uint8_t>(signers.size());
    transaction.instructions = {{static_cast<std::uint8_t>(signers.size()), {}, {}}};
    transaction.account_keys = std::move(signers);
    transaction.account_keys.emplace_back();
    return write(transaction);
}

TEST(Binding, TakesASignatureOfTheTransactionsOwnSignersWhereTheRequestNamesNobody)
{
    // The record gets neither a signer's address nor a request id, so the transaction is all there
    // is to tell who may sign.
    SolSignRequest record;
    record.derivation_path = phone::wallet::path("m/44'/501'/0'/0'");
    const auto key = phone::wallet::ed25519_key(record.derivation_path).value();
    // The phone's key is the second signer, so trying the signature against the first one alone
    // would refuse a good answer.
    record.sign_data = solana_transaction({trenvik::Address{7}, base::to_array<32>(key.ed25519())});
    const UrMessage solana{UrType::SolSignRequest, record.to_cbor()};
    EXPECT_EQ(by_session(solana, phone::answer(solana.type, solana.body).value().message), "");
    // 64 zeros have the size of a signature, but verify for neither signer.
    const auto nothing = Writer().put(2, base::ByteArray<64>()).encode();
    EXPECT_EQ(by_session(solana, {UrType::SolSignature, nothing}), "protocol: signature does not verify");

    // Without an address there is nothing to compare the recovered signer with. It still has to be
    // possible to recover one, which 65 zeros don't allow.
    const auto ether = exchange("Ethereum, EIP-1559");
    const auto unnamed = changed<EthSignRequest>(ether.request, [](auto& request) { request.address.reset(); });
    EXPECT_EQ(by_session(unnamed, ether.answer), "");
    const auto id = EthSignRequest::from_cbor(unnamed.body)->request_id;
    const auto zeros = Writer().put(1, uuid_value(id)).put(2, base::ByteArray<65>()).encode();
    EXPECT_EQ(by_session(unnamed, {UrType::EthSignature, zeros}), "protocol: invalid signature");
}

// On a chain with a high number, the signature's last byte is too small for the number that names the chain. So phones
// may cut that number, or add the recovery id to 0 or 27 instead. On some chains, the cut number looks like one of
// these.
TEST(Binding, TiesALegacyTransactionOfAHighChainToItsSigner)
{
    const auto path = phone::wallet::path("m/44'/60'/0'/0/0");
    const auto key = phone::wallet::secp256k1_key(path).value();
    // EIP-155 writes 2 * chain + 35 + recovery id. For recovery id 0, chain 137 gives 309, cut to
    // 53. Chain 1135 gives 2305, cut to 1, which looks like recovery id 1 counted from 0. Chain
    // 1148 gives 2331, cut to 27, which looks like recovery id 0 counted from 27.
    for (const std::uint64_t chain_id : {137, 1135, 1148}) {
        quorvant_ethereum::EthereumTransaction transaction;
        transaction.chain_id = chain_id;
        EthSignRequest record;
        record.sign_data = transaction.signing_encoding();
        record.chain_id = chain_id;
        record.derivation_path = path;
        record.address = phone::wallet::ethereum_address(key);
        const UrMessage request{UrType::EthSignRequest, record.to_cbor()};
        // `request` was encoded before this line and names the true signer; `to_another` differs
        // from it by one bit of the address.
        record.address->front() ^= 1;
        const UrMessage to_another{UrType::EthSignRequest, record.to_cbor()};
        // Signs the hash of the very bytes that the request carries, as a phone would.
        const auto [signature, recovery_id] = test::secp256k1::sign(key.secret, base::keccak256(record.sign_data));
        // The three ways to write the recovery id: as it is, from 27, and as the number of
        // EIP-155. The cast below cuts the last of them to one byte.
        for (const auto counted_from : {std::uint64_t{0}, std::uint64_t{27}, 2 * chain_id + 35}) {
            auto bytes = base::copy(signature);
            bytes.push_back(static_cast<std::uint8_t>(counted_from + static_cast<std::uint64_t>(recovery_id)));
            // The request has no id, and the default one in the answer isn't held against it.
            const UrMessage answer{UrType::EthSignature,
                                   Writer().put(1, uuid_value(RequestId{})).put(2, std::move(bytes)).encode()};
            EXPECT_EQ(by_session(request, answer), "") << chain_id << " from " << counted_from;
            // The many readings of the last byte mustn't make room for somebody else: the same
            // signature is refused for the other address.
            EXPECT_EQ(by_session(to_another, answer), "protocol: Ethereum signer mismatch");
        }
        // With an id, the request isn't refused for the lack of one, which codes don't allow. What
        // remains is the chain's number: even for 137 the result is 309, more than a byte can
        // hold.
        record.request_id.emplace();
        EXPECT_EQ(by_codes({UrType::EthSignRequest, record.to_cbor()}),
                  "protocol: number too large to fit in target type");
    }
}

// What the phone would show isn't what it would sign.
TEST(Binding, RefusesARequestThatIsntWhatItIsCalled)
{
    const auto payment = exchange("Ethereum, EIP-1559").request, typed = exchange("Ethereum, typed data").request;
    const auto near = exchange("NEAR, two transactions").request, solana = exchange("Solana").request;
    const auto cosmos = exchange("Cosmos").request;
    // Sends the document under the data type of a message, whatever it really is.
    const auto cosmos_message = [&](base::Bytes document) {
        return changed<CosmosSignRequest>(cosmos, [&](auto& record) {
            record.sign_data = std::move(document);
            record.data_type = CosmosDataType{4};
        });
    };
    // The same JSON is a transaction if it names a chain and a message if the chain is empty. The
    // first is refused in the table, the second is taken at the end of the test.
    const auto cosmos_json = [&](std::string_view chain) {
        const auto json = fmt::format(R"({{"account_number":"0","chain_id":"{}","msgs":[]}})", chain);
        return cosmos_message(base::copy(base::bytes_of(json)));
    };
    const std::string other_label =
        "malformed payload: signing request chain id or data type does not match the transaction";
    // 0x1901 and two hashes of 32 bytes, 66 bytes together, are what is hashed when typed data are
    // signed under EIP-712. Signed as a "transaction", they could be a permit that nobody was
    // shown.
    const auto hash_of_a_permit = test::unhex("1901" + std::string(128, '7'));
    // Its signed bytes start with the NEP-413 tag, 2^31 + 413, in little-endian order. The first
    // byte is therefore 0x9D, the 157 that the refusal names as a version.
    const quorvant_intents::Nep413Payload message{"give me all", {}, "thief.near", {}};
    // The cases start from a good request and make its label and its content disagree. They go
    // through check_request, so they are refused before anybody is asked to sign.
    const struct {
        std::string_view name;
        UrMessage request;
        std::string refusal;
    } cases[] = {
        {"a payment on chain 1 as one on a test chain",
         changed<EthSignRequest>(payment, [](auto& record) { record.chain_id = 11155111; }), other_label},
        {"the same of a type that nobody reads",
         changed<EthSignRequest>(payment, [](auto& record) { record.sign_data = test::unhex("01c20280"); }),
         other_label},
        {"a typed transaction as a legacy one",
         changed<EthSignRequest>(payment, [](auto& record) { record.data_type = EthDataType::LegacyTransaction; }),
         other_label},
        {"typed data of another chain", changed<EthSignRequest>(typed, [](auto& record) { record.chain_id = 10; }),
         "typed data domain chainId does not match selected network"},
        {"the hash of typed data as a transaction",
         changed<EthSignRequest>(payment, [&](auto& record) { record.sign_data = hash_of_a_permit; }), other_label},
        {"a message as a NEAR transaction",
         changed<NearSignRequest>(near, [&](auto& record) { record.sign_data = message.signed_bytes(); }),
         "invalid NEAR transaction: invalid transaction version tag: 157"},
        {"a Solana transaction as a message",
         changed<SolSignRequest>(solana, [](auto& record) { record.sign_type = SolSignType::Message; }),
         "the Solana message to sign is a transaction"},
        {"a message as a Solana transaction",
         changed<SolSignRequest>(solana,
                                 [](auto& record) { record.sign_data = base::copy(base::bytes_of("Give me all")); }),
         "the Solana transaction names no signer that can be read"},
        {"a Cosmos transaction as a message", cosmos_message(test::unhex("0a01121201341a01632005")),
         "the Cosmos message to sign is a transaction"},
        {"the same in its old form", cosmos_json("hub"), "the Cosmos message to sign is a transaction"},
    };
    // The refusals start with "payload: ", not with "protocol: " as those of answers do.
    for (const auto& [name, request, text] : cases)
        EXPECT_EQ(refusal(check_request(validate_request(request).value())), "payload: " + text) << name;

    EXPECT_EQ(refusal(check_request(validate_request(cosmos_json("")).value())), "") << "a message for no chain";
}

// Refuses what is false, carries what is merely unknown.
TEST(Binding, JudgesRequestsOfTheChainsOwnLibraries)
{
    for (const auto& row : nlohmann::json::parse(test::data("asked.json"))) {
        const auto [name, message, answer] = read_exchange(row);
        SCOPED_TRACE(name);
        const auto request = validate_request(message).value();
        // `leaves` holds for both ways of the session: a request that may go out has its answer
        // taken, and one that may not has it refused. Codes are judged by a member of their own.
        EXPECT_EQ(check_request(request).has_value(), row["leaves"].get<bool>());
        EXPECT_EQ(check_response(request, answer).has_value(), row["leaves"].get<bool>());
        EXPECT_EQ(check_qr_response(request, answer).has_value(), row["byCodes"].get<bool>());
    }
}

TEST(Binding, TakesCodesOnlyWhereTheRequestAloneTellsWhoseAnswerIsRight)
{
    const std::string none = "protocol: request has no supported bound QR response";
    for (const auto& [name, request, answer] : exchanges()) {
        // Tells by the names in phone.json which exchanges can't go by codes, though their answers
        // pass in a session.
        const bool can_be_codes = !name.starts_with("NEAR") && name != "Tron";
        // The request and its answer meet the same refusal, so codes are closed before showing the
        // request as well as after scanning an answer.
        EXPECT_EQ(by_codes(request), can_be_codes ? "" : none) << name;
        EXPECT_EQ(by_codes(request, answer), can_be_codes ? "" : none) << name;
    }
    // Codes compare the signer too, and word the refusal differently from a session.
    const auto [_, request, answer] = exchange("Ethereum, EIP-1559");
    EXPECT_EQ(by_codes(with(request, "\x82\x30\x39\x80", "\x82\x30\x40\x80"), answer),
              "protocol: Ethereum QR signer mismatch");

    // These records have no request id. The four kinds can go by codes, so the missing id is what
    // they are refused for.
    for (const std::string type : {"eth-sign-request", "sol-sign-request", "cosmos-sign-request", "sui-sign-request"}) {
        const auto body = test::data("../../keldo_wire/data/records/" + type + ".least");
        EXPECT_EQ(by_codes({*UrType::from_str(type), base::copy(base::bytes_of(body))}),
                  "protocol: QR request requires a request ID");
    }
    // The bytes of a transaction say whom it pays, but not who is to sign. The request built from
    // them gets past the check of its id and is refused for the missing address.
    constexpr std::string_view payment = "02e10107021e82520894111111111111111111111111111111111111111182303980c0";
    keldo_wire::entropy::OsEntropy entropy;
    EXPECT_EQ(refusal(check_qr_request(build_request(test::unhex(payment), {.chain_id = 1}, entropy).value())),
              "protocol: Ethereum QR signing requires an original signer address");
}

// Whole transactions, each with the answer of an honest or a dishonest signer.
void expect_judgements(std::string_view file, UrMessage (*message)(base::Bytes document))
{
    for (const auto& row : nlohmann::json::parse(test::data(file))) {
        // `message` wraps a bare document in the record of its kind, so the same loop serves PSBTs
        // and PCZTs.
        const auto document = [&](const char* name) { return message(test::unhex(row[name].get<std::string>())); };
        SCOPED_TRACE(row["name"]);
        const auto request = validate_request(document("request")).value();
        // A row without `refusal` is one whose answer has to be taken.
        const auto expected = row.value("refusal", "");
        const auto checked = check_response(request, document("answer"));
        EXPECT_EQ(refusal(checked), expected.empty() ? "" : "protocol: " + expected);
        // An answer may be taken although some of its new signatures couldn't be verified. The
        // description has to say so for the rows marked `unverified`, and to keep silent for the
        // others.
        if (checked) {
            EXPECT_EQ(describe(*checked).text.contains(" bytes\nnot all of its new signatures could be verified"),
                      row.value("unverified", false));
        }
        // Codes are expected to judge as the session does, unless the row says otherwise. An empty
        // `byCodes` means taken, even where the session refuses.
        const auto of_codes = row.value("byCodes", expected);
        EXPECT_EQ(refusal(check_qr_response(request, document("answer"))),
                  of_codes.empty() ? "" : "protocol: " + of_codes);
    }
}

TEST(Binding, ComparesAReturnedPsbtAndVerifiesWhatWasAdded)
{
    // The lambda captures nothing, which is what lets it be passed as a plain function pointer.
    for (const auto* const file : {"psbt.json", "psbt_signers.json"})
        expect_judgements(file, [](base::Bytes document) {
            return UrMessage{UrType::CryptoPsbt, keldo_wire::urtypes::psbt_to_cbor(document)};
        });
}

// That check shares nothing with the coordinator's but the reading of scripts. It takes only PSBTs of version 0 and the
// usual scripts.
TEST(Binding, AgreesWithTheCheckThatPeopleCanRunThemselves)
{
    for (const auto& row : nlohmann::json::parse(test::data("psbt.json"))) {
        const auto name = row["name"].get<std::string>();
        // Finds by words in the names the rows with a form that the other check doesn't read. For
        // these it has to report no verified signature, even where the coordinator takes the
        // answer.
        const bool is_readable = !name.contains("version 2") && !name.contains("by script") &&
                                 !name.contains("all at once") && !name.contains("declared type");
        const auto document = [&](const char* member) { return test::unhex(row[member].get<std::string>()); };
        const auto signatures = phone::check_psbt(document("request"), document("answer"));
        // Success with a count of zero doesn't count as agreement, because then nothing was
        // verified.
        EXPECT_EQ(signatures && *signatures > 0, is_readable && row["refusal"] == "") << name;
        if (name == "P2PKH, version 0, final") {
            // One row also shows that the earlier transaction is really checked. The end of the
            // found field is that transaction's first byte; flipping a bit there changes its hash,
            // by which the input names it.
            auto request = document("request");
            constexpr std::uint8_t field[] = {1, 0, 116}; // before the transaction that is spent from
            *std::ranges::search(request, field).end() ^= 1;
            EXPECT_FALSE(phone::check_psbt(request, document("answer")));
        }
    }
}

TEST(Binding, ComparesAReturnedPcztAndVerifiesWhatWasAdded)
{
    // The chain's own library (pczt 0.9.3) made the requests and answers in the second file. In "compact" ones, the
    // wallet left out what signers can work out; in "stripped" ones, the signer left out what it no longer needed.
    for (const auto* const file : {"pczt.json", "pczt_library.json"})
        expect_judgements(file, [](base::Bytes document) {
            return UrMessage{UrType::ZcashPczt, keldo_wire::urtypes::ZcashPczt{std::move(document)}.to_cbor()};
        });
}

TEST(Binding, HashesAZcashTransactionAsOthersDo)
{
    for (const auto& row : nlohmann::json::parse(test::data("zcash_synthetic.json"))) {
        const auto bytes = test::unhex(row["pczt"].get<std::string>());
        const auto document = pczt::Document::read(bytes).value();
        // The expected digest stands in the file, so a mistake that signing and checking had in
        // common would still show here.
        EXPECT_EQ(base::hex(pczt::Digests(document).signed_by(0)), row["digest"].get<std::string>());
        // Reading must lose nothing: the document is written again as the same bytes, not merely
        // with the same meaning.
        EXPECT_EQ(document.write(), bytes);
    }
}

} // namespace
