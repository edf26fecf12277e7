/*
 * Tests the host that a browser starts for its extension. Some tests talk to it as a process
 * through length-prefixed messages, one calls dispatch in the test's own process to alter the
 * host's state, and others go straight to Prepared, which checks what is to be signed and then
 * verifies the answer. A signing runs from a prepare call, which returns a token and frames, to
 * the phone and back by Bluetooth or by scanned codes under the same token. The host holds one
 * pending signing at a time, so the order of calls matters throughout.
 */
#include "base/hex.h"
#include "base/json_record.h"
#include "keldo_cli/files.h"
#include "keldo_cli/native_host/host.h"
#include "keldo_wire/account_sync.h"
#include "tests/keldo_cli/extension.h"
#include "tests/phone/sign.h"
#include "tests/phone/wallet.h"
#include "tests/support.h"

#include <algorithm>
#include <chrono>
#include <sstream>
#include <thread>

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <nlohmann/json.hpp>

namespace
{

namespace files = keldo_cli::files;
namespace native_host = keldo_cli::native_host;
namespace qr_signing = native_host::qr_signing;
using keldo_cli::native_host::signing::Prepare;
using keldo_cli::native_host::signing::Prepared;
using keldo_wire::account_sync::AddressSyncRequest;
using keldo_wire::qr::UrType;
using test::Asked;
using test::asked;
using test::Direct;
using test::framed;
using test::Value;

// Resolves the `..` parts into an absolute path, since the host refuses relative ones, and throws
// if the file is missing.
std::string psbt()
{
    return std::filesystem::canonical(TEST_DATA "../../demo/bitcoin.psbt");
}

TEST(NativeHost, SaysWhatIsWrongAndGoesOn)
{
    const test::Desk desk;
    Direct extension(desk);
    // Compared as text, so the order of the members and of the capabilities is fixed as well.
    EXPECT_EQ(extension.ask("info").dump(),
              R"({"protocolVersion":1,"version":"0.1.0","capabilities":["qr","ble","ethereum","cosmos","solana",)"
              R"("near","near-nep413","sui","hypercore"]})");

    struct Case {
        std::string_view method, params, refusal;
    };
    const std::string long_name(65, 'n');
    const std::string named = R"({"name":")" + long_name + R"("})";
    // All cases go to one host with nothing pending, so steps that need an earlier one are refused
    // by naming it: pairStart asks for pairQr, and bleSign finds no preparation. Several inputs
    // miss narrowly: the device lacks one digit in its last group, and a page of 51 is one above
    // the limit.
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

    // None of these is a valid request, so the answer has an empty ID, even where one could have
    // been read, as with version 2.
    for (const std::string_view text :
         {R"({"v":2,"id":"1","method":"info","params":{}})", R"({"v":1,"id":"a\u0085","method":"info","params":{}})",
          R"({"v":1,"id":"1","method":"info","params":[]})", R"({"v":1,"id":"\ud800","method":"info","params":{}})",
          "[]", "not JSON"}) {
        extension.host().type(framed(text));
        const auto answer = extension.receive();
        EXPECT_EQ(answer["id"], "") << text;
        EXPECT_EQ(answer["ok"], false) << text;
    }
    // After all these refusals the same host still answers, and it ends normally when its input
    // does.
    EXPECT_EQ(extension.ask("peers")["peers"].size(), 0U);
    EXPECT_EQ(extension.host().finish().status, 0);
}

TEST(NativeHost, AnswersWhatArrivesAtOnceAndEndsWithBrokenFrames)
{
    const test::Desk desk;
    Direct patient(desk);
    // Twelve requests are sent before the first answer is read. The answers must come in the order
    // of the requests, whose IDs count from 1.
    for (int i = 0; i < 12; ++i)
        patient.send("info", Value::object());
    for (int i = 1; i <= 12; ++i)
        EXPECT_EQ(patient.receive()["id"], std::to_string(i));

    // A message starts with its length in four bytes, lowest first. 01 00 10 00 is 1'048'577, one
    // more than a mebibyte, and is refused by its size alone, as zero is. The third input ends
    // within the length, and the fourth announces five bytes but brings one. The sizes are given
    // because the texts contain zero bytes.
    const std::pair<std::string_view, std::string_view> cases[] = {
        {{"\x01\x00\x10\x00", 4}, "native message size"},
        {{"\x00\x00\x00\x00", 4}, "native message size"},
        {{"\x05\x00", 2}, "unexpected end of file"},
        {{"\x05\x00\x00\x00{", 5}, "unexpected end of file"},
    };
    for (const auto& [input, reason] : cases) {
        // A broken frame leaves no way to find the start of the next one, so the host ends with an
        // error, and each case needs a new process.
        const auto ended = test::run("keldo-cli", {"native-host", "--home", desk.home()}, input);
        EXPECT_EQ(ended.status, 1);
        EXPECT_EQ(ended.err, "Error: " + std::string(reason) + "\n");
    }
}

TEST(NativeHost, LetsOldRequestsGo)
{
    const test::TemporaryFolder folder;
    const keldo_cli::Home home(folder / "home");
    native_host::Frames frames(1);
    native_host::Host host{.home = home, .frames = frames};
    // Gives the error text in place of a result, so both can be compared the same way. Calling
    // dispatch directly lets the test change expiry and deadline without waiting.
    const auto ask = [&](std::string_view method, Value params) {
        const auto result = native_host::dispatch(host, {1, "1", std::string(method), std::move(params)});
        return result ? *result : Value(result.error().message());
    };

    const auto request = asked().front().params;
    const auto token = ask("prepare", request)["token"];
    // A wrong token is refused but leaves the preparation in place, as the following steps show.
    EXPECT_EQ(ask("scanResponse", {{"token", "t"}, {"frame", "f"}}), "unknown signing token");
    // Moves the expiry far into the past. The expired preparation still blocks forgetPeer until a
    // call with its token meets it, reports the expiry once and drops it, so the next call finds
    // none.
    host.prepared->expires_at = 1;
    EXPECT_EQ(ask("forgetPeer", {{"peer", "p"}}), "cannot forget a peer while pairing or signing is pending");
    EXPECT_EQ(ask("scanResponse", {{"token", token}, {"frame", "f"}}), "signing preparation expired");
    EXPECT_EQ(ask("scanResponse", {{"token", token}, {"frame", "f"}}), "no pending preparation");

    // A session prepared at time 1 has long expired, yet it blocks a new signing until
    // receiveQrSigning comes upon it and clears it.
    host.qr_session = qr_signing::Session::prepare(home, {{}, {}, psbt()}, 1).value();
    EXPECT_EQ(ask("prepare", request), "a signing request is already pending");
    EXPECT_EQ(ask("receiveQrSigning", {{"token", "t"}, {"frame", "f"}}), "QR signing expired");
    EXPECT_EQ(ask("receiveQrSigning", {{"token", "t"}, {"frame", "f"}}), "no QR signing pending");

    // Frames that are refused use up the budget too, and it is shared between the import methods:
    // after 8192 frames for importFrame the next one is refused even for importSyncFrame. Calls
    // without frames, such as info, go on working.
    for (int i = 0; i < 8192; ++i)
        ASSERT_EQ(ask("importFrame", {{"frame", "f"}}), "unexpected QR response type");
    EXPECT_EQ(ask("importSyncFrame", {{"frame", "f"}}), "native QR frame budget exhausted");
    EXPECT_EQ(ask("info", Value::object())["protocolVersion"], 1);
    host.deadline = native_host::Clock::now();
    EXPECT_EQ(ask("info", Value::object()), "native job expired");
}

// The browser kills what still runs two seconds after it has closed its end.
TEST(NativeHost, EndsAtOnceWhateverRuns)
{
    test::Desk desk;
    ASSERT_EQ(desk.pair({"--name", "phone"}).status, 0);
    // A companion that runs for a minute and says nothing. The exec makes the sleep the companion
    // itself, not a child that could outlive it.
    test::fill(desk / "silent", "#!/bin/sh\nexec sleep 60\n", 0700);
    test::Program exchange("/usr/bin/python3", {TEST_DATA "exchange.py", desk / ""});
    test::fill(desk / "userToMultiSigSigners", "stall");
    const test::Program::Environment environment = {{"KELDO_MAC_HELPER", desk / "silent"},
                                                    {"https_proxy", "http://127.0.0.1:" + exchange.value("port: ")},
                                                    {"CURL_CA_BUNDLE", desk / "ca.pem"},
                                                    {"no_proxy", ""}};
    const auto addresses = phone::answer(UrType::KeldoAddressSyncRequest, AddressSyncRequest::to_cbor())->message.body;
    // The accounts are synced once while the catalog is free, which proves the request valid. The
    // same call must then fail in the loop because of the lock alone.
    ASSERT_EQ(Direct(desk).ask("syncAccounts", {{"cborHex", base::hex(addresses)}})["status"], "complete");
    // The lock stays held by the test until its end, so the host finds the catalog busy.
    const auto catalog = files::open_lock(desk.home() + "/accounts.lock").value();
    ASSERT_TRUE(files::lock(catalog));

    struct Case {
        std::string_view method;
        Value params;
        std::string_view ending;
    };
    // Each case waits for something else: the silent companion, the stalling exchange, and the
    // lock on the catalog. None of them ends by itself in time, so the host has to break off the
    // wait.
    const Case cases[] = {
        {"receiveAccount", {{"peer", "phone"}}, "native helper job cancelled"},
        {"hypercore",
         {{"op", "discover"}, {"network", "mainnet"}, {"address", "0x" + std::string(40, '1')}},
         "native job cancelled"},
        {"syncAccounts", {{"cborHex", base::hex(addresses)}}, "address catalog is busy in another process"},
    };
    for (const auto& [method, params, ending] : cases) {
        Direct extension(desk, environment);
        // An answer to info shows that the host is up, so the pause below is spent on the job and
        // not on starting.
        extension.ask("info");
        extension.send(method, params);
        std::this_thread::sleep_for(std::chrono::milliseconds(500)); // so that it runs
        const auto closed = std::chrono::steady_clock::now();
        const auto ended = extension.host().finish();
        EXPECT_LT(std::chrono::steady_clock::now() - closed, std::chrono::seconds(4)) << method; // on a busy machine
        EXPECT_EQ(ended.status, 0);
        // The host doesn't just vanish: the cancelled job still gets an answer that names what was
        // broken off.
        EXPECT_THAT(ended.out, testing::HasSubstr(ending)) << method;
    }

    // An extension that goes on asking while something runs gets no answers to that.
    Direct flood(desk, environment);
    // Sends the long job under ID 1 and six requests behind it. The first five get answers saying
    // that they were cancelled, and nothing comes for the last two.
    for (int i = 0; i < 7; ++i)
        flood.send(i == 0 ? "receiveAccount" : "info", i == 0 ? Value{{"peer", "phone"}} : Value::object());
    EXPECT_EQ(flood.receive()["error"]["message"], "I/O: native helper job cancelled");
    for (int i = 2; i <= 5; ++i)
        EXPECT_EQ(flood.receive()["error"]["message"], "native job cancelled");
    EXPECT_EQ(flood.host().finish().out, "");
}

// When a browser starts the host, nobody reads what the companion writes to the error output.
TEST(NativeHost, SaysWhyThePhoneIsOutOfReach)
{
    test::Desk desk;
    ASSERT_EQ(desk.pair({"--name", "phone"}).status, 0);
    // Writes two lines and fails. The answer takes over the last one only, and the host's own
    // error output stays empty.
    test::fill(desk / "failing", "#!/bin/sh\nprintf 'scanning\\nBluetooth is powered off\\n' >&2\nexit 1\n", 0700);
    Direct extension(desk, {{"KELDO_MAC_HELPER", desk / "failing"}});
    EXPECT_EQ(extension.ask("receiveAccount", {{"peer", "phone"}}),
              "I/O: the desktop companion ended before it reached Keldo: Bluetooth is powered off");
    EXPECT_EQ(extension.host().finish().err, "");
}

TEST(NativeHost, PairsAPhone)
{
    test::Desk desk;
    Direct extension(desk);
    // Shows the invitation to the phone by typing its frames one to a line, as if they had been
    // scanned.
    const auto invite = [&] {
        const auto invitation = extension.ask("pairQr", {{"name", "shop"}});
        for (const std::string frame : invitation["frames"])
            desk.phone().type(frame + "\n");
    };
    invite();
    EXPECT_EQ(extension.ask("pairQr", {{"name", "shop"}}), "pairing invitation already pending");
    // Sent without waiting, because pairStart is answered twice under one ID: first with the
    // positions of the words to compare, and after the confirmation with the paired phone.
    const auto start = extension.send("pairStart", {{"name", "my phone"}});
    const auto event = extension.receive();
    EXPECT_EQ(event["id"], start);
    EXPECT_EQ(event["result"]["stage"], "sas");
    // Words that can't be right cost nothing. The host asks for a retry and the same pairing goes
    // on.
    extension.send("pairConfirm", {{"words", "nonsense"}});
    EXPECT_EQ(extension.receive()["error"],
              Value({{"code", "SAS_RETRY"}, {"message", "Type the two words from your iPhone. Nothing checked yet."}}));
    const auto words = test::right_words(desk, event["result"]["positions"]);
    // The confirmation gets its own answer before the second one to pairStart arrives.
    EXPECT_EQ(extension.ask("pairConfirm", {{"words", words}}), Value({{"confirmed", true}}));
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
    // The intruding request is refused under its own ID, and then pairStart fails too. The spent
    // invitation can't be used again, so pairing has to begin anew with pairQr.
    EXPECT_EQ(extension.ask("peers"), "expected a separate pairConfirm request");
    EXPECT_EQ(extension.receive()["error"]["message"], "protocol: expected a separate pairConfirm request");
    EXPECT_EQ(extension.ask("pairStart", {{"name", "n"}}), "pairQr required before pairStart");
    // The phone from the first pairing was still there, as the failed second attempt didn't remove
    // it.
    EXPECT_EQ(extension.ask("forgetPeer", {{"peer", "my phone"}})["peers"], Value::array());
}

TEST(NativeHost, SignsOverBluetoothAndByCodes)
{
    test::Desk desk;
    ASSERT_EQ(desk.pair({"--name", "phone"}).status, 0);
    desk.restart_phone({"--account", "solana", "--address-only"});
    Direct extension(desk);
    const auto account = extension.ask("receiveAccount", {{"peer", "phone"}})["account"];
    // Relies on the fourth sample being the one made with the phone's Solana account, so the order
    // of the samples matters here.
    EXPECT_EQ(account["accountExportHex"], asked()[3].params["accountExportHex"]);
    EXPECT_EQ(extension.ask("accountAddress", {{"accountExportHex", account["accountExportHex"]}})["address"],
              account["address"]);

    // Types the frames into the phone, waits until it has shown its answer, and collects the
    // codes. The label `code: ` is six characters long and is cut off.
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
    for (const auto& [name, chain, params] : asked()) {
        SCOPED_TRACE(name);
        auto prepared = extension.ask("prepare", params);
        ASSERT_TRUE(prepared.is_object()) << prepared;
        // A pending request is noticed before the parameters are even read, since this call has
        // none. Neither it nor the wrong token below disturbs the preparation, which is then used
        // with the right one.
        EXPECT_EQ(extension.ask("prepare"), "a signing request is already pending");
        EXPECT_EQ(extension.ask("bleSign", {{"token", "x"}, {"peer", "phone"}}), "unknown signing token");
        const auto signature = extension.ask("bleSign", {{"token", prepared["token"]}, {"peer", "phone"}})["signature"];
        // 128 hexadecimal digits are the 64 bytes of the signature proper. A recovery ID isn't
        // part of them.
        EXPECT_EQ(signature["signatureHex"].get<std::string>().size(), 128U) << signature;

        // Signing over Bluetooth has used up the first preparation, so the same parameters can be
        // prepared again, with a new token.
        prepared = extension.ask("prepare", params);
        auto codes = by_codes(prepared);
        codes.insert(codes.begin(), stray.begin(), stray.end()); // somebody else's answer is on the screen first
        // The codes pile up from round to round, so each later request has to pass over the
        // answers to all earlier ones before its own arrives.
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
    Direct extension(desk);
    const auto propose = [&] { return Value::parse(desk.run({"propose", psbt(), "--title", "Rent"}).out); };
    const auto prepare = [&](const Value& proposed) {
        return extension.ask("prepareQrSigning",
                             {{"proposalId", proposed["id"]}, {"expectedSha256", proposed["sha256"]}});
    };
    // Scans every code the phone shows and judges the last reply, since an answer may be spread
    // over several codes.
    const auto scan_answer = [&](const Value& offer) {
        desk.phone().forget();
        for (const std::string frame : offer["frames"])
            desk.phone().type(frame + "\n");
        std::istringstream lines(desk.phone().wait_for("shown: "));
        Value last;
        for (std::string line; std::getline(lines, line);)
            if (line.starts_with("code: "))
                last = extension.ask("receiveQrSigning", {{"token", offer["token"]}, {"frame", line.substr(6)}});
        EXPECT_EQ(last["status"], "complete") << last;
        return last;
    };

    const auto proposed = propose();
    const auto offer = extension.ask("prepareQrSigning", {{"sourcePath", psbt()}});
    // The same bytes give the same hash, whether they come from a path or from the inbox.
    EXPECT_EQ(offer["sha256"], proposed["sha256"]);
    const auto file = scan_answer(offer);
    const auto answered = scan_answer(prepare(proposed));
    EXPECT_EQ(answered["proposal"]["status"], "signed");
    // Both ways end in the same signed bytes. For a path they come back directly, for a proposal
    // within its record.
    EXPECT_EQ(answered["proposal"]["result"]["raw_hex"], file["rawHex"]);
    EXPECT_EQ(Value::parse(desk.run({"proposals", "show", proposed["id"]}).out), answered["proposal"]);

    // An answer that can't be stored is returned all the same, so that nobody has to sign twice.
    const auto other = propose();
    const auto other_offer = prepare(other);
    // A stray file in the proposal's folder, put there after the request was prepared, keeps the
    // result from being stored.
    test::fill(desk.home() + "/proposals/" + other["id"].get<std::string>() + "/terminal", "in the way");
    const auto unrecorded = scan_answer(other_offer);
    EXPECT_EQ(unrecorded["proposal"]["result"]["raw_hex"], file["rawHex"]);
    EXPECT_TRUE(unrecorded["unrecorded"].is_string()) << unrecorded;
}

std::string replaced(std::string text, std::string_view from, std::string_view to)
{
    // Goes on behind the inserted text, so a replacement that contains the searched text can't
    // loop for ever. An empty search text changes nothing, which the callers below use to leave an
    // answer as it is.
    for (auto at = text.find(from); !from.empty() && at != std::string::npos; at = text.find(from, at + to.size()))
        text.replace(at, from.size(), to);
    return text;
}

// The request of a Sui account once more, as an account on the other curve makes it.
Asked on_p256(Asked asked)
{
    // Starts from the chain's usual account and then replaces path, key, scheme and address
    // together, since they have to agree with each other.
    auto account = phone::account({asked.chain, false}).value();
    const auto address = account.value.substr(2);
    account.path = "m/74'/784'/0'/0/0";
    const auto key = phone::wallet::p256_key(phone::wallet::path(account.path)).value();
    account.public_key = base::copy(key.public_key);
    account.key_scheme = "secp256r1";
    account.value = "0x" + base::hex(phone::wallet::sui_address(key, 2));
    asked.params["accountExportHex"] = base::hex(account.to_cbor());
    // The sender's address also stands inside the transaction, without its `0x`. If it stayed, the
    // payload would belong to another account than the one that asks.
    asked.params["payloadHex"] = replaced(asked.params["payloadHex"], address, account.value.substr(2));
    return asked;
}

// The same signature with the other value of s that is valid for its key and message.
std::string other_s(std::string_view scheme, const std::string& signature_hex)
{
    struct Curve {
        std::string_view scheme, order;
        int sign; // of s, which is added to the order
    };
    // For ECDSA the twin of s is the order minus s. For Ed25519 it is s plus the order, which
    // still fits into 32 bytes and which a check that reduces s first would accept.
    constexpr Curve curves[] = {
        {"secp256k1", "fffffffffffffffffffffffffffffffebaaedce6af48a03bbfd25e8cd0364141", -1},
        {"secp256r1", "ffffffff00000000ffffffffffffffffbce6faada7179e84f3b9cac2fc632551", -1},
        {"ed25519", "1000000000000000000000000000000014def9dea2f79cd65812631a5cf5d3ed", 1},
    };
    const auto* const curve = std::ranges::find(curves, scheme, &Curve::scheme);
    const auto order = test::unhex(curve->order);
    // The first 64 digits are the other half of the signature and stay as they are.
    auto s = test::unhex(signature_hex.substr(64));
    int carry = 0;
    // The carry may be negative and then works as a borrow. With the order's lowest byte 0x41 and
    // an s byte of 0x42 it becomes -1: the byte is stored as 0xff, and the shift keeps -1 for the
    // next byte.
    for (std::size_t i = 0; i < s.size(); ++i, carry >>= 8) { // from the lowest byte
        // Ed25519 stores s with its lowest byte first, the other two with the highest first. The
        // orders above are all written with the highest first.
        auto& byte = s[scheme == "ed25519" ? i : s.size() - 1 - i];
        carry += order[s.size() - 1 - i] + curve->sign * byte;
        byte = static_cast<std::uint8_t>(carry);
    }
    return signature_hex.substr(0, 64) + base::hex(s);
}

// Takes a key from another path but on the same curve, so that it is well formed and can only fail
// by not matching.
base::Bytes key_of_somebody_else(std::string_view scheme)
{
    const auto path = phone::wallet::path("m/1'");
    if (scheme == "ed25519")
        return base::copy(phone::wallet::ed25519_key(path)->ed25519());
    const auto key = scheme == "secp256r1" ? phone::wallet::p256_key(path) : phone::wallet::secp256k1_key(path);
    return base::copy(key->public_key);
}

// Has the phone's code answer within this process, so no simulated phone has to be started.
keldo_wire::qr::UrMessage answer_of(const Prepared& prepared)
{
    const auto& [type, body] = prepared.request.message();
    return phone::answer(type, body)->message;
}

// The browser only gets a signature by the account itself, over what the review showed, and in its one canonical form.
TEST(NativeHost, ChecksEachKindOfSignature)
{
    // Flips one bit of what the signature has to cover, as if the review had shown something else.
    // Each alternative needs its overload here, or the visit below doesn't compile.
    struct Spoil {
        void operator()(keldo_decode::review::EthereumHash& signs) const { signs.hash[0] ^= 1; }
        void operator()(keldo_decode::review::SolanaMessage& signs) const { signs.message[0] ^= 1; }
        void operator()(keldo_decode::review::Sui& signs) const { signs.intent_digest[0] ^= 1; }
        void operator()(keldo_decode::review::NearTransaction& signs) const { signs.hash[0] ^= 1; }
        void operator()(keldo_decode::review::Nep413& signs) const { signs.hash[0] ^= 1; }
        void operator()(keldo_decode::review::Cosmos& signs) const { signs.sign_bytes[0] ^= 1; }
    };
    auto requests = asked();
    requests.push_back(on_p256(asked("Sui transfer")));
    for (const auto& [name, chain, params] : requests) {
        SCOPED_TRACE(name);
        const auto prepared = Prepared::make(base::json::from_value<Prepare>(Value(params)).value(), 1'800'000'000);
        ASSERT_TRUE(prepared) << prepared.error().line();
        const auto answer = answer_of(*prepared);
        // The untouched answer has to verify first, so that the later refusals can be put down to
        // the one change made.
        const auto signature = prepared->verify(answer);
        ASSERT_TRUE(signature) << signature.error().line();
        // Checks a changed copy of the answer. Without the two texts the answer stays the same,
        // and it is the asker that differs.
        const auto refusal = [&](const Prepared& asker, const std::string& from = "", const std::string& to = "") {
            auto changed = answer;
            changed.body = test::unhex(replaced(base::hex(answer.body), from, to));
            const auto verified = asker.verify(changed);
            return verified ? "" : verified.error().message();
        };
        // Where the key is recovered from the signature, a wrong message yields some other key
        // instead of a failed check, hence the two possible texts.
        const auto not_signed =
            testing::AnyOf(testing::HasSubstr("signature does not verify"), testing::HasSubstr("signer mismatch"));

        auto other_text = *prepared;
        std::visit(Spoil(), other_text.signs);
        EXPECT_THAT(refusal(other_text), not_signed);

        const auto& account = prepared->account;
        // The key is exchanged both in the request and wherever the answer repeats it. Comparing
        // the two keys would find nothing, so the signature itself has to give it away.
        auto other_key = *prepared;
        other_key.account.public_key = key_of_somebody_else(account.key_scheme);
        EXPECT_THAT(refusal(other_key, base::hex(account.public_key), base::hex(other_key.account.public_key)),
                    not_signed);

        const std::string own = (*signature)["signatureHex"];
        auto from = own, to = other_s(account.key_scheme, own);
        // The other s belongs to the mirrored point, so the recovery ID turns from 0 to 1 or back.
        // With a base of 27 and ID 0 the appended byte goes from 1b to 1c. Without this the
        // refusal could come from a wrong signer and not from s.
        if (signature->contains("recoveryId")) {
            const int id = (*signature)["recoveryId"];
            from += fmt::format("{:02x}", prepared->recovery_base + id);
            to += fmt::format("{:02x}", prepared->recovery_base + 1 - id);
        }
        // For the ECDSA curves the refusal names the high s. For Ed25519 the signature simply
        // doesn't verify.
        EXPECT_THAT(refusal(*prepared, from, to),
                    testing::EndsWith(account.key_scheme == "ed25519" ? "signature does not verify"
                                                                      : "noncanonical high-S signature"));
    }
}

// Extensions show these messages to their users, and may compare them.
TEST(NativeHost, SaysInItsOwnWordsWhatIsWrongWithASignature)
{
    const auto prepared = [](std::string_view name) {
        return Prepared::make(base::json::from_value<Prepare>(Value(asked(name).params)).value(), 1'800'000'000)
            .value();
    };
    const auto refusal = [](const Prepared& asker, const keldo_wire::qr::UrMessage& answer) {
        const auto verified = asker.verify(answer);
        return verified ? "" : verified.error().message();
    };
    auto payment = prepared("Ethereum payment");
    auto answer = answer_of(payment);
    // The last byte is the recovery value, 0 or 1 for this transaction. Flipping its second bit
    // makes 0 into 2, which no such transaction allows.
    answer.body.back() ^= 2;
    EXPECT_EQ(refusal(payment, answer), "Ethereum recovery value does not match transaction semantics");
    // Together the two changes flip just the lowest bit: 0 went to 2 and now becomes 1. That value
    // is allowed but recovers another key.
    answer.body.back() ^= 3;
    EXPECT_EQ(refusal(payment, answer), "Ethereum recovered signer mismatch");

    const auto transfer = prepared("NEAR transfer");
    // The request ID in the answer is the right one and the number of signatures is refused before
    // their content matters, so zero bytes will do.
    const keldo_wire::cbor::Array twice(2, base::Bytes(64));
    const auto request_id = transfer.request.asked().request_id;
    EXPECT_EQ(refusal(transfer, {UrType::NearSignature, keldo_wire::urtypes::Writer()
                                                            .put(1, keldo_wire::urtypes::uuid_value(request_id))
                                                            .put(2, keldo_wire::cbor::Value(twice))
                                                            .encode()}),
              "expected exactly one signature");
}

TEST(NativeHost, PreparesNothingThatIsUnclear)
{
    struct Case {
        std::string_view request;
        std::string_view member;
        Value value;
        std::string_view refusal;
    };
    // Each case takes a valid sample and changes one member. A legacy signature carries twice the
    // chain ID plus 35 or 36: chain 110 gives 255 or 256, so one of the two no longer fits a byte,
    // and chain 111 gives 257 or 258, so neither does. The origin with U+0430 uses a Cyrillic
    // letter that looks like a Latin a.
    const Case cases[] = {
        {"Ethereum payment", "origin", "HTTPS://a", "expected HTTP(S) site origin"},
        {"Ethereum payment", "origin", "https://", "invalid origin"},
        {"Ethereum payment", "origin", "https://a/b", "invalid origin"},
        {"Ethereum payment", "origin", "https://user@a", "invalid origin"},
        {"Ethereum payment", "origin", "https://\u0430", "invalid origin"},
        {"Ethereum payment", "chainId", nullptr, "Ethereum transaction requires chainId"},
        {"Ethereum payment", "chainId", 2U,
         "malformed payload: signing request chain id or data type does not match the transaction"},
        {"Ethereum payment", "address", "0x1111111111111111111111111111111111111111",
         "requested address does not match account"},
        {"Ethereum payment", "kind", "direct", "unsupported signing kind for chain"},
        {"Ethereum payment", "payloadHex", "", "empty signing payload"},
        {"Ethereum payment", "payloadHex", "0x02", "expected even-length hexadecimal bytes"},
        {"Ethereum legacy payment", "chainId", 110U, "legacy EIP-155 v exceeds one byte"},
        {"Ethereum legacy payment", "chainId", 111U, "legacy EIP-155 v exceeds one byte; use EIP-1559"},
        {"Ethereum typed data", "chainId", 5U, "typed data domain chainId does not match selected network"},
        {"Ethereum typed data", "chainId", nullptr, "typed data domain chainId does not match selected network"},
        {"Solana transfer", "chainId", 1U, "Ethereum chain ID on another chain"},
        {"Sui transfer", "nearAccountId", "alice.near", "NEAR metadata on another chain"},
        {"NEAR transfer", "nearAccountId", "alicf.near", "NEAR signer account mismatch"},
        {"NEAR transfer", "payloadHex", "00", "invalid NEAR transaction version"},
    };
    for (const auto& [request, member, value, refusal] : cases) {
        auto params = asked(request).params;
        params[std::string(member)] = value;
        // Reading the parameters has to succeed, so what is compared is a refusal by make, which
        // judges how the members fit together.
        const auto prepared = Prepared::make(base::json::from_value<Prepare>(std::move(params)).value(), 1'800'000'000);
        EXPECT_EQ(prepared ? "" : prepared.error().message(), refusal) << member;
    }

    // The same key has an address on every chain of its kind.
    auto elsewhere = asked("Cosmos direct").params;
    // Only the address is exchanged, while key and payload stay those of the sample. The host
    // therefore can't insist on the one address that came with the account.
    elsewhere["address"] = "osmo19rl4cm2hmr8afy4kldpxz3fka4jguq0a5m7df8";
    const auto prepared = Prepared::make(base::json::from_value<Prepare>(std::move(elsewhere)).value(), 1'800'000'000);
    EXPECT_TRUE(prepared) << prepared.error().line();
}

} // namespace
