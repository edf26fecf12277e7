/*
 * Runs the built programs as child processes and checks their exit status, output and messages.
 * Command lines and closed streams are tried on keldo-mac-helper, and scanning on
 * watching-companion, which takes the files in the folder CAMERAS for its cameras. The scanning
 * tests write those files first, start the program, and wait for a text that shows how far it has
 * come. Then they end it through its input, a signal or a reader that leaves, or let the camera
 * fail.
 */
#include "keldo_mac_helper/Options.h"
#include "tests/keldo_cli/program.h"
#include "tests/keldo_cli/temporary_folder.h"

#include <csignal>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

using test::Finished;
using test::Program;

namespace
{

const std::string usage(keldo_mac_helper::usage);

Finished run(const std::vector<std::string>& arguments)
{
    return test::run("keldo-mac-helper", arguments);
}

TEST(HelperProgram, AnswersEveryCommandLine)
{
    const std::string prefix = "keldo-mac-helper: ";
    const std::string uuid = "97D62D61-D20A-4EF4-827A-275AA9C69EFB";
    struct Case {
        std::vector<std::string> arguments;
        int status;
        std::string err;
    };
    // Makes a case for an option that the mode refuses, be it for its name or its value: --timeout
    // 0 has to give "invalid option/value: --timeout 0" and then the usage on the next line.
    const auto invalid = [&](const std::string& mode, const std::string& name, const std::string& value) {
        return Case{{mode, name, value}, 1, prefix + "invalid option/value: " + name + ' ' + value + '\n' + usage};
    };
    // Of the two wrong UUIDs one is a character short, while the other has the right length but a
    // hyphen in the wrong place. The last path shows that control characters are printed as U+FFFD
    // and that other UTF-8 text stays as it is.
    const Case cases[] = {
        {{}, 1, prefix + usage},
        {{"BLE"}, 1, prefix + usage},
        {{"--self-test", "x"}, 1, prefix + usage},
        {{"decode-qr"}, 1, prefix + usage},
        {{"decode-qr", "a", "b"}, 1, prefix + usage},
        {{"--help", "x"}, 0, usage},
        {{"--self-test"},
         0,
         "self-test: framing, bounds, drain, selection, camera lifecycle and generated Vision QR fixture passed"},
        {{"ble", "--timeout", "5", "--device"}, 1, prefix + "missing value for --device"},
        invalid("ble", "--timeout", "0"),
        invalid("ble", "--timeout", "0.99"),
        invalid("ble", "--timeout", "3600.5"),
        invalid("ble", "--timeout", "nan"),
        invalid("ble", "--timeout", "inf"),
        invalid("ble", "--timeout", " 5"),
        invalid("ble", "--timeout", "5s"),
        invalid("ble", "--timeout", ""),
        invalid("ble", "--device", uuid.substr(1)),
        invalid("ble", "--device", "97D62D61D20A-4EF4-827A-275AA9C69EFB-"),
        invalid("scan-qr", "--device", uuid),
        invalid("scan-qr", "--verbose", "1"),
        {{"decode-qr", "/no/such.png"}, 1, prefix + "cannot read /no/such.png: No such file or directory"},
        {{"decode-qr", "/é\x1b[2J\n/b"}, 1, prefix + "cannot read /é\ufffd[2J\ufffd/b: No such file or directory"},
    };
    for (const auto& [arguments, status, err] : cases) {
        const auto finished = run(arguments);
        EXPECT_EQ(finished.status, status) << err;
        // The expected texts leave out the final newline, which is added here. Even the usage that
        // --help asks for goes to the error stream, so the output is empty in all cases.
        EXPECT_EQ(finished.err, err + '\n');
        EXPECT_EQ(finished.out, "");
    }
}

TEST(HelperProgram, NeedsItsStandardStreams)
{
    // The shell closes its own input or output and then becomes the program through exec, which so
    // starts without that stream.
    for (const std::string closed : {"<&-", ">&-"})
        EXPECT_EQ(test::run("/bin/sh", {"-c", "exec " BUILT_PROGRAMS "keldo-mac-helper ble " + closed}).err,
                  "keldo-mac-helper: cannot configure nonblocking pipes: Bad file descriptor\n");
}

TEST(HelperProgram, ScansUntilItsInputEnds)
{
    const test::TemporaryFolder folder;
    // The camera shows each line for four pictures and then starts over. Once the second code is
    // printed the first may come into view again, which the last group of the pattern allows for.
    test::fill(folder / "video0", "ur:keldo-pair/one\nur:keldo-pair/two\n");
    const Program::Environment environment{{"CAMERAS", folder.path()}};
    Program stopped("watching-companion", {"scan-qr"}, environment);
    stopped.wait_for("camera scanning");
    stopped.wait_for("ur:keldo-pair/two\n");
    const auto end = stopped.finish();
    EXPECT_EQ(end.status, 0);
    // A code that stays in view for longer is printed again.
    EXPECT_THAT(end.out, testing::MatchesRegex("(ur:keldo-pair/one\n)+(ur:keldo-pair/two\n)+(ur:keldo-pair/one\n)*"));
    EXPECT_EQ(end.err, "camera scanning UR QR frames; no images are saved\ncamera stopped: stdin EOF\n");

    Program addressed("watching-companion", {"scan-qr"}, environment);
    addressed.type("x");
    addressed.wait_for("transport I/O: scan-qr stdin is control-only; close it to stop scanning\n");
    EXPECT_EQ(addressed.finish().status, 1);

    for (const int signal : {SIGINT, SIGTERM}) {
        Program interrupted("watching-companion", {"scan-qr"}, environment);
        interrupted.wait_for("camera scanning");
        // Sent only after scanning was reported, so that the signal meets a running camera and not
        // the start of the program.
        kill(interrupted.id(), signal);
        interrupted.wait_for("interrupted\n");
        EXPECT_EQ(interrupted.finish().status, 1);
    }

    test::fill(folder / "video0", "damaged\n");
    // As true exits at once, nobody reads the output, while sleep keeps the input open for a
    // second. Damaged pictures give no text to print, so no failed write can tell the program that
    // its reader has gone. With pipefail a failure of the program would show in the status, and
    // the missing "stdin EOF" line shows that it didn't end because of its input.
    const auto line = "set -o pipefail; sleep 1 | \"$0\" scan-qr | true";
    Program unheard("/bin/bash", {"-c", line, BUILT_PROGRAMS "watching-companion"}, environment);
    const auto ended = unheard.finish();
    EXPECT_EQ(ended.status, 0) << "who reads has enough";
    EXPECT_EQ(ended.err, "camera scanning UR QR frames; no images are saved\n");
}

TEST(HelperProgram, TakesTheCameraThatWorks)
{
    const test::TemporaryFolder folder;
    const std::string busy = "video0: Device or resource busy", gone = "video1: No such device";
    // The field out is a pattern for the whole output, and end is what follows "camera error: ".
    // If one camera is busy and the other is none, the busy one is named instead of "no camera
    // available".
    const struct {
        std::string first, second, out, end;
    } cases[] = {
        {"none", "none", "", "no camera available"},
        {"busy", "none", "", folder / busy},
        {"busy", "damaged\nur:keldo-pair/one\ngone", "(ur:keldo-pair/one\n)+", folder / gone}, // again after a second
    };
    for (const auto& [first, second, out, end] : cases) {
        test::fill(folder / "video0", first);
        test::fill(folder / "video1", second);
        Program program("watching-companion", {"scan-qr"}, {{"CAMERAS", folder.path()}});
        // Comes before finish, which ends the input and would thereby give the program another
        // reason to stop.
        program.wait_for("camera error: " + end + '\n');
        const auto finished = program.finish();
        EXPECT_EQ(finished.status, 1);
        EXPECT_THAT(finished.out, testing::MatchesRegex(out));
    }
}

} // namespace
