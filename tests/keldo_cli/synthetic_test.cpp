/*
 * Follows the synthetic requests from the catalogue to a verified signature. The fixture pairs a
 * desk with a phone, saves the phone's account receipts, and runs the commands that create, sign,
 * verify and generate. The other tests call the library directly, with accounts from the phone's
 * code or made by hand, and hold the requests to known hashes, recorded transactions and the
 * answers that may match them. Together they check that a request stays the same, and that no
 * other scenario's signature passes for its own.
 */
#include "base/json.h"
#include "keldo_cli/payload/response.h"
#include "keldo_cli/synthetic.h"
#include "keldo_wire/qr.h"
#include "keldo_wire/urtypes/zcash.h"
#include "tests/keldo_cli/desk.h"
#include "tests/phone/sign.h"
#include "tests/support.h"

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <nlohmann/json.hpp>

using namespace keldo_wire::urtypes;
using base::json::Value;
using keldo_wire::account_export::AccountExport;
using keldo_wire::qr::UrType;
using testing::HasSubstr;
namespace payload = keldo_cli::payload;
namespace synthetic = keldo_cli::synthetic;

namespace
{

struct Synthetic : testing::Test {
    Synthetic()
    {
        const auto paired = desk.pair({"--name", "alice"});
        if (paired.status != 0)
            throw std::runtime_error(paired.err);
    }

    // Has the phone tell of an account in codes, and returns the receipt.
    std::string receipt(const std::string& chain, bool watch_only = true) const
    {
        // The account travels as QR codes: the phone prints them, a file keeps the frames, and
        // `receive` turns them into a receipt.
        std::vector<std::string> options = {"--show-account", "--account", chain};
        if (!watch_only)
            options.push_back("--address-only");
        test::fill(desk / "frames", test::run("test-phone", options).out);
        // The flag is part of the name, as in "solana-true" and "solana-false", so that both
        // receipts of a chain can exist side by side.
        const auto name = fmt::format("{}-{}", chain, watch_only);
        const auto out = (desk / name).string();
        const auto received = desk.run({"receive", "--frames", (desk / "frames").string(), "--out", out});
        if (received.status != 0)
            throw std::runtime_error(received.err);
        return out;
    }

    // Throws when the command fails, so a test that uses the result has also checked that the
    // command succeeded.
    Value json(std::vector<std::string> arguments) const
    {
        const auto ended = desk.run(arguments);
        if (ended.status != 0)
            throw std::runtime_error(ended.err);
        return Value::parse(ended.out);
    }

    // Returns stderr alone and does not look at the status; the caller has to compare the words.
    std::string refusal(std::vector<std::string> arguments) const { return desk.run(arguments).err; }

