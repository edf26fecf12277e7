#include "base/hex.h"
#include "base/json_record.h"
#include "keldo_cli/native_host/signing.h"
#include "tests/keldo_cli/desk.h"
#include "tests/phone/sign.h"
#include "tests/support.h"

#include <algorithm>
#include <sstream>

#include <gtest/gtest.h>
#include <nlohmann/json.hpp>

namespace
{

using base::json::Value;
using keldo_cli::native_host::signing::Prepare;
using keldo_cli::native_host::signing::Prepared;

std::string framed(std::string_view text)
{
    const auto size = base::little_endian(static_cast<std::uint32_t>(text.size()));
    return std::string(base::text_of(size)) + std::string(text);
}

// An extension with the host that its browser has started, which reaches the desk's phone.
class Extension
{
public:
    explicit Extension(const test::Desk& desk)
        : host_("keldo-cli", {"native-host", "--home", desk.home()}, {{"KELDO_MAC_HELPER", desk.companion()}})
    {
    }

    std::string send(std::string_view method, const Value& params)
    {
        const auto id = std::to_string(++sent_);
        host_.type(framed(Value({{"v", 1}, {"id", id}, {"method", method}, {"params", params}}).dump()));
        return id;
    }

    Value receive()
    {
        const auto size = base::read_little_endian<std::uint32_t>(base::bytes_of(host_.read(4)));
        return Value::parse(host_.read(size));
    }

    // The result, or the reason why there is none.
    Value ask(std::string_view method, const Value& params = Value::object())
    {
        const auto id = send(method, params);
        const auto answer = receive();
        EXPECT_EQ(answer["id"], id);
        return answer["ok"] ? answer["result"] : answer["error"]["message"];
    }

