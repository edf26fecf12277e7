/*
 * Checks the command line at two levels: the parser by itself, and the built program run as a
 * process. Parser tests write a command as one string, which parse_line splits and hands to parse;
 * parsed then takes out the record of the expected command. Help and version texts arrive on the
 * same error side as refusals, and the status tells them apart. The program tests look at status,
 * output and error stream, and at the files in the home or working folder.
 */
#include "keldo_cli/cli.h"
#include "tests/keldo_cli/program.h"
#include "tests/keldo_cli/temporary_folder.h"

#include <csignal>
#include <vector>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

using namespace keldo_cli;
using testing::HasSubstr;
using testing::StartsWith;

namespace
{

// Splits at single spaces, so that two of them make an empty argument.
std::expected<Cli, Usage> parse_line(const std::string& line)
{
    // One word exists from the start, so back() is valid at once, and a trailing space leaves an
    // empty last argument, as in "qr send f --fps ".
    std::vector<std::string> words{""};
    for (const char c : line)
        if (c == ' ')
            words.emplace_back();
        else
            words.back() += c;
    // Pointers are taken only once words is complete, since growing it could move the strings.
    std::vector<const char*> arguments;
    for (const auto& word : words)
        arguments.push_back(word.c_str());
    // An empty line stands for no arguments, not for the single empty one that words holds by
    // then.
    return parse(line.empty() ? std::span<const char* const>() : arguments);
}

// Throws the parser's text if the line is refused; std::get throws if it gave another command.
// Either way the calling test fails.
template<class Command>
Command parsed(const std::string& line)
{
    const auto cli = parse_line(line);
    if (!cli)
        throw std::runtime_error(cli.error().text);
    return std::get<Command>(cli->command);
}

} // namespace

TEST(CommandLine, FillsTheRecordOfItsCommand)
{
    // 18446744073709551615 is 2^64 - 1, the largest ID that fits; the refusals below include the
    // number after it. A timeout of 0 is fine here but not for receive.
    const auto sign = parsed<Sign>("sign pair --session alice --tcp=h:1 --timeout 0 --chain-id 18446744073709551615 "
                                   "--cbor --ur-type eth-sign-request --home /x");
    EXPECT_EQ(sign.request.payload, "pair") << "a file may be named like a command";
    EXPECT_EQ(sign.session, "alice");
    EXPECT_EQ(sign.link.tcp, "h:1");
    EXPECT_EQ(sign.link.timeout, 0);
    EXPECT_EQ(sign.request.chain_id, 18446744073709551615U);
    EXPECT_TRUE(sign.request.cbor && !sign.link.ble && !sign.out);

    const auto send = parsed<QrCmd::Send>("qr send f --fps 1e1 --cycles +3");
    EXPECT_EQ(send.fps, 10);
    EXPECT_EQ(send.cycles, 3);
    EXPECT_EQ(parsed<QrCmd::Send>("qr send f").fps, 4);
    EXPECT_EQ(parsed<Propose>("propose f --title= --note=-x").title, "") << "and not what follows";
    EXPECT_EQ(parsed<Pair>("pair").coordinator_name, "keldo-cli");
    EXPECT_EQ(parsed<Pair>("pair").link.timeout, 600);
    EXPECT_EQ(parsed<Receive>("receive --frames f").source.timeout, 120);
    EXPECT_EQ(parsed<Receive>("receive --ble --peer p --device u --timeout 3600").source.device, "u");
    EXPECT_TRUE(parsed<ProposalCmd::Archive>("proposals archive --finished --malformed").malformed);
    for (const auto* const line : {"--home /x peers", "peers --home /x"})
        EXPECT_EQ(parse_line(line)->home, "/x");
    EXPECT_EQ(parse_line("--home /x proposals list")->home, "/x");
}

