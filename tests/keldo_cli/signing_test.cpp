/*
 * Drives keldo-cli from outside, as a user would, and compares its status, stdout and stderr with
 * what is expected. The signing tests share a fixture that pairs a desk with a phone under the
 * name alice; its helpers write a payload into the desk's folder and have it signed over TCP. The
 * QR tests need no phone: they start the program in a temporary folder, feed it codes through
 * stdin or a terminal, and collect the codes it prints. Answers are judged against recorded ones,
 * or by the separate program check-answer.
 */
#include "base/descriptor.h"
#include "base/hex.h"
#include "base/text.h"
#include "keldo_cli/payload/compact_size.h"
#include "keldo_cli/payload/response.h"
#include "keldo_wire/qr.h"
#include "keldo_wire/urtypes/zcash.h"
#include "tests/keldo_cli/desk.h"
#include "tests/support.h"

#include <cstdlib>

#include <fcntl.h>
#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <nlohmann/json.hpp>

namespace payload = keldo_cli::payload;
using keldo_wire::qr::UrMessage;
using keldo_wire::qr::UrType;
using testing::EndsWith;
using testing::HasSubstr;
using testing::StartsWith;

namespace
{

// Begins like a PCZT but cannot be read as one. `sign` refuses these 21 bytes, while `qr receive`
// still has to show them.
const std::string pczt = "PCZT and what follows";
const std::string pczt_text = "zcash-pczt: 21 bytes\n";
const std::string pczt_hex = "hex: " + base::hex(base::bytes_of(pczt)) + "\n";

// GoogleTest makes a new fixture for each test, so every test starts with its own desk and a fresh
// pairing.
struct Signing : testing::Test {
    // A fatal assertion cannot leave a constructor, so a failed pairing is thrown. The test body
    // then never runs, and the failure carries what the program said.
    Signing()
    {
        const auto paired = desk.pair({"--name", "alice"});
        if (paired.status != 0)
            throw std::runtime_error(paired.err);
    }

    // A second call with the same name replaces the file, so a loop can reuse one name as long as
    // the earlier payload is no longer needed.
    std::string file(std::string_view name, std::string_view content) const
    {
        test::fill(desk / name, content);
        return (desk / name).string();
    }

    test::Finished sign(const std::string& payload, std::vector<std::string> options = {}) const
    {
        // The command and its payload have to come before the test's own options, hence the
        // insertion at the front of the copied list.
        options.insert(options.begin(), {"sign", payload, "--session", "alice", "--tcp", desk.address()});
        return desk.run(options);
    }