    test::Desk desk;
};

TEST_F(Synthetic, GoesFromAScenarioToAVerifiedSignature)
{
    const auto scenarios = json({"synthetic", "list"});
    ASSERT_EQ(scenarios.size(), 14);
    // One receipt serves all scenarios of a chain. A second call for the chain would aim at the
    // same output path.
    std::map<std::string, std::string> receipts;
    for (const auto& scenario : scenarios) {
        const auto id = scenario["id"].get<std::string>(), chain = scenario["chain"].get<std::string>();
        SCOPED_TRACE(id);
        if (!receipts.contains(chain))
            receipts[chain] = receipt(chain);
        const auto created = json({"synthetic", "create", "--scenario", id, "--account-file", receipts[chain]});
        EXPECT_EQ(created["scenario"], scenario);
        const auto& proposal = created["proposal"];
        const auto number = proposal["id"].get<std::string>();
        // Asked before the phone has signed, so that verify is seen to depend on a stored answer
        // and not just on the proposal.
        EXPECT_THAT(refusal({"synthetic", "verify", "--proposal", number}),
                    HasSubstr("proposal has no completed signed response"));
        // Hands back the hash that create printed, so that what is signed is tied to the proposal
        // as it was created.
        const auto signed_by_phone =
            json({"proposals", "sign", number, "--expected-sha256", proposal["sha256"].get<std::string>(), "--session",
                  "alice", "--tcp", desk.address()});
        EXPECT_EQ(signed_by_phone["status"], "signed");
        const auto verified = json({"synthetic", "verify", "--proposal", number});
        // The result names what was verified: for Zcash just the transparent signatures, for the
        // other chains the signature.
        EXPECT_EQ(verified["verification"], chain == "zcash" ? "transparent-signatures" : "signature");
    }
}

// The hash of what each request has signed. `show-review` puts these requests into words, which say what the catalogue
// promises.
TEST(SyntheticRequests, StayAsTheyWereReviewed)
{
    // Of the 14 scenarios zcash-transparent is not here; its transaction is compared with recorded
    // data in the last test. A different hash means that the bytes to be signed have changed, and
    // that the words have to be read again before the new hash goes in.
    constexpr std::pair<std::string_view, std::string_view> reviewed[] = {
        {"eth-transfer", "a4c8b6a42fc9534c535a6a1ea5e06a6d732cde7508fa625f6f1eea33a07c608e"},
        {"erc20-transfer", "d56861df7201905c3979b2a5ed571b637a2f6a4c185b3dadcd50c07cc4461d09"},
        {"erc20-approve", "2206a94631521115ba1ae5aac5f548ca4f1ce87669195813dee9e0377dd31883"},
        {"uniswap-v2-swap", "a9f3762a1d71b875ebb1a252aebfbbf54a2d3f536ba4d8e004a218dd8d8075f6"},
        {"uniswap-v3-swap", "d9839bc23ec6c3dbed52a341a50e1a73e0f99f6f7ef44b0ad5919dad7f2a6527"},
        {"safe-transfer", "8c5acc657eec076fc0c2174d86720ef0ccdcf29adc49aaae10d6bb5707e008c5"},
        {"safe-multisend", "6afbd223053da9eca384158c896e30d7183843efd379ab44569050fd5b4ec7e3"},
        {"sol-transfer", "f7b631bdfd993be69e85a93c191067c41042e4e41d8a47efe134c2ff044c0185"},
        {"sol-token-transfer", "067e15502e6a6435a8647845ee28596940783b8f49fe7d17a2c63c2071044cbf"},
        {"cosmos-send", "ce5fd41b2a066a5ea8f21eaf80dbb2176692ca27ce9a0cea0a9857557e8c61e6"},
        {"cosmos-delegate", "a28a7cb845311a18a11175be448b3d2df9ee111416d94ab0e243f886fdb23752"},
        {"swig-create", "b19b6e6931104f4b3ad4b9ad43222ab3b58e1c7929d132686e02ead5b0100d42"},
        {"swig-remove-authority", "4d43cefb680f3fc8a745a7103f929383eb2f4108f9695aae59e4e0c45bba8986"},
    };
    for (const auto& [id, hash] : reviewed) {
        // Each id in the table must exist in the catalogue, because the result of the search is
        // used unchecked.
        const auto scenario = std::ranges::find(synthetic::scenarios(), id, &synthetic::Scenario::id);
        const auto account = phone::account({std::string(scenario->chain), false}).value();
        const auto asked = synthetic::generate(id, account).value().request.asked();
        // Only the first message of a request is hashed.
        EXPECT_EQ(base::hex(base::sha256(asked.messages.front().bytes)), hash) << id;
    }
}

// All of a chain's requests have one identifier here, so that nothing but the signature tells them apart.
TEST(SyntheticRequests, AreAnsweredByTheirOwnSignatureAlone)
{
    // Pairs each request with the phone's answer to every scenario of the same chain. An answer to
    // erc20-transfer, say, must be refused for eth-transfer, while its own answer must pass; both
    // directions are needed, since a check that refused everything would satisfy the first.
    for (const auto& asked : synthetic::scenarios()) {
        const auto account = phone::account({std::string(asked.chain)}).value();
        const auto request = payload::validate_request(asked.build(asked.id, account, {}).value()).value();
        for (const auto& other : synthetic::scenarios()) {
            // The account belongs to the chain of the request, so scenarios of other chains cannot
            // be built with it.
            if (other.chain != asked.chain)
                continue;
            const auto sent = other.build(other.id, account, {}).value();
            const auto answer = phone::answer(sent.type, sent.body).value().message;
            EXPECT_EQ(payload::check_qr_response(request, answer).has_value(), other.id == asked.id)
                << other.id << " for " << asked.id;
        }
    }
}

TEST_F(Synthetic, SaysWhichAccountFits)
{
    // Both receipts are address-only. That is enough for the Solana transfer further down, but not
    // for Zcash.
    const auto solana = receipt("solana", false), zcash = receipt("zcash", false);
    // Only the path is chosen here. A refused run must not create the folder, or the successful
    // one below would fail, as its output directory has to be new.
    const auto out = (desk / "bundle").string();
    const auto generate = [&](const std::string& scenario, const std::string& account) {
        return desk.run({"synthetic", "generate", "--scenario", scenario, "--account-file", account, "--out", out});
    };
    EXPECT_THAT(generate("eth-transfer", solana).err, HasSubstr("scenario requires a ethereum account"));
    EXPECT_THAT(generate("zcash-transparent", zcash).err, HasSubstr("Zcash needs an explicitly shared watch-only"));
    EXPECT_THAT(generate("none", solana).err, HasSubstr("unknown synthetic scenario; use synthetic list"));
    auto content = test::content(solana);
    // Each row changes one piece of a valid receipt: its network, a character of the address, or
    // the name of a field.
    for (const auto& [piece, other, refusal] : {
             std::tuple("mainnet", "testnet", "receipt network mismatch"),
             std::tuple("HAgk", "HAgm", "exported address does not match its public key"),
             std::tuple("\"scope\"", "\"score\"", "expected a keldo-cli receive account receipt"),
         }) {
        // A fresh copy, so that the changes do not add up. The piece must occur in the receipt,
        // otherwise replace throws.
        auto edited = content;
        test::fill(desk / "edited", edited.replace(edited.find(piece), std::string_view(piece).size(), other));
        EXPECT_THAT(generate("sol-transfer", (desk / "edited").string()).err, HasSubstr(refusal));
    }

    const auto bundle = generate("sol-transfer", solana);
    ASSERT_EQ(bundle.status, 0) << bundle.err;
    // What is printed is also kept in the bundle, as expected.json.
    EXPECT_EQ(Value::parse(test::content(out + "/expected.json")), Value::parse(bundle.out));
    EXPECT_THAT(generate("sol-transfer", solana).err, HasSubstr("output directory must be new"));
    // The bundle names the command line that takes it in. It is run as it stands, and the hash it
    // reports must be the one the bundle announced.
    const auto ingest = Value::parse(bundle.out)["ingestArgs"].get<std::vector<std::string>>();
    EXPECT_EQ(json(ingest)["sha256"], Value::parse(bundle.out)["requestSha256"]);
}

// The transactions that these are compared with weren't made by this program.
TEST(SyntheticRequests, SpendAZcashOutputThatIsNone)
{
    // Made by hand and fixed, because the recorded transactions depend on the account. For the
    // watch-only part, 32 bytes under key 1 and an empty list under key 2 are enough to build
    // with.
    AccountExport account;
    account.public_key = test::unhex("0279be667ef9dcbbac55a06295ce870b07029bfcdb2dce28d959f2815b16f81798");
    account.watch_only = {UrType::ZcashAccounts,
                          Writer().put(1, base::Bytes(32, 0x11)).put(2, keldo_wire::cbor::Array{}).encode()};
    for (const auto& row : Value::parse(test::data("zcash_synthetic.json"))) {
        account.testnet = row["network"] == "testnet";
        const auto request = synthetic::zcash::build("zcash-transparent", account, {}).value();
        // The body wraps the PCZT in CBOR, while the data has the bare PCZT, so it is unwrapped
        // before the comparison.
        EXPECT_EQ(base::hex(ZcashPczt::from_cbor(request.body).value().pczt), row["pczt"].get<std::string>());
    }
}

} // namespace