TEST(CommandLine, RefusesWhatDoesNotFitTogether)
{
    // Some rows sit right beside a limit: 0.19 is just under 0.2, 3601 just over 3600. 1e999 is
    // too big for a double, yet is refused as out of range and not as malformed. In the last row
    // the escape and the newline each become U+FFFD, so an argument can neither steer the terminal
    // nor fake a line of its own.
    const std::pair<std::string, std::string> refused[] = {
        {"--home /x", "subcommand is required"},
        {"unknown", "unrecognized subcommand 'unknown'"},
        {"proposals unknown", "unrecognized subcommand 'unknown'"},
        {"proposals sign", "ID, --expected-sha256, --session are required"},
        {"sign f --session s --version", "unexpected argument '--version'"},
        {"sign f", "--session is required"},
        {"sign --session s", "PAYLOAD is required"},
        {"sign f --session s --tcp h:1 --ble", "--tcp excludes --ble"},
        {"sign f --session s --device u", "--device requires --ble"},
        {"sign f --session s --session t", "--session is given more than once"},
        {"sign f --session --tcp h:1", "--session needs a value"},
        {"sign f --session \xff", "must be valid UTF-8"},
        {"sign f --session s --chain-id 18446744073709551616", "too large"},
        {"sign f --session s --chain-id 0x10", "not a whole number"},
        {"receive", "one of --ble, --qr, --frames is required"},
        {"receive --qr --frames f", "--qr excludes --frames"},
        {"receive --ble", "--ble requires --peer"},
        {"receive --qr --peer p", "--peer requires --ble"},
        {"receive --qr --timeout 0", "is not a number from 1 to 3600"},
        {"sync-addresses --qr --timeout 3601", "is not a number from 1 to 3600"},
        {"synthetic create --scenario s --account-id a --account-file f", "excludes"},
        {"synthetic create --scenario s", "one of --account-id, --account-file is required"},
        {"proposals archive", "ID, --finished or --malformed is required"},
        {"proposals archive i --finished", "excludes"},
        {"qr send f --fps 0.19", "0.19 is not a frame rate from 0.2 to 30"},
        {"qr send f --fps=-1", "-1 is not a frame rate from 0.2 to 30"},
        {"qr send f --fps NaN", "NaN is not a frame rate from 0.2 to 30"},
        {"qr send f --fps inf", "inf is not a frame rate from 0.2 to 30"},
        {"qr send f --fps 1e999", "1e999 is not a frame rate from 0.2 to 30"},
        {"qr send f --fps abc", "invalid float literal"},
        {"qr send f --fps +-5", "invalid float literal"},
        {"qr send f --fps ", "cannot parse float from empty string"},
        {"qr send f --fragment-len 1.5", "not a whole number"},
        {"init --force=false", "force"},
        {"peers \x1b[2J\nUsage:", "unexpected argument '\ufffd[2J\ufffdUsage:'"},
    };
    for (const auto& [line, reason] : refused) {
        SCOPED_TRACE(line);
        const auto cli = parse_line(line);
        // error() may only be called when there is no value, so the test has to stop here if the
        // line was accepted.
        ASSERT_FALSE(cli);
        EXPECT_EQ(cli.error().status, 2);
        EXPECT_THAT(cli.error().text, testing::AllOf(StartsWith("error: "), HasSubstr(reason), HasSubstr("--help")));
    }
}

TEST(CommandLine, ExplainsItself)
{
    // Asking for help ends with 0; leaving out the command shows the usage too, but ends with 2.
    const std::pair<std::string, int> lines[] = {{"", 2},      {"qr", 2},           {"--help", 0},      {"help", 0},
                                                 {"qr -h", 0}, {"help qr send", 0}, {"qr help send", 0}};
    for (const auto& [line, status] : lines) {
        SCOPED_TRACE(line);
        const auto cli = parse_line(line);
        ASSERT_FALSE(cli);
        EXPECT_EQ(cli.error().status, status);
        EXPECT_THAT(cli.error().text, HasSubstr("Usage: keldo-cli"));
    }
    EXPECT_EQ(parse_line("-V").error().text, "keldo-cli 0.1.0\n");
}