    test::Desk desk;
};

// The answers were made by other wallets, with the keys that the phone has.
TEST_F(Signing, BringsBackTheRightSignatureForEveryChain)
{
    // Each row holds a request and its answer in hex, together with their UR types.
    for (const auto& row : nlohmann::json::parse(test::data("../../keldo_wire/data/phone.json"))) {
        const auto text = [&](const char* name) { return row[name].get<std::string>(); };
        SCOPED_TRACE(text("name"));
        const auto request = test::unhex(text("request"));
        // The payload is bare CBOR, which does not say what it is, so the type must be given along
        // with --cbor.
        const auto signed_by_phone =
            sign(file("request", base::text_of(request)), {"--cbor", "--ur-type", text("type")});
        EXPECT_EQ(signed_by_phone.status, 0) << signed_by_phone.err;
        EXPECT_THAT(signed_by_phone.err, StartsWith(fmt::format("sending {} to alice (", text("type"))));
        // The recorded answer goes through the program's own parser and description, so the test
        // compares the answer's content without repeating the wording. It passes only if the phone
        // signs the same request the same way each time.
        const UrMessage answer{UrType::from_str(text("answerType")).value(), test::unhex(text("answer"))};
        EXPECT_EQ(signed_by_phone.out, payload::describe(payload::parse_response(answer).value()).text + "\n");
    }
}

// The coordinator checks the signature itself.
TEST_F(Signing, BringsBackAHyperCoreSignature)
{
    const auto request = file("request.json", R"({
        "version": 1, "request_id": "000102030405060708090a0b0c0d0e0f", "network": "mainnet", "role": "conversion",
        "signer": "0x9858effd232b4033e47d90003d41ec34ecaeda94", "path": "m/44'/60'/0'/0/0", "multisig": null,
        "leader": null, "action": {"type": "convertToMultiSigUser", "signatureChainId": "0x66eee",
            "hyperliquidChain": "Mainnet", "nonce": 1700000000000,
            "signers": "{\"authorizedUsers\": [\"0x2b5ad5c4795c026514f8317c7a215e218dccd6cf\"], \"threshold\": 1}"},
        "nonce": 1700000000000, "vault_address": null, "expires_after": null, "signatures": []})");
    const auto out = (desk / "answer.json").string();
    // The request is JSON text, so there is a --ur-type here but no --cbor.
    const auto answered = sign(request, {"--ur-type", "keldo-hypercore-request", "--out", out});
    // The answer must carry the request_id that was asked with. The rest of it is left uncompared.
    EXPECT_THAT(answered.out, StartsWith(R"({"version":1,"request_id":"000102030405060708090a0b0c0d0e0f")"))
        << answered.err;
    // The file gets the same JSON as stdout, but without the final newline.
    EXPECT_EQ(test::content(out) + "\n", answered.out);
}

// A transaction for the phone, and the answer that it gives.
std::pair<std::string, std::string> zcash_transaction()
{
    const auto rows = nlohmann::json::parse(test::data("pczt.json"));
    // The data must contain a row of this name, because the result is used without a check.
    const auto row = std::ranges::find(rows, "for the test phone", [](const auto& each) { return each["name"]; });
    const auto text = [&](const char* name) {
        return std::string(base::text_of(test::unhex((*row)[name].template get<std::string>())));
    };
    return {text("request"), text("answer")};
}

// A transaction without --out is printed as hex. With --out the hex is left out: stdout has just
// the size line, and stderr ends with the path.
TEST_F(Signing, SavesATransactionThatCameBack)
{
    const auto [request, answer] = zcash_transaction();
    const auto payload = file("payload", request);
    const auto size = fmt::format("zcash-pczt: {} bytes\n", answer.size());
    EXPECT_EQ(sign(payload).out, size + "hex: " + base::hex(base::bytes_of(answer)) + "\n");

    // The file is compared as a whole afterwards, so nothing of this older content may remain.
    const auto out = file("out", "something older and longer than the transaction");
    // Relative targets are resolved from the folder of the link. The first link leads to a file
    // that exists, the second to one that saving has to create.
    std::filesystem::create_symlink("out", desk / "link");
    std::filesystem::create_symlink("later", desk / "link to a new file");
    // The last path contains an escape and a newline. It must be used as it stands for the file,
    // but neutralized where it is printed.
    for (const auto& path :
         {out, (desk / "link").string(), (desk / "link to a new file").string(), (desk / "new\x1b\n").string()}) {
        const auto saved = sign(payload, {"--out", path});
        EXPECT_EQ(saved.out, size);
        EXPECT_THAT(saved.err, EndsWith("wrote " + base::neutralize(path) + "\n"));
        EXPECT_EQ(test::content(path), answer);
    }
    // Saving has to write through a link: the link stays, and its target gets the content.
    EXPECT_TRUE(std::filesystem::is_symlink(desk / "link"));
    EXPECT_EQ(test::content(desk / "later"), answer);
    // test::fill made the file with mode 0600, and replacing the content must not open it to
    // others.
    EXPECT_EQ(std::filesystem::status(out).permissions(), std::filesystem::perms(0600)) << "as it was before";

    // An Ethereum request brings back a signature and no transaction. The option then has nothing
    // to save, so the program says so, prints the signature and creates no file.
    const auto transaction =
        file("transaction", "0x02e10107021e82520894111111111111111111111111111111111111111182303980c0");
    const auto signature = sign(transaction, {"--chain-id", "1", "--out", (desk / "signature").string()});
    EXPECT_THAT(signature.out, StartsWith("eth-signature\nrequest-id: "));
    EXPECT_THAT(signature.err, EndsWith("--out ignored: the response is a signature (printed above)\n"));
    EXPECT_FALSE(std::filesystem::exists(desk / "signature"));
}

