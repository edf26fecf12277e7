#include "base/text.h"
#include "keldo_cli/payload/request.h"
#include "keldo_cli/payload/response.h"
#include "keldo_wire/urtypes/psbt.h"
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
        {"Solana", "nobody", "no body", "signature does not verify"},
        {"Solana", "\xf0\x36\x27\x62", "\xf0\x36\x27\x63", "signature does not verify"},
        {"NEAR, a message", "hello", "help!", "signature does not verify"},
        {"Sui", "nobody", "no body", "signature does not verify"},
        {"Sui", "\x5e\x93\xa7\x36", "\x5e\x93\xa7\x37", "Sui signer mismatch"},
        {"Sui, P-256", "nobody", "no body", "signature does not verify"},
        {"Sui, P-256", "\x0c\x0f\x9f\x53", "\x0c\x0f\x9f\x54", "Sui signer mismatch"},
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

TEST(Binding, ComparesAReturnedPsbtAndVerifiesWhatWasAdded)
{
    for (const auto& row : nlohmann::json::parse(test::data("psbt.json"))) {
        const auto message = [&](const char* name) {
            return UrMessage{UrType::CryptoPsbt,
                             keldo_wire::urtypes::psbt_to_cbor(test::unhex(row[name].get<std::string>()))};
        };
        const auto expected = row["refusal"].get<std::string>();
        EXPECT_EQ(refusal(check_response(message("request"), message("answer"))),
                  expected.empty() ? "" : "protocol: " + expected)
            << row["name"];
    }
}

} // namespace
