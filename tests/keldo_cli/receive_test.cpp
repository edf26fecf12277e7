/*
 * Tests how an account or a list of addresses gets from the phone into the command line tool and
 * out again as JSON. Most tests run the built program, which takes its frames from a shell script
 * in the role of the desktop companion, from a recorded file, or from the phone that test::Desk
 * runs. The others call the library in this process to reach the limits on reading, the escaping
 * of labels and the names that come with addresses. The same recorded messages serve as input and
 * as the measure of the result.
 */
#include "base/text.h"
#include "keldo_cli/coordinator/receive.h"
#include "keldo_cli/home.h"
#include "keldo_cli/receipt.h"
#include "keldo_cli/receive.h"
#include "keldo_wire/account_sync.h"
#include "keldo_wire/entropy.h"
#include "tests/keldo_cli/desk.h"
#include "tests/support.h"

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/stat.h>

using namespace keldo_cli;
using keldo_wire::account_export::AccountExport;
using keldo_wire::account_export::ExportScope;
using keldo_wire::account_sync::AddressSyncRequestV2;
using keldo_wire::qr::UrType;
using test::repeat;
using testing::AllOf;
using testing::HasSubstr;
using testing::StartsWith;

namespace
{

base::Bytes record(const std::string& name)
{
    return base::copy(base::bytes_of(test::data("../../keldo_wire/data/records/" + name)));
}

// The parts that the phone shows, one a line.
std::string frames(UrType type, const std::string& name)
{
    // A part carries at most 60 bytes of the record, so the 309 bytes of the account become six
    // parts and a reader has to join them.
    const auto parts = keldo_wire::qr::encode_parts(type, record(name), 60).value();
    std::string lines;
    for (const auto& part : parts)
        lines += part + '\n';
    return lines;
}

std::string account()
{
    return frames(UrType::KeldoAccountExport, "keldo-account-export");
}
std::string addresses()
{
    return frames(UrType::KeldoAddressSync, "keldo-address-sync");
}

// A companion that notes its arguments, runs a line of shell, and then shows frames until it is stopped.
class Companion
{
public:
    // The script changes into its folder first, so the file names in the given line are relative
    // to it. The arguments are noted before that line runs, so the file "arguments" exists
    // whenever the companion was started, even if the line exits at once. The last exec puts sleep
    // in place of the shell: the process stays alive after the frames, and whoever stops it leaves
    // no child behind.
    Companion(const std::string& line, const std::string& frames)
    {
        test::fill(folder_ / "frames", frames);
        test::fill(folder_ / "companion",
                   fmt::format("#!/bin/sh\ncd {}\necho \"$@\" >arguments\n{}\ncat frames\nexec sleep 60\n",
                               folder_.path().string(), line),
                   0700);
    }

    test::Finished run(std::vector<std::string> arguments) const
    {
        // Whatever the program stores goes into the temporary folder and not into the home of the
        // person who runs the tests.
        arguments.insert(arguments.end(), {"--home", *this / "home"});
        return test::run("keldo-cli", arguments, {}, {{"KELDO_MAC_HELPER", *this / "companion"}});
    }
    std::string operator/(std::string_view name) const { return folder_ / name; }

private:
    test::TemporaryFolder folder_;
};

// What comes of a text that arrives in pieces of seven bytes.
std::string outcome(std::string_view text, receive::Seconds limit = std::chrono::minutes(1))
{
    // A piece may end anywhere in a line, the first one being "ur:keld", so read_body has to join
    // pieces before it looks for lines. Once the text is used up, copy returns 0, which stands for
    // the end of the input.
    const auto source = [&](std::span<std::uint8_t> buffer) -> IoResult<std::size_t> {
        const auto count = text.copy(reinterpret_cast<char*>(buffer.data()), 7);
        text.remove_prefix(count);
        return count;
    };
    const auto body = receive::read_body(source, limit, UrType::KeldoAccountExport);
    return body ? fmt::format("{} bytes", body->size()) : body.error().message();
}

TEST(Receive, PrintsTheAccountThatTheCameraSees)
{
    const Companion companion("", account());
    const auto out = companion / "account.json";
    // The script would sleep for a minute after its frames, so the program has to finish by itself
    // as soon as the account is complete. The time limit is handed on to the companion, and the
    // file gets the same text as the output.
    const auto received = companion.run({"receive", "--qr", "--timeout", "30", "--out", out});
    ASSERT_EQ(received.status, 0) << received.err;
    EXPECT_EQ(test::content(companion / "arguments"), "scan-qr --timeout 30\n");
    EXPECT_EQ(test::content(out), received.out);
    EXPECT_EQ(received.out, R"({
  "version": 1,
  "source": "qr_unauthenticated",
  "scope": "watch_only",
  "chain": "bitcoin",
  "testnet": true,
  "network": "testnet",
  "account_label": "Savings",
  "account_index": 0,
  "path": "m/86'/1'/0'/0/0",
  "index": 0,
  "value": "tb1ppphuchhgesugjhysfttt9wgkuf8ynj0fwrjmt4n6venj7wqz6gzsavmquu",
  "is_public_key": false,
  "public_key_hex": "0336e0e78133a619175e1c52901f57310d27b895bb5aa9e47e203861eda31901bd",
  "key_scheme": "secp256k1",
  "watch_only": {
    "ur_type": "crypto-account",
    "cbor_hex": ")" + base::hex(record("crypto-account")) +
                                R"("
  }
}
)");
}