// check-answer is given a chain name, the request file and a file with the command's output. It
// sees neither the session nor the phone, so its verdict rests on those two files.
TEST_F(Signing, IsConfirmedByAProgramThatKnowsOnlyWhatWasAskedAndAnswered)
{
    const std::string payment = "0x02e10107021e82520894111111111111111111111111111111111111111182303980c0\n";
    // Cuts off "0x" in front and the newline at the end, 3 characters in all. Of the 73 characters
    // 70 hex digits remain, which are 35 bytes.
    const auto bytes = test::unhex(payment.substr(2, payment.size() - 3));
    const auto asked = file("payment.hex", payment), psbt = file("psbt", "psbt\xff");
    // This is the real output of a signing run, whereas the legacy transaction below is checked
    // against a signature written out here.
    const auto answer = file("answer", sign(asked, {"--chain-id", "1"}).out);
    const auto legacy = file("legacy", "de078082520894111111111111111111111111111111111111111182303980");
    const auto legacy_answer =
        file("legacy answer", "signature[0]: 4fe87b0fbb7540df48a0cb5b2b5c866ba0dfdc9dcedcb83944ffca784fcb1c80"
                              "1349a8fe392d6843c04c230d7f6edb7db65df2bbfe885c69754df12f4d3c23721b\n");
    // The same payment is accepted as hex text and as raw bytes. The recorded signature has 65
    // bytes; "short" has 1, and "long" has 132 digits, or 66 bytes, to be just over. Passing a
    // request as its own answer shows what is said when no signature is there.
    const std::tuple<std::string, std::string, std::string, std::string> cases[] = {
        {"ethereum", asked, answer, "Checked: 0x9858effd232b4033e47d90003d41ec34ecaeda94 signed exactly this"},
        {"ethereum", file("payment", base::text_of(bytes)), answer, "Checked: 0x9858effd232b4033e47d90003d41ec34ec"},
        {"ethereum", legacy, legacy_answer, "Checked: 0x9858effd232b4033e47d90003d41ec34ecaeda94 signed exactly this"},
        {"ethereum", psbt, answer, "check-answer: this is no transaction that can be read: "},
        {"ethereum", asked, asked, "check-answer: there is no signature in the output\n"},
        {"ethereum", asked, file("short", "signature[0]: 00"), "check-answer: this is no signature of an Ethereum"},
        {"ethereum", asked, file("long", "signature[0]: " + std::string(132, '1')),
         "check-answer: this is no signature"},
        {"bitcoin", psbt, psbt, "check-answer: the PSBT is cut off or damaged\n"},
        {"bitcoin", asked, asked, "check-answer: this is no PSBT\n"},
    };
    for (const auto& [chain, request, response, words] : cases) {
        const auto checked = test::run("check-answer", {chain, request, response});
        // Some rows expect a verdict and others a complaint, so both streams are searched.
        EXPECT_THAT(checked.out + checked.err, HasSubstr(words));
    }
}

