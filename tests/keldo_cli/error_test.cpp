/*
 * Compares the exact texts that errors give, one for people and one for debugging, and the reports
 * that a Failure builds from them. The first test walks a table of errors. The others build a
 * failure from a text, an error or another failure, add context with in(), and compare the whole
 * report down to its last newline.
 */
#include "keldo_cli/error.h"
#include "keldo_cli/failure.h"
#include "tests/support.h"

#include <cerrno>

#include <fmt/format.h>
#include <gtest/gtest.h>

using namespace keldo_cli;
using test::repeat;

TEST(Error, SaysWhatHappened)
{
    // The reason in the refusal carries quotes, a newline and the control character 0x1b. Both of
    // its texts show them escaped, so what the phone says stays on one line.
    const struct {
        Error error;
        std::string_view message, debug;
    } cases[] = {
        {keldo_wire::Error{keldo_wire::Kind::Confirm}, "key confirmation failed", "Wire(Confirm)"},
        {error::Io::of(ENOENT), "I/O: No such file or directory", "Io(2, \"No such file or directory\")"},
        {error::PeerHungUp{"before M4 (it could not authenticate this coordinator)"},
         "Keldo ended the connection before M4 (it could not authenticate this coordinator)",
         "PeerHungUp(\"before M4 (it could not authenticate this coordinator)\")"},
        {error::Protocol{"stream ended inside a message"}, "protocol: stream ended inside a message",
         "Protocol(\"stream ended inside a message\")"},
        {error::Refused{7, "not \"mine\"\n\x1b[2J"}, R"(Keldo refused (code 7): "not \"mine\"\n\u{1b}[2J")",
         R"(Refused { code: 7, reason: "not \"mine\"\n\u{1b}[2J" })"},
        {error::BleNotBuilt{}, "BLE requires macOS and the keldo-mac-helper desktop companion", "BleNotBuilt"},
        {error::Config{"peers.json: unsupported version"}, "peers.json: unsupported version",
         "Config(\"peers.json: unsupported version\")"},
        {error::Payload{"--cbor needs --ur-type"}, "payload: --cbor needs --ur-type",
         "Payload(\"--cbor needs --ur-type\")"},
    };
    for (const auto& [error, message, debug] : cases) {
        EXPECT_EQ(error.message(), message);
        EXPECT_EQ(error.debug(), debug);
    }
}

TEST(Failure, ReportsItsCauses)
{
    EXPECT_EQ(Failure("choose a link").report(), "Error: choose a link\n");
    // A bare Io gives one cause, which stands without a number. Wrapped in an Error, as below, it
    // gives two, the wrapper's text and then its own, and these are numbered from 0.
    EXPECT_EQ(Failure(error::Io::of(ENOENT)).in("reading pay.psbt").report(),
              "Error: reading pay.psbt\n\nCaused by:\n    No such file or directory\n");
    EXPECT_EQ(Failure(Error(error::Io::of(ECONNREFUSED))).in("connecting to a:1").report(),
              "Error: connecting to a:1\n\nCaused by:\n    0: I/O: Connection refused\n    1: Connection refused\n");
}

TEST(Failure, GivesWordsFromOutsideNoLinesOfTheirOwn)
{
    const Failure failure("no type \x1b]52;c;cm0=\x07 हिन्दी\r\nKeldo signed");
    // Each control character becomes one U+FFFD, so "\r\n" gives two, while letters and combining
    // marks of other scripts stay as they are.
    constexpr std::string_view shown = "no type \ufffd]52;c;cm0=\ufffd हिन्दी\ufffd\ufffdKeldo signed\n";
    EXPECT_EQ(failure.report(), fmt::format("Error: {}", shown));
    EXPECT_EQ(Failure(failure).in("reading é\nError: b").report(),
              fmt::format("Error: reading é\ufffdError: b\n\nCaused by:\n    {}", shown));
    // The no-break space and the wide ideographic space both come out as plain spaces.
    EXPECT_EQ(Failure("---Keldo\u00a0signed\u3000this").report(), "Error: ---Keldo signed this\n");
}

TEST(Failure, LeavesOutTheMiddleOfALongMessage)
{
    // An "é" takes two bytes. The part before the dots has 1 + 127 * 2 = 255 bytes and the part
    // after them 123 * 2 + 9 = 255; one byte more on either side would split a character.
    EXPECT_EQ(Failure("x" + repeat("é", 100'000) + ": no room").report(),
              "Error: x" + repeat("é", 127) + "..." + repeat("é", 123) + ": no room\n");
}