TEST(Receive, FindsInAReceiptAllThatWasWrittenThere)
{
    // The two indexes differ, 1 and 2, as do the two byte strings, so a field that is lost or
    // swapped on the way through the receipt breaks the comparison.
    const AccountExport account = {ExportScope::WatchOnly,
                                   "bitcoin",
                                   true,
                                   "Savings",
                                   1,
                                   "m/86'/1'/1'/0/2",
                                   2,
                                   "tb1p",
                                   true,
                                   {3, 4},
                                   {{UrType::CryptoAccount, {5, 6}}},
                                   "secp256k1"};
    EXPECT_EQ(Receipt(account, "qr_unauthenticated").account().value(), account);
}

TEST(Receive, EndsWithACompanionThatHasNoCamera)
{
    // The script exits before it shows a frame, so the reader meets the end of its input and
    // reports an unfinished account.
    const Companion companion("exit 1", "");
    for (const auto* const command : {"receive", "sync-addresses"})
        EXPECT_THAT(companion.run({command, "--qr"}).err,
                    HasSubstr("payload: input ended or frame limit reached before the account export was complete"));

    const Companion heard("echo 'no camera available' >&2; exit 1", "");
    ::setenv("KELDO_MAC_HELPER", (heard / "companion").c_str(), 1);
    // This setting is shared by the whole process. Kept puts what the companion wrote to its error
    // output into the returned error, where the check below finds it. It has to be set back
    // afterwards, like the environment variable, or later tests in this process would inherit it.
    helper::messages = process::Errors::Kept;
    EXPECT_EQ(receive::scan(UrType::KeldoAccountExport, std::chrono::minutes(1)).error().message(),
              "the desktop companion ended before it reached Keldo: no camera available");
    helper::messages = process::Errors::Shown;
    ::unsetenv("KELDO_MAC_HELPER");
}

TEST(Receive, NeverLosesWhatWasApproved)
{
    // The companion creates late.json itself, after the program has looked at the output path and
    // before the frames arrive. That is how the file can appear in between.
    const Companion companion("touch late.json", account());
    test::fill(companion / "old.json", "old");
    EXPECT_THAT(companion.run({"receive", "--qr", "--out", companion / "old.json"}).err,
                HasSubstr("old.json exists already (choose another --out)"));
    EXPECT_THAT(companion.run({"receive", "--qr", "--out", companion / "missing/new.json"}).err,
                HasSubstr("No such file or directory"));
    EXPECT_EQ(test::content(companion / "old.json"), "old");
    // The script writes "arguments" as its first act, so its absence proves that both bad paths
    // were refused before the companion was started.
    EXPECT_FALSE(std::filesystem::exists(companion / "arguments")) << "nobody was asked to share anything";

    // Here the approval has already been given when the file turns out to exist. The program fails
    // with status 1 but still prints the account, and the file of the other writer stays empty as
    // it was.
    const auto late = companion.run({"receive", "--qr", "--out", companion / "late.json"});
    EXPECT_EQ(late.status, 1);
    EXPECT_THAT(late.out, HasSubstr("\"path\": \"m/86'/1'/0'/0/0\""));
    EXPECT_THAT(late.err, HasSubstr("late.json\n\nCaused by:\n    File exists"));
    EXPECT_EQ(test::content(companion / "late.json"), "");

    test::fill(companion / "account", account());
    // After -c and the line, the shell takes the next argument as $0 and the one after it as $1,
    // here the program and the file of frames. A file size limit of 0 makes each write of data to
    // a regular file fail, while a pipe isn't affected. The system also sends SIGXFSZ, which ends
    // a process by default, so "File too large" can be reported only where that signal doesn't
    // kill.
    const auto line = "ulimit -f 0 && exec \"$0\" receive --frames \"$1\" --out \"$1.json\"";
    const auto bounded = test::run("/bin/sh", {"-c", line, BUILT_PROGRAMS "keldo-cli", companion / "account"}, {},
                                   {{"KELDO_CLI_HOME", companion / "home"}});
    EXPECT_EQ(bounded.out, late.out);
    EXPECT_THAT(bounded.err, HasSubstr("File too large"));

    // Opening /dev/full succeeds, but writing to it fails as on a full disk, so the loss shows
    // only when the account is printed.
    const auto unread = test::run(
        "/bin/sh",
        {"-c", "exec \"$0\" receive --frames \"$1\" >/dev/full", BUILT_PROGRAMS "keldo-cli", companion / "account"}, {},
        {{"KELDO_CLI_HOME", companion / "home"}});
    EXPECT_EQ(unread.status, 1);
    EXPECT_THAT(unread.err, StartsWith(late.out)) << "the error output takes what the output can't";
}