// These commands leave out --tcp on purpose. Any refusal other than "choose a link" therefore
// shows that its check comes before a link is even looked for.
TEST_F(Signing, SaysWhatIsWrongBeforeThePhoneIsAsked)
{
    const auto payload = file("payload", zcash_transaction().first);
    const auto unreadable = file("unreadable", pczt);
    // 5 MiB and 4 bytes: over the 4 MiB for a request but under the 16 MiB for a file, so that the
    // request's limit is the one that answers.
    const auto large = file("large", "psbt" + std::string(5 << 20, '\xff'));
    const auto folder = desk.home();
    // Where a row has two mistakes, the order of the checks matters: with six digits for --xfp and
    // an unknown --ur-type, it is --xfp that must be named.
    const struct {
        std::vector<std::string> arguments;
        std::string refusal;
    } cases[] = {
        {{"sign", payload, "--session", "bob"}, "bob"},
        {{"sign", payload, "--session", "alice"}, "choose a link: --tcp HOST:PORT (development) or --ble"},
        {{"sign", large, "--session", "alice"}, "the request is too large: Keldo takes 4 MiB at the most"},
        {{"sign", payload, "--session", "alice", "--out", ""}, " is not a regular file (choose another --out)"},
        {{"sign", payload, "--session", "alice", "--out", folder},
         folder + " is not a regular file (choose another --out)"},
        {{"sign", payload, "--session", "alice", "--out", (desk / "nowhere/out").string()},
         "nowhere/out\n\nCaused by:\n    No such file or directory"},
        {{"sign", (desk / "none").string(), "--session", "alice"},
         "reading " + (desk / "none").string() + "\n\nCaused by:\n    No such file or directory"},
        {{"sign", folder, "--session", "alice"}, "the payload must be a regular file of at most 16 MiB"},
        {{"sign", payload, "--session", "alice", "--xfp", "abcdef", "--ur-type", "none"}, "--xfp: 8 hex digits"},
        {{"sign", payload, "--session", "alice", "--ur-type", "none"}, "UR: unknown type"},
        {{"sign", payload, "--session", "alice", "--cbor"}, "payload: --cbor needs --ur-type"},
        {{"sign", unreadable, "--session", "alice"}, "payload: invalid PCZT: unknown encoding"},
    };
    for (const auto& [arguments, refusal] : cases) {
        SCOPED_TRACE(refusal);
        const auto ended = desk.run(arguments);
        EXPECT_EQ(ended.status, 1);
        // Scripts read stdout, so a refusal must leave it empty and speak on stderr.
        EXPECT_EQ(ended.out, "");
        EXPECT_THAT(ended.err, HasSubstr(refusal));
    }
}

TEST_F(Signing, PrintsNothingThatIsNotASafeAnswer)
{
    const struct {
        std::vector<std::string> phone;
        std::string refusal;
        std::vector<std::string> options{};
    } cases[] = {
        {{"--refuse", "7", "not \x1b[31mtoday"}, "\"not \\u{1b}[31mtoday\""},
        {{"--other-request"}, "reply request id does not match the request"},
        {{"--wrong-frame"}, "Error: "},
        {{"--no-close"}, "session ended without an authenticated close"},
        {{"--vanish", "request"}, "Error: "},
        {{"--hang", "request"}, "no reaction within 1 s", {"--timeout", "1"}},
    };
    const auto payload = file("payload", zcash_transaction().first);
    for (const auto& [phone, refusal, options] : cases) {
        SCOPED_TRACE(refusal);
        // The pairing from the fixture has to outlive this restart, since signing still uses the
        // session alice.
        desk.restart_phone(phone);
        const auto ended = sign(payload, options);
        EXPECT_EQ(ended.status, 1);
        EXPECT_EQ(ended.out, "");
        EXPECT_THAT(ended.err, HasSubstr(refusal));
    }
}

// The texts of the codes that a command shows.
std::vector<std::string> parts(const std::string& output)
{
    std::vector<std::string> found;
    // A code runs up to a space, a line end or an escape sequence: "UR:A\nUR:B" gives "UR:A" and
    // "UR:B". For a code at the very end nothing is found, and substr then takes all that is left.
    // Codes that are shown again are kept as repeats.
    for (std::size_t at = output.find("UR:"); at != std::string::npos; at = output.find("UR:", at + 1))
        found.push_back(output.substr(at, output.find_first_of(" \r\n\x1b", at) - at));
    return found;
}