TEST(Program, KeepsItsStreamsAndStatusesApart)
{
    const test::TemporaryFolder folder;
    const auto home = (folder / "home").string();

    const auto none = test::run("keldo-cli", {});
    EXPECT_EQ(none.status, 2);
    EXPECT_EQ(none.out, "");
    EXPECT_THAT(none.err, HasSubstr("Usage: keldo-cli"));

    const auto missing = test::run("keldo-cli", {"identity"}, "", {{"KELDO_CLI_HOME", home}});
    EXPECT_EQ(missing.status, 1);
    EXPECT_EQ(missing.out, "");
    EXPECT_EQ(missing.err, "Error: " + home + "/identity.key not found (run `keldo-cli init` first)\n");

    // --home has to win over the variable, which names another folder.
    const auto created = test::run("keldo-cli", {"init", "--home", home}, "", {{"KELDO_CLI_HOME", "/nowhere"}});
    EXPECT_EQ(created.status, 0) << created.err;
    EXPECT_THAT(created.out, StartsWith("created " + home + "/identity.key\nfingerprint: "));
    const auto shown = test::run("keldo-cli", {"identity", "--home", home});
    // identity may print more than init did, so only its first 78 characters are compared with
    // init's output from the fingerprint on.
    EXPECT_EQ(shown.out.substr(0, 78), created.out.substr(created.out.find("fingerprint")));
    EXPECT_EQ(test::run("keldo-cli", {"peers", "--home", home}).out,
              "no pinned Keldo devices (run `keldo-cli pair`)\n");

    EXPECT_EQ(test::run("keldo-cli", {"peers"}, "", {{"HOME", ""}}).err,
              "Error: no config directory: set KELDO_CLI_HOME or HOME\n");
}

TEST(Program, FailsWhenItsOutputGoesNowhere)
{
    const test::TemporaryFolder folder;
    const auto home = (folder / "home").string();
    ASSERT_EQ(test::run("keldo-cli", {"init", "--home", home}).status, 0);
    const auto key = test::content(folder / "home" / "identity.key");

    // The lone sh becomes $0 and what follows it "$@"; exec makes the status that of keldo-cli
    // itself.
    const auto shell = [&](const std::string& redirection) {
        return test::run("/bin/sh", {"-c", std::string("exec ") + BUILT_PROGRAMS "keldo-cli \"$@\" " + redirection,
                                     "sh", "identity", "--home", home});
    };
    // Writes to /dev/full fail for lack of space.
    EXPECT_THAT(shell(">/dev/full").err, HasSubstr("Error: writing the output\n\nCaused by:\n    No space left"));
    EXPECT_EQ(shell(">/dev/full").status, 1);
    // When a standard stream is closed, the next file opened can take its number, and output meant
    // for the stream would land in that file. Hence the look at the key at the end.
    EXPECT_EQ(shell(">&-").status, 1);
    EXPECT_EQ(shell("0<&- 2>&-").status, 0);
    EXPECT_EQ(test::content(folder / "home" / "identity.key"), key);
}

// Its memory holds the identity's key.
TEST(Program, IsNotDumpedWhenItCrashes)
{
    const test::TemporaryFolder folder;
    // The folder is $0 and the program $1. The core limit is raised so that a missing dump is not
    // the shell's doing, and exec keeps the process ID, so the signal hits keldo-cli.
    test::Program program("/bin/sh", {"-c", "cd \"$0\" && ulimit -c unlimited && exec \"$1\" qr receive", folder.path(),
                                      BUILT_PROGRAMS "keldo-cli"});
    // The prompt shows that keldo-cli has taken the shell's place and is running.
    program.wait_for("paste");
    ::kill(program.id(), SIGABRT);
    // A program ended by a signal has the signal's negative number as its status.
    EXPECT_EQ(program.finish().status, -SIGABRT);
    EXPECT_TRUE(std::filesystem::is_empty(folder.path()));
}