TEST(Receive, ReadsRecordedFrames)
{
    const Companion companion("", "");
    test::fill(companion / "account", account());
    test::fill(companion / "addresses", addresses());
    const auto received = companion.run({"receive", "--frames", companion / "account"});
    EXPECT_THAT(received.out, StartsWith("{\n  \"version\": 1,\n  \"source\": \"qr_unauthenticated\",\n"));
    EXPECT_THAT(companion.run({"receive", "--frames", companion / "addresses"}).err,
                HasSubstr("payload: expected only keldo-account-export QR frames"));

    // The store in this home is new, so all three addresses count as added and none as updated or
    // unchanged.
    const auto synced = companion.run({"sync-addresses", "--frames", companion / "addresses"});
    EXPECT_EQ(synced.out,
              R"({"status":"complete","revision":1,"received":3,"added":3,"updated":0,"unchanged":0,"total":3})"
              "\n")
        << synced.err;

    // Opening a pipe for reading normally waits until somebody writes, and nobody does here. The
    // program has to refuse it without getting stuck; the folder is the other thing that isn't a
    // regular file.
    ASSERT_EQ(::mkfifo((companion / "pipe").c_str(), 0600), 0);
    for (const auto* const name : {"pipe", "."})
        EXPECT_THAT(companion.run({"receive", "--frames", companion / name}).err,
                    HasSubstr("payload: --frames requires a regular file"));
}

test::Finished run_paired(const test::Desk& desk, std::vector<std::string> arguments)
{
    arguments.insert(arguments.end(), {"--home", desk.home(), "--ble", "--peer", "alice"});
    return test::run("keldo-cli", arguments, {}, {{"KELDO_MAC_HELPER", desk.companion()}});
}

TEST(Receive, AsksThePairedPhone)
{
    test::Desk desk;
    // Nothing is paired yet, so the request has to fail with the name of the unknown peer. The
    // pairing that follows is made once and lasts through each restart of the phone below.
    EXPECT_THAT(run_paired(desk, {"receive"}).err, HasSubstr("alice"));
    ASSERT_EQ(desk.pair({"--name", "alice"}).status, 0);

    for (const std::string chain : {"bitcoin", "near", "zcash"}) {
        desk.restart_phone({"--account", chain});
        const auto received = run_paired(desk, {"receive"});
        EXPECT_THAT(received.out,
                    AllOf(HasSubstr("\"source\": \"bluetooth_paired\""), HasSubstr("\"chain\": \"" + chain + "\"")))
            << received.err;
        // The whole error output is compared, so a warning or a stray message from the companion
        // would fail the test too.
        EXPECT_EQ(received.err, "Choose an account and approve sharing on the paired Keldo.\n");
    }
    const auto synced = run_paired(desk, {"sync-addresses"});
    EXPECT_EQ(synced.err, "Choose addresses and approve syncing on the paired Keldo.\n");
    EXPECT_THAT(synced.out, HasSubstr("\"added\":8,"));

    desk.restart_phone({"--refuse", "1", "not today"});
    EXPECT_THAT(run_paired(desk, {"receive"}).err, HasSubstr("Keldo refused (code 1): \"not today\""));
    // One phone that answers with the wrong type serves both commands, and each has to name the
    // type that it expected.
    desk.restart_phone({"--other-type"});
    EXPECT_THAT(run_paired(desk, {"receive"}).err, HasSubstr("protocol: expected keldo-account-export response"));
    EXPECT_THAT(run_paired(desk, {"sync-addresses"}).err, HasSubstr("protocol: expected keldo-address-sync response"));
}