// Spends nothing and pays nobody, with a note of so many bytes.
std::string psbt_with_note(std::size_t size)
{
    auto psbt = base::copy(base::bytes_of("psbt\xff"));
    // Two pairs of key and value, each piece with its length in front. Key 0 holds an unsigned
    // transaction of 10 zero bytes, thus without inputs and outputs; the proprietary key 0xfc
    // holds the note. The strings with zero bytes are built by count, as a literal would end at
    // its first zero.
    for (const auto& field :
         {std::string(1, '\0'), std::string(10, '\0'), std::string("\xfcnote"), std::string(size, 'x')})
        keldo_cli::payload::compact_size::put_sized(psbt, base::bytes_of(field));
    // Ends the global map. With no inputs or outputs, no further maps follow.
    psbt.push_back(0);
    return std::string(base::text_of(psbt));
}

TEST(Qr, SendsAPayloadInParts)
{
    const test::TemporaryFolder folder;
    // Writes the payload anew for each call and returns the finished run; the high frame rate
    // keeps the cycles short.
    const auto send = [&](std::size_t size, std::vector<std::string> options) {
        test::fill(folder / "payload", psbt_with_note(size));
        options.insert(options.begin(), {"qr", "send", (folder / "payload").string(), "--text", "--fps", "30"});
        return test::run("keldo-cli", options);
    };
    // A payload that fits into one code is shown once, whatever the number of cycles.
    EXPECT_EQ(parts(send(50, {"--cycles", "5"}).out).size(), 1);
    // Zero cycles still show the whole payload once, in its 3 parts.
    EXPECT_EQ(parts(send(500, {"--cycles", "0"}).out).size(), 3);

    const auto twice = send(500, {"--cycles", "2"});
    // The note of 500 bytes makes a PSBT of 5 + 2 + 11 + 6 + 503 + 1 = 528 bytes, and the CBOR
    // header in front adds 3.
    EXPECT_EQ(twice.err, "crypto-psbt: 531 bytes, 3 fragment(s)\n");
    const auto shown = parts(twice.out);
    // Two cycles of 3 parts.
    ASSERT_EQ(shown.size(), 6);
    keldo_wire::qr::UrDecoder decoder;
    // The decoder must also take the parts that come after the message is complete.
    for (const auto& part : shown)
        EXPECT_TRUE(decoder.receive(part));
    EXPECT_EQ(decoder.into_message()->type, UrType::CryptoPsbt);

    // The whole PSBT has 76 bytes and its note starts at byte 25, so the cut at 60 falls inside
    // the note.
    test::fill(folder / "damaged", psbt_with_note(50).substr(0, 60));
    const auto damaged = test::run("keldo-cli", {"qr", "send", (folder / "damaged").string(), "--text"});
    EXPECT_EQ(damaged.out, "");
    EXPECT_THAT(damaged.err, HasSubstr("invalid PSBT: it ends early"));
}

// The phone's answer may be impossible to get again, so a failed save must still show it: on
// stdout, or on stderr when stdout is closed.
TEST(Qr, ShowsAnAnswerThatCannotBeSaved)
{
    const test::TemporaryFolder folder;
    const auto body = keldo_wire::urtypes::ZcashPczt{base::copy(base::bytes_of(pczt))}.to_cbor();
    const auto part = keldo_wire::qr::encode_single(UrType::ZcashPczt, body).value() + "\n";
    for (const bool output_is_closed : {false, true}) {
        // Made again in each round, because the round before removed it.
        std::filesystem::create_directory(folder / "stick");
        test::Program program("keldo-cli", {"qr", "receive", "--out", (folder / "stick/out").string()});
        // The folder may go only once the prompt is there. The program has then started with a
        // usable --out and loses it while it waits.
        program.wait_for("paste");
        // Removes an empty folder only, and throws otherwise. The program must therefore not have
        // put a file there before it has an answer.
        std::filesystem::remove(folder / "stick");
        if (output_is_closed)
            program.close_output();
        program.type(part);
        const auto ended = program.finish();
        EXPECT_EQ(ended.status, 1);
        EXPECT_THAT(output_is_closed ? ended.err : ended.out, HasSubstr(pczt_text + pczt_hex));
        EXPECT_THAT(ended.err, HasSubstr("Error: writing "));
    }
}