    test::Program& host() { return host_; }

private:
    test::Program host_;
    int sent_ = 0;
};

// What web sites ask of the test phone's accounts, with the account as the phone tells it.
struct Asked {
    std::string chain;
    Value params;
};

std::vector<Asked> asked()
{
    std::vector<Asked> all;
    for (auto row : Value::parse(test::data("browser.json"))) {
        const std::string chain = row["chain"];
        row.erase("chain");
        row["accountExportHex"] = base::hex(phone::account({chain, false})->to_cbor());
        row["origin"] = "https://shop.example:8443";
        all.push_back({chain, std::move(row)});
    }
    return all;
}

TEST(NativeHost, SaysWhatIsWrongAndGoesOn)
{
    const test::Desk desk;
    Extension extension(desk);
    EXPECT_EQ(extension.ask("info")["protocolVersion"], 1);

    struct Case {
        std::string_view method, params, refusal;
    };
    const std::string long_name(65, 'n');
    const std::string named = R"({"name":")" + long_name + R"("})";
    const Case cases[] = {
        {"info", R"({"x":1})", "unknown field `x`, there are no fields"},
        {"Info", "{}", "unsupported native method"},
        {"pairConfirm", R"({"words":"a b"})", "unsupported native method"},
        {"pairQr", named, "invalid pairing name"},
        {"pairStart", R"({"name":"n","device":"12345678-1234-1234-1234-12345678901"})",
         "device must be a peripheral UUID"},
        {"pairStart", R"({"name":"n"})", "pairQr required before pairStart"},
        {"forgetPeer", R"({"peer":"a\nb"})", "invalid peer"},
        {"prepare", "{}", "missing field `accountExportHex`"},
        {"bleSign", R"({"token":"t","peer":"p"})", "no pending preparation"},
        {"scanResponse", R"({"token":"t","frame":"f"})", "no pending preparation"},
        {"importFrame", R"({"frame":"ur:bytes/a"})", "unexpected QR response type"},
        {"importAccount", R"({"cborHex":"0"})", "expected even-length hexadecimal bytes"},
        {"prepareQrSigning", R"({"sourcePath":"/x","proposalId":"y"})",
         "provide proposalId and expectedSha256, or sourcePath"},
        {"prepareQrSigning", R"({"sourcePath":"x"})", "source path must be absolute"},
        {"prepareQrSigning", R"({"sourcePath":"/"})", "source must be a bounded regular file"},
        {"cancelQrSigning", R"({"token":"t"})", "unknown QR signing token"},
        {"listSyncedAccounts", R"({"limit":51})", "catalog page limit must be between 1 and 50"},
        {"hypercore", R"({"op":"show","id":"x"})", "proposal ID must be 32 lowercase hex characters"},
    };
    for (const auto& [method, params, refusal] : cases)
        EXPECT_EQ(extension.ask(method, Value::parse(params)), refusal) << method;

    for (const std::string_view text :
         {R"({"v":2,"id":"1","method":"info","params":{}})", R"({"v":1,"id":"a\u0085","method":"info","params":{}})",
          R"({"v":1,"id":"1","method":"info","params":[]})", R"({"v":1,"id":"\ud800","method":"info","params":{}})",
          "[]", "not JSON"}) {
        extension.host().type(framed(text));
        const auto answer = extension.receive();
        EXPECT_EQ(answer["id"], "") << text;
        EXPECT_EQ(answer["ok"], false) << text;
    }
    EXPECT_EQ(extension.ask("peers")["peers"].size(), 0U);
    EXPECT_EQ(extension.host().finish().status, 0);
}

TEST(NativeHost, AnswersWhatArrivesAtOnceAndEndsWithBrokenFrames)
{
    const test::Desk desk;
    Extension patient(desk);
    for (int i = 0; i < 12; ++i)
        patient.send("info", Value::object());
    for (int i = 1; i <= 12; ++i)
        EXPECT_EQ(patient.receive()["id"], std::to_string(i));

    const std::pair<std::string_view, std::string_view> cases[] = {
        {{"\x01\x00\x10\x00", 4}, "native message size"},
        {{"\x00\x00\x00\x00", 4}, "native message size"},
        {{"\x05\x00", 2}, "unexpected end of file"},
        {{"\x05\x00\x00\x00{", 5}, "unexpected end of file"},
    };
    for (const auto& [input, reason] : cases) {
        const auto ended = test::run("keldo-cli", {"native-host", "--home", desk.home()}, input);
        EXPECT_EQ(ended.status, 1);
        EXPECT_EQ(ended.err, "Error: " + std::string(reason) + "\n");
    }
}

TEST(NativeHost, PairsAPhone)
{
    test::Desk desk;
    Extension extension(desk);
    const auto invite = [&] {
        const auto invitation = extension.ask("pairQr", {{"name", "shop"}});
        for (const std::string frame : invitation["frames"])
            desk.phone().type(frame + "\n");
    };
    invite();
    EXPECT_EQ(extension.ask("pairQr", {{"name", "shop"}}), "pairing invitation already pending");
    const auto start = extension.send("pairStart", {{"name", "my phone"}});
    const auto event = extension.receive();
    EXPECT_EQ(event["id"], start);
    EXPECT_EQ(event["result"]["stage"], "sas");
    EXPECT_EQ(extension.ask("pairConfirm", {{"words", "nonsense"}}),
              "Type the two words from your iPhone. Nothing checked yet.");
    std::istringstream shown(desk.phone().value("words: "));
    const std::vector<std::string> words{std::istream_iterator<std::string>(shown), {}};
    const auto word = [&](int i) { return words.at(event["result"]["positions"][i].get<std::size_t>() - 1); };
    EXPECT_EQ(extension.ask("pairConfirm", {{"words", word(0) + " " + word(1)}}), Value({{"confirmed", true}}));
    const auto paired = extension.receive();
    EXPECT_EQ(paired["id"], start);
    ASSERT_TRUE(paired["ok"]) << paired;
    EXPECT_EQ(paired["result"]["stage"], "paired");
    EXPECT_EQ(extension.ask("peers")["peers"], Value::array({paired["result"]["peer"]}));

    // Another request in place of the words ends the pairing, and the invitation is used up.
    desk.phone().forget();
    invite();
    extension.send("pairStart", {{"name", "my phone"}});
    EXPECT_EQ(extension.receive()["result"]["stage"], "sas");
    EXPECT_EQ(extension.ask("peers"), "expected a separate pairConfirm request");
    EXPECT_EQ(extension.receive()["error"]["message"], "protocol: expected a separate pairConfirm request");
    EXPECT_EQ(extension.ask("pairStart", {{"name", "n"}}), "pairQr required before pairStart");
    EXPECT_EQ(extension.ask("forgetPeer", {{"peer", "my phone"}})["peers"], Value::array());
}

TEST(NativeHost, SignsOverBluetoothAndByCodes)
{
    test::Desk desk;
    ASSERT_EQ(desk.pair({"--name", "phone"}).status, 0);
    desk.restart_phone({"--account", "solana", "--address-only"});
    Extension extension(desk);
    const auto account = extension.ask("receiveAccount", {{"peer", "phone"}})["account"];
    EXPECT_EQ(account["accountExportHex"], asked()[3].params["accountExportHex"]);
    EXPECT_EQ(extension.ask("accountAddress", {{"accountExportHex", account["accountExportHex"]}})["address"],
              account["address"]);

    const auto by_codes = [&](const Value& prepared) {
        desk.phone().forget();
        for (const std::string frame : prepared["frames"])
            desk.phone().type(frame + "\n");
        std::istringstream lines(desk.phone().wait_for("shown: "));
        std::vector<std::string> codes;
        for (std::string line; std::getline(lines, line);)
            if (line.starts_with("code: "))
                codes.push_back(line.substr(6));
        return codes;
    };
    std::vector<std::string> stray;
    for (const auto& [chain, params] : asked()) {
        SCOPED_TRACE(chain + ", " + params["kind"].get<std::string>());
        auto prepared = extension.ask("prepare", params);
        ASSERT_TRUE(prepared.is_object()) << prepared;
        EXPECT_EQ(extension.ask("prepare"), "a signing request is already pending");
        EXPECT_EQ(extension.ask("bleSign", {{"token", "x"}, {"peer", "phone"}}), "unknown signing token");
        const auto signature = extension.ask("bleSign", {{"token", prepared["token"]}, {"peer", "phone"}})["signature"];
        EXPECT_EQ(signature["signatureHex"].get<std::string>().size(), 128U) << signature;

        prepared = extension.ask("prepare", params);
        auto codes = by_codes(prepared);
        codes.insert(codes.begin(), stray.begin(), stray.end()); // somebody else's answer is on the screen first
        stray = codes;
        Value last;
        for (const auto& code : codes)
            last = extension.ask("scanResponse", {{"token", prepared["token"]}, {"frame", code}});
        EXPECT_EQ(last["status"], "complete") << last;
        EXPECT_EQ(last["signature"]["publicKeyHex"], signature["publicKeyHex"]);
    }
}

TEST(NativeHost, HasProposalsAndFilesSignedByCodes)
{
    test::Desk desk;
    const auto psbt = std::filesystem::absolute(TEST_DATA "../../demo/bitcoin.psbt").lexically_normal().string();
    const auto proposed = Value::parse(desk.run({"propose", psbt, "--title", "Rent"}).out);
    Extension extension(desk);
    for (const Value& source :
         {Value{{"sourcePath", psbt}}, Value{{"proposalId", proposed["id"]}, {"expectedSha256", proposed["sha256"]}}}) {
        const auto offer = extension.ask("prepareQrSigning", source);
        ASSERT_TRUE(offer.is_object()) << offer;
        EXPECT_EQ(offer["sha256"], proposed["sha256"]);
        desk.phone().forget();
        for (const std::string frame : offer["frames"])
            desk.phone().type(frame + "\n");
        std::istringstream lines(desk.phone().wait_for("shown: "));
        Value last;
        for (std::string line; std::getline(lines, line);)
            if (line.starts_with("code: "))
                last = extension.ask("receiveQrSigning", {{"token", offer["token"]}, {"frame", line.substr(6)}});
        EXPECT_EQ(last["status"], "complete") << last;
        EXPECT_TRUE(last.contains("rawHex") || last["proposal"]["status"] == "signed") << last;
    }
    EXPECT_EQ(Value::parse(desk.run({"proposals", "show", proposed["id"]}).out)["status"], "signed");
}

// The browser gets no signature but the account's own over what the review showed.
TEST(NativeHost, ChecksEachKindOfSignature)
{
    struct Spoil {
        void operator()(keldo_decode::review::EthereumHash& signs) const { signs.hash[0] ^= 1; }
        void operator()(keldo_decode::review::SolanaMessage& signs) const { signs.message[0] ^= 1; }
        void operator()(keldo_decode::review::Sui& signs) const { signs.intent_digest[0] ^= 1; }
        void operator()(keldo_decode::review::NearTransaction& signs) const { signs.hash[0] ^= 1; }
        void operator()(keldo_decode::review::Nep413& signs) const { signs.hash[0] ^= 1; }
        void operator()(keldo_decode::review::Cosmos& signs) const { signs.sign_bytes[0] ^= 1; }
    };
    for (const auto& [chain, params] : asked()) {
        SCOPED_TRACE(chain + ", " + params["kind"].get<std::string>());
        const auto prepared = Prepared::make(base::json::from_value<Prepare>(Value(params)).value(), 1'800'000'000);
        ASSERT_TRUE(prepared) << prepared.error().line();
        const auto answer = phone::answer(prepared->request.type, prepared->request.body)->message;
        EXPECT_TRUE(prepared->verify(answer)) << prepared->verify(answer).error().line();

        auto other_text = *prepared;
        std::visit(Spoil(), other_text.signs);
        EXPECT_FALSE(other_text.verify(answer));
        auto other_account = *prepared;
        other_account.account.public_key = phone::account({chain == "solana" ? "near" : "solana", false})->public_key;
        EXPECT_FALSE(other_account.verify(answer));
    }
}

TEST(NativeHost, PreparesNothingThatIsUnclear)
{
    const auto requests = asked();
    struct Case {
        std::size_t request;
        std::string_view member;
        Value value;
        std::string_view refusal;
    };
    const Case cases[] = {
        {0, "origin", "HTTPS://a", "expected HTTP(S) site origin"},
        {0, "origin", "https://", "invalid origin"},
        {0, "origin", "https://a/b", "invalid origin"},
        {0, "origin", "https://user@a", "invalid origin"},
        {0, "origin", "https://\u0430", "invalid origin"},
        {0, "chainId", nullptr, "Ethereum transaction requires chainId"},
        {0, "chainId", 2U, "malformed payload: signing request chain id or data type does not match the transaction"},
        {0, "address", "0x1111111111111111111111111111111111111111", "requested address does not match account"},
        {0, "kind", "direct", "unsupported signing kind for chain"},
        {0, "payloadHex", "", "empty signing payload"},
        {0, "payloadHex", "0x02", "expected even-length hexadecimal bytes"},
        {1, "chainId", 110U, "legacy EIP-155 v exceeds one byte"},
        {1, "chainId", 111U, "legacy EIP-155 v exceeds one byte; use EIP-1559"},
        {2, "chainId", 5U, "typed data domain chainId does not match selected network"},
        {3, "chainId", 1U, "Ethereum chain ID on another chain"},
        {4, "nearAccountId", "alice.near", "NEAR metadata on another chain"},
        {5, "nearAccountId", "alicf.near", "NEAR signer account mismatch"},
        {5, "payloadHex", "00", "invalid NEAR transaction version"},
    };
    for (const auto& [request, member, value, refusal] : cases) {
        auto params = requests[request].params;
        params[std::string(member)] = value;
        const auto prepared = Prepared::make(base::json::from_value<Prepare>(std::move(params)).value(), 1'800'000'000);
        EXPECT_EQ(prepared ? "" : prepared.error().message(), refusal) << member;
    }

    // The same key has an address on every chain of its kind.
    auto elsewhere = requests[7].params;
    elsewhere["address"] = "osmo19rl4cm2hmr8afy4kldpxz3fka4jguq0a5m7df8";
    const auto prepared = Prepared::make(base::json::from_value<Prepare>(std::move(elsewhere)).value(), 1'800'000'000);
    EXPECT_TRUE(prepared) << prepared.error().line();
}

} // namespace