TEST(Receive, AsksThePairedPhoneForNamesToo)
{
    test::Desk desk;
    ASSERT_EQ(desk.pair({"--name", "alice"}).status, 0);
    const home::Home home(desk.home());
    const auto [key, phone] = home.load_pairing("alice").value();
    const auto link = transport::tcp_connect(desk.address(), std::chrono::seconds(20)).value();
    keldo_wire::entropy::OsEntropy entropy;
    // The command prints only counts, so the names are checked here through the library, with the
    // stored pairing and a direct TCP link in place of the companion. The second version of the
    // request brings metadata beside the entries.
    const auto synced = coordinator::receive<AddressSyncRequestV2>(key, phone.pin(), *link, entropy);
    ASSERT_TRUE(synced) << synced.error().message();
    const auto& [entries, metadata] = std::get<keldo_wire::account_sync::AddressSyncV2>(*synced);
    EXPECT_EQ(entries.at(0).chain, "bitcoin");
    EXPECT_EQ(metadata.at(0).display_name, "My bitcoin");
}

TEST(Frames, AreReadLineByLineWithinBounds)
{
    const auto part = keldo_wire::qr::encode_single(UrType::KeldoAccountExport, base::Bytes(100)).value();
    // The prefix "ur:keldo-account-export/" has 24 characters, and each byte takes two, with four
    // more bytes for the checksum: 24 + 2 * (2132 + 4) = 4296. That is also the most that a QR
    // code of version 40 holds in capitals.
    const auto longest = keldo_wire::qr::encode_single(UrType::KeldoAccountExport, base::Bytes(2132)).value();
    ASSERT_EQ(longest.size(), 4296);
    // With its line end this is 4297 bytes, the longest line that is still allowed.
    const auto comment = '#' + std::string(4295, ' ') + '\n';
    const std::string unfinished = "payload: input ended or frame limit reached before the account export was complete";
    const std::string too_much = "payload: QR input exceeds resource limit";
    const struct {
        std::string_view name;
        std::string text, outcome;
    } cases[] = {
        {"capitals, gaps and Windows", "# seen today\n\n \t\r\n " + base::uppercase(account()) + "\r\n", "309 bytes"},
        {"the last line without its end", part, "100 bytes"},
        {"nothing", "", unfinished},
        {"half of it", account().substr(0, account().rfind("ur:")), unfinished},
        {"not text", "\xff\n", "payload: QR frame is not UTF-8"},
        {"another scheme", "http://example.org\n", "payload: expected only keldo-account-export QR frames"},
        {"a broken part", "ur:keldo-account-export/zzzz\n", unfinished},
        {"a broken part among good ones", account().insert(account().find('\n') + 1, "ur:keldo-account-export/1-6/x\n"),
         "309 bytes"},
        {"the longest line", longest + '\n', "2132 bytes"},
        {"a longer line", longest + "\r\n", too_much},
        {"the last line that is read", repeat("#\n", 8191) + part, "100 bytes"},
        {"one more", repeat("#\n", 8192) + part, unfinished},
        {"the last bytes that are read", repeat(comment, 3904) + part, "100 bytes"},
        {"16 MiB and more", repeat(comment, 3905) + part, too_much},
    };
    for (const auto& [name, text, expected] : cases)
        EXPECT_EQ(outcome(text), expected) << name;
    // The part is complete and at hand, yet a limit of zero wins, so the time is checked before a
    // result is given.
    EXPECT_EQ(outcome(part, std::chrono::seconds(0)), "payload: QR receipt timed out");
}

TEST(Receive, ShowsNoCharacterThatMisleads)
{
    auto export_with_label = receive::AccountExport::from_cbor(record("keldo-account-export.least")).value();
    // U+202E turns the direction of the text after it, and U+0085 and U+007F are control
    // characters, so all three have to come out as escapes. The ü is harmless and stays as it is.
    export_with_label.account_label = "a\u202eb\u0085\x7f\"\nü";
    EXPECT_THAT(receive::json(export_with_label, "test").value(),
                HasSubstr(R"("account_label": "a\u202eb\u0085\u007f\"\nü",)"));
    EXPECT_THAT(receive::json(export_with_label, "test").value(), testing::EndsWith("\"watch_only\": null\n}\n"));
}

} // namespace