TEST(Qr, ReceivesAnAnswerAsText)
{
    const test::TemporaryFolder folder;
    // 0x46 is the CBOR header for 6 bytes; "psbt", 0xff and 0 follow.
    const auto body = test::unhex("4670736274ff00");
    const auto part = keldo_wire::qr::encode_single(UrType::Psbt, body).value();
    const auto out = (folder / "out").string();
    // The line with # in front is no code and must be passed over.
    const auto received = test::run("keldo-cli", {"qr", "receive", "--out", out}, "# from the phone\n" + part + "\n");
    EXPECT_EQ(received.out, "psbt: 6 bytes\nbase64: cHNidP8A\n");
    EXPECT_EQ(received.err,
              "paste UR parts, one per line (Ctrl-D to end):\n"
              "`keldo-mac-helper scan-qr` reads them with the camera\nwrote " +
                  out + "\nNothing was compared with the request: look at what was signed before you use it.\n");
    // The length is given because the content ends in a zero byte, which would otherwise be lost.
    EXPECT_EQ(test::content(out), std::string("psbt\xff\0", 6));

    EXPECT_THAT(test::run("keldo-cli", {"qr", "receive"}).err,
                HasSubstr("input ended before the message was complete"));
    EXPECT_THAT(test::run("keldo-cli", {"qr", "receive"}, "\xff").err, HasSubstr("not UTF-8"));

    // Once the message is complete the program must answer at once, without waiting for Ctrl-D.
    test::Program program("keldo-cli", {"qr", "receive"});
    program.type(part + "\n");
    program.wait_for("base64: cHNidP8A\n"); // while its input is open
}

// Text pasted into a terminal waits there line by line. If the program stopped at the first bad
// line and left the others, the shell would read them next as commands.
TEST(Qr, LeavesNothingOfAPasteToTheShell)
{
    // O_NOCTTY keeps the new terminal from becoming the controlling terminal of the test.
    const base::Descriptor terminal(posix_openpt(O_RDWR | O_NOCTTY));
    ASSERT_EQ(unlockpt(terminal.number()), 0);
    const std::string name = ptsname(terminal.number());
    // $0 is the program and $1 the terminal's name. With exec the program takes the place of the
    // shell, so no shell is there to read the rest itself.
    test::Program program("/bin/sh", {"-c", "exec \"$0\" qr receive <\"$1\"", BUILT_PROGRAMS "keldo-cli", name});
    program.wait_for("paste");
    // A code that is refused, a line that must not survive, and Ctrl-D. They are written in one
    // go, so that the second line is already waiting when the first one fails.
    const std::string pasted = "ur:crypto-psbt/junk\nreboot\n\x04";
    ASSERT_EQ(write(terminal.number(), pasted.data(), pasted.size()), pasted.size());
    program.wait_for("Error: ");
    // Opens the terminal as its next reader. Without O_NONBLOCK the read below would hang when
    // nothing is left; with it, an empty terminal gives -1, and a leftover line would give 1.
    const base::Descriptor shell(open(name.c_str(), O_RDONLY | O_NOCTTY | O_NONBLOCK));
    char next = 0;
    EXPECT_EQ(read(shell.number(), &next, 1), -1) << "the shell would run the rest";
}

} // namespace
