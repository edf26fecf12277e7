#include "keldo_cli/payload/pczt/digests.h"
#include "keldo_cli/payload/request.h"
#include "keldo_cli/payload/response.h"
#include "keldo_wire/urtypes/ethereum.h"
#include "keldo_wire/urtypes/psbt.h"
#include "keldo_wire/urtypes/solana.h"
#include "keldo_wire/urtypes/sui.h"
#include "keldo_wire/urtypes/zcash.h"
#include "tests/support.h"

#include <algorithm>

#include <gtest/gtest.h>
#include <nlohmann/json.hpp>

using namespace keldo_cli::payload;

namespace
{

std::string refusal(const keldo_cli::Result<void>& checked)
{
    return checked ? "" : checked.error().message();
}

struct Exchange {
    std::string name;
    UrMessage request, answer;
};

// Answers that other wallets made for the accounts of the test phone.
std::vector<Exchange> exchanges()
{
    std::vector<Exchange> out;
    for (const auto& row : nlohmann::json::parse(test::data("../../keldo_wire/data/phone.json"))) {
        const auto message = [&](const char* type, const char* body) {
            return UrMessage{UrType::from_str(row[type].get<std::string>()).value(),
                             test::unhex(row[body].get<std::string>())};
        };
        out.push_back({row["name"], message("type", "request"), message("answerType", "answer")});
    }
    return out;
}

// The same request for something else, or for somebody else.
UrMessage with(UrMessage request, std::string_view piece, std::string_view other)
{
    const auto found = std::ranges::search(request.body, base::bytes_of(piece));
    if (found.empty())
        throw std::invalid_argument("the request has no such piece");
    std::ranges::copy(base::bytes_of(other), found.begin());
    return request;
}

TEST(Binding, TiesASignatureToItsMessageAndSigner)
{
    struct Case {
        std::string_view name, piece, other, refusal;
    };
    const std::string signer = "\x98\x58\xef\xfd", stranger = "\x98\x58\xef\xfe";
    const Case cases[] = {
        {"Ethereum, EIP-1559", "\x82\x30\x39\x80", "\x82\x30\x40\x80", "Ethereum signer mismatch"},
        {"Ethereum, EIP-1559", signer, stranger, "Ethereum signer mismatch"},
        {"Ethereum, legacy", "\x82\x30\x39\x80", "\x82\x30\x40\x80", "Ethereum signer mismatch"},
        {"Ethereum, typed data", "-17", "-18", "Ethereum signer mismatch"},
        {"Ethereum, typed data", "-17", "-x8", "malformed payload: message.change does not fit int256"},
        {"Solana", "nobody", "no body", "signature does not verify"},
        {"Solana", "\xf0\x36\x27\x62", "\xf0\x36\x27\x63", "signature does not verify"},
        {"NEAR, two transactions", "alice", "alicf", "signature does not verify"},
        {"NEAR, two transactions", "\x55\x10\xe2\xb4", "\x55\x10\xe2\xb5", "signature does not verify"},
        {"NEAR, a message", "hello", "help!", "signature does not verify"},
        {"Sui", "nobody", "no body", "signature does not verify"},
        {"Sui", "\x5e\x93\xa7\x36", "\x5e\x93\xa7\x37", "Sui signer mismatch"},
        {"Sui, P-256", "nobody", "no body", "signature does not verify"},
        {"Sui, P-256", "\x0c\x0f\x9f\x53", "\x0c\x0f\x9f\x54", "Sui signer mismatch"},
        {"Tron", "nobody", "no body", "Tron signer mismatch"},
        {"Tron", "\x41\xc8\x59\x91", "\x41\xc8\x59\x92", "Tron signer mismatch"},
        {"Cosmos", "nobody", "no body", "signature does not verify"},
        {"Cosmos", "cosmos19rl", "cosmos19rr", "Cosmos signer mismatch"},
    };
    const auto all = exchanges();
    for (const auto& [name, request, answer] : all)
        EXPECT_EQ(refusal(check_response(request, answer)), "") << name;
    for (const auto& [name, piece, other, text] : cases) {
        const auto& [_, request, answer] = *std::ranges::find(all, name, &Exchange::name);
        EXPECT_EQ(refusal(check_response(with(request, piece, other), answer)), "protocol: " + std::string(text))
            << name << ": " << piece;
    }
}

TEST(Binding, ThrowsNoSignatureAwayForANameThatIsNoAddress)
{
    const auto all = exchanges();
    auto solana = *std::ranges::find(all, "Solana", &Exchange::name);
    auto to_solana = keldo_wire::urtypes::SolSignRequest::from_cbor(solana.request.body).value();
    to_solana.address = base::Bytes(3);
    solana.request.body = to_solana.to_cbor();
    EXPECT_EQ(refusal(check_response(solana.request, solana.answer)), "");

    auto sui = *std::ranges::find(all, "Sui", &Exchange::name);
    auto to_sui = keldo_wire::urtypes::SuiSignRequest::from_cbor(sui.request.body).value();
    to_sui.addresses = {base::Bytes(3)};
    sui.request.body = to_sui.to_cbor();
    EXPECT_EQ(refusal(check_response(sui.request, sui.answer)), "");
    EXPECT_EQ(refusal(check_qr_request(sui.request)), "protocol: Sui QR signing requires one original signer address");
}

// The number that names the chain doesn't fit the signature's last byte any more.
TEST(Binding, TiesALegacyTransactionOfAHighChainToItsSigner)
{
    const auto all = exchanges();
    auto [_, request, answer] = *std::ranges::find(all, "Ethereum, legacy", &Exchange::name);
    auto record = keldo_wire::urtypes::EthSignRequest::from_cbor(request.body).value();
    const auto recovery_id = static_cast<std::uint8_t>(answer.body.back() - 37);
    record.chain_id = 137;
    for (const std::uint8_t counted_from : {0, 27, 53}) {
        answer.body.back() = static_cast<std::uint8_t>(counted_from + recovery_id);
        request.body = record.to_cbor();
        EXPECT_EQ(refusal(check_response(request, answer)), "");
        EXPECT_EQ(refusal(check_response(with(request, "\x82\x30\x39\x80", "\x82\x30\x40\x80"), answer)),
                  "protocol: Ethereum signer mismatch");
    }
    EXPECT_EQ(refusal(check_qr_request(request)), "protocol: number too large to fit in target type");
}

TEST(Binding, TakesCodesOnlyWhereTheRequestAloneTellsWhoseAnswerIsRight)
{
    const std::string none = "protocol: request has no supported bound QR response";
    const auto all = exchanges();
    for (const auto& [name, request, answer] : all) {
        const bool by_qr = !name.starts_with("NEAR") && name != "Tron";
        EXPECT_EQ(refusal(check_qr_request(request)), by_qr ? "" : none) << name;
        EXPECT_EQ(refusal(check_qr_response(request, answer)), by_qr ? "" : none) << name;
    }
    const auto& [_, request, answer] = *std::ranges::find(all, "Ethereum, EIP-1559", &Exchange::name);
    EXPECT_EQ(refusal(check_qr_response(with(request, "\x82\x30\x39\x80", "\x82\x30\x40\x80"), answer)),
              "protocol: Ethereum QR signer mismatch");

    for (const std::string type : {"eth-sign-request", "sol-sign-request", "cosmos-sign-request", "sui-sign-request"}) {
        const auto body = test::data("../../keldo_wire/data/records/" + type + ".least");
        EXPECT_EQ(refusal(check_qr_request({*UrType::from_str(type), base::copy(base::bytes_of(body))})),
                  "protocol: QR request requires a request ID");
    }
    constexpr std::string_view payment = "02e10107021e82520894111111111111111111111111111111111111111182303980c0";
    keldo_wire::entropy::OsEntropy entropy;
    EXPECT_EQ(refusal(check_qr_request(build_request(test::unhex(payment), {.chain_id = 1}, entropy).value())),
              "protocol: Ethereum QR signing requires an original signer address");
}

// Whole transactions, each with the answer of an honest or a dishonest signer.
void expect_judgements(std::string_view file, UrMessage (*message)(base::Bytes document))
{
    for (const auto& row : nlohmann::json::parse(test::data(file))) {
        const auto document = [&](const char* name) { return message(test::unhex(row[name].get<std::string>())); };
        const auto expected = row["refusal"].get<std::string>();
        EXPECT_EQ(refusal(check_response(document("request"), document("answer"))),
                  expected.empty() ? "" : "protocol: " + expected)
            << row["name"];
    }
}

TEST(Binding, ComparesAReturnedPsbtAndVerifiesWhatWasAdded)
{
    expect_judgements("psbt.json", [](base::Bytes document) {
        return UrMessage{UrType::CryptoPsbt, keldo_wire::urtypes::psbt_to_cbor(document)};
    });
}

TEST(Binding, ComparesAReturnedPcztAndVerifiesWhatWasAdded)
{
    expect_judgements("pczt.json", [](base::Bytes document) {
        return UrMessage{UrType::ZcashPczt, keldo_wire::urtypes::ZcashPczt{std::move(document)}.to_cbor()};
    });
}

TEST(Binding, HashesAZcashTransactionAsOthersDo)
{
    for (const auto& row : nlohmann::json::parse(test::data("zcash_synthetic.json"))) {
        const auto bytes = test::unhex(row["pczt"].get<std::string>());
        const auto document = pczt::Document::read(bytes).value();
        EXPECT_EQ(base::hex(pczt::Digests::of(document).value().signed_by(0)), row["digest"].get<std::string>());
        EXPECT_EQ(document.write(), bytes);
    }
}

} // namespace
