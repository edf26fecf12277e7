/*
 * Drives a HelperStream with small shell scripts in place of the desktop companion. The helpers
 * start(), read() and write() turn outcomes into strings, so that data and error texts are
 * compared in the same way. The tests cover transfer in both directions, the end of the child,
 * time limits, stopping and cancelling, and then how the companion is found and which arguments it
 * gets. helper::messages and cancelled are shared by the whole process, so a test that changes
 * them sets them back.
 */
#include "keldo_cli/cancel.h"
#include "keldo_cli/helper.h"
#include "tests/support.h"

#include <csignal>
#include <cstdlib>
#include <optional>
#include <thread>

#include <gtest/gtest.h>

using namespace keldo_cli;
using namespace std::chrono_literals;
using helper::HelperStream;

namespace
{

// A shell in the companion's place, which does what the text says.
HelperStream start(const std::string& script, helper::Seconds limit = 30s)
{
    // Writing to a child that has closed its input would otherwise end the test program with a
    // signal. Now the write fails with "Broken pipe", which the tests can compare.
    std::signal(SIGPIPE, SIG_IGN);
    auto stream = HelperStream::spawn("/bin/sh", {"-c", script}, limit);
    if (!stream)
        throw std::runtime_error(stream.error().message());
    return *std::move(stream);
}

// What one read delivers, or the text of its error.
std::string read(HelperStream& stream, std::size_t size = 100'000)
{
    // The end of the stream gives an empty string, just like a read of size 0, while an error
    // gives its text.
    base::Bytes buffer(size);
    const auto length = stream.read(buffer);
    return length ? std::string(base::text_of(base::ByteView(buffer).first(*length))) : length.error().text;
}

std::string write(HelperStream& stream, std::string_view text)
{
    const auto written = stream.write_all(base::bytes_of(text));
    return written ? "written" : written.error().text;
}

TEST(Helper, CarriesALongMessageThereAndBack)
{
    auto stream = start("cat");
    std::string message;
    for (int i = 0; i < 100'000; ++i)
        message += std::to_string(i);
    std::string received;
    // A pipe holds less than this, so the answer is read while the message is being written.
    for (std::size_t at = 0; at < message.size(); at += 20'000) {
        // The message has 488'890 bytes, which makes 24 pieces of 20'000 and one of 8'890. After
        // each piece all of it is read back, so the output of "cat" can't fill its pipe and block
        // both sides. Reads of up to 7000 bytes don't line up with the pieces.
        const auto piece = std::string_view(message).substr(at, 20'000);
        ASSERT_EQ(write(stream, piece), "written");
        while (received.size() < at + piece.size())
            received += read(stream, 7000);
    }
    EXPECT_EQ(received, message);
}

TEST(Helper, ReadsWhatAChildLeftBehindThenTheEnd)
{
    auto stream = start("printf abc");
    // A read without room takes nothing and isn't mistaken for the end, as the next reads show.
    EXPECT_EQ(read(stream, 0), "");
    EXPECT_EQ(read(stream, 2), "ab");
    EXPECT_EQ(read(stream), "c");
    // The end is reported once with length 0; reading on after it is an error.
    EXPECT_EQ(read(stream), "");
    EXPECT_EQ(read(stream), "native helper reader unavailable");

    // The child closes its output but lives on. The end must come from the closed pipe, without
    // waiting for the child's exit.
    auto mute = start("exec >&-; exec sleep 100");
    const auto before = std::chrono::steady_clock::now();
    EXPECT_EQ(read(mute), "");
    EXPECT_LT(std::chrono::steady_clock::now() - before, 50s) << "waited for a child that has no more to say";
}

TEST(Helper, TellsWhyAWriteFails)
{
    auto deaf = start("exec <&-; printf closed; exec sleep 100");
    // The script prints only after closing its input, so once this text has arrived, the write
    // below is certain to find no reader.
    EXPECT_EQ(read(deaf), "closed");
    EXPECT_EQ(write(deaf, "late"), "Broken pipe");
    EXPECT_EQ(write(deaf, "later"), "Broken pipe");
    deaf.stop();
    // Stopping twice is allowed. Afterwards the error names the stop and no longer the broken
    // pipe.
    deaf.stop();
    EXPECT_EQ(write(deaf, "last"), "helper stopped");
}

TEST(Helper, SaysThatTheCompanionFailedBeforeItReachedThePhone)
{
    const std::string ended = "the desktop companion ended before it reached Keldo";
    // With Kept, only the last line goes into the error, so "scanning" is missing there, and the
    // escape character is replaced by U+FFFD.
    const std::string script = "printf 'scanning\\nno \\033[0mradio\\n' >&2; exit 1";
    const std::pair<process::Errors, std::string> cases[] = {
        {process::Errors::Shown, ended + "; it says why above"},
        {process::Errors::Kept, ended + ": no \ufffd[0mradio"},
    };
    for (const auto& [messages, error] : cases) {
        helper::messages = messages;
        auto unheard = start(script);
        EXPECT_EQ(read(unheard), error);
        auto unread = start(script);
        // The pipe may accept bytes until the child has ended, so writing goes on until it fails.
        // A write then has to give the same explanation as a read.
        std::string outcome = "written";
        while (outcome == "written")
            outcome = write(unread, "x");
        EXPECT_EQ(outcome, error);
    }
    // The last line must be found even behind 9000 bytes of other output. The loop has left the
    // setting at Kept, which this case and the next need.
    auto chatty = start("yes 2>/dev/null | head -c 9000 >&2; echo no radio >&2; exit 1");
    EXPECT_EQ(read(chatty), ended + ": no radio");
    // This is far more than a pipe holds. Unless the messages are drained all the time, the child
    // would block and never end.
    auto verbose = start("yes 2>/dev/null | head -c 1000000 >&2; exit 1");
    EXPECT_EQ(read(verbose), ended + ": y") << "nobody reads what it says, and it goes on";
    helper::messages = process::Errors::Shown;
}

TEST(Helper, EndsEveryWaitAtTheTimeLimit)
{
    const std::string timeout = "native helper overall timeout: open and unlock Keldo, keep it near, and try again";
    // The limit doubles from 100 ms to at most 25.6 s, which makes up to nine attempts. The loop
    // ends as soon as the "a" arrives in time, and the "b" stays unread for later.
    std::optional<HelperStream> silent;
    // A busy machine may take longer than the first limit to start the shell.
    for (auto limit = 100ms; limit < 30s && (!silent || read(*silent, 1) != "a"); limit *= 2)
        silent.emplace(start("printf ab; exec sleep 100", limit));
    const auto before = std::chrono::steady_clock::now();
    // The child never reads, and 1 MiB doesn't fit into a pipe, so this write blocks until the
    // limit ends it.
    EXPECT_EQ(write(*silent, std::string(1 << 20, 'x')), timeout);
    EXPECT_LT(std::chrono::steady_clock::now() - before, 20s);
    EXPECT_EQ(read(*silent), "b") << "what had arrived can still be read";
    EXPECT_EQ(read(*silent), timeout);
}

TEST(Helper, LetsAChildEndInItsOwnWayButNotStay)
{
    auto willing = start("trap 'sleep 0.2; echo bye; exit' USR1; echo ready; while :; do sleep 0.01; done");
    // The script says "ready" after setting its trap. Stopping it earlier could end it before it
    // is able to answer the signal.
    EXPECT_EQ(read(willing), "ready\n");
    willing.stop();
    EXPECT_EQ(read(willing), "bye\n");

    pid_t id = 0;
    {
        // An ignored signal stays ignored across exec, and so does the process id that "$$"
        // prints. The child therefore won't go by itself, and the stream has to end it by force.
        auto stream = start("trap '' USR1; echo $$; exec sleep 100");
        id = std::stoi(read(stream));
        EXPECT_EQ(::kill(id, 0), 0);
    }
    // A child that was killed but not yet waited for would still be found here, so the destructor
    // has to do both.
    EXPECT_EQ(::kill(id, 0), -1);
}

TEST(Helper, GivesAChildNothingOfItsOwn)
{
    // The shell becomes "ls", which lists the descriptors it was given. If another stream's pipes
    // were inherited, the second list would be longer.
    const auto descriptors = [] {
        auto stream = start("exec ls /proc/self/fd");
        return read(stream);
    };
    const auto alone = descriptors();
    const auto other = start("exec cat");
    EXPECT_EQ(descriptors(), alone) << "a child holds another's pipes";

    // start() makes this process ignore SIGPIPE, and a child would inherit that through exec. It
    // has to be undone, so the child dies of the signal before it can print.
    auto stream = start("kill -PIPE $$; echo survived");
    EXPECT_EQ(read(stream), "") << "a child ignores closed pipes";
}

TEST(Helper, SaysHowToGetAMissingCompanion)
{
    // A program that can't be started is reported by spawn() itself and not by the first read.
    const auto missing = HelperStream::spawn("/no/such/program", {}, 1s);
    ASSERT_FALSE(missing);
    EXPECT_EQ(missing.error().message(), "cannot start native helper /no/such/program: No such file or directory; run "
                                         "scripts/build-desktop-companion.sh or set KELDO_MAC_HELPER");
    // The program exists, so only the time limit, too large for a clock to represent, can be the
    // reason for the refusal.
    const auto endless = HelperStream::spawn("/bin/true", {}, helper::Seconds(1e30));
    ASSERT_FALSE(endless);
    EXPECT_EQ(endless.error().message(), "timeout out of range");
}

TEST(Helper, IsFoundBesideTheProgramOrByName)
{
    ::unsetenv("KELDO_MAC_HELPER");
    EXPECT_EQ(helper::path(), std::filesystem::path(BUILT_PROGRAMS "keldo-mac-helper"));
    ::setenv("KELDO_MAC_HELPER", "", 1);
    // A variable that is set but empty gives an empty path; the fallback is for an unset one
    // alone.
    EXPECT_EQ(helper::path(), std::filesystem::path());
    ::unsetenv("KELDO_MAC_HELPER");
}

TEST(Helper, AsksForNoLongerThanTheCompanionTakes)
{
    // Whole seconds are passed on: 125.9 s is cut to 125, 400 ms is raised to 1, and a day is
    // lowered to 3600.
    const std::pair<helper::Seconds, std::string> cases[] = {
        {400ms, "1"}, {125'900ms, "125"}, {3600s, "3600"}, {24h, "3600"}};
    for (const auto& [limit, argument] : cases)
        EXPECT_EQ(helper::arguments("ble", limit), (std::vector<std::string>{"ble", "--timeout", argument}));
}

TEST(Helper, StopsWaitingWhenItsJobIsCancelled)
{
    auto stream = start("exec sleep 100");
    // The pause lets the read below begin to wait, so that the flag has to interrupt it.
    std::thread canceller([&] {
        std::this_thread::sleep_for(100ms);
        cancelled = true;
    });
    const auto before = std::chrono::steady_clock::now();
    EXPECT_EQ(read(stream), "native helper job cancelled");
    EXPECT_LT(std::chrono::steady_clock::now() - before, 20s);
    EXPECT_EQ(write(stream, "x"), "native helper job cancelled");
    canceller.join();
    // The flag is reset only after the thread has ended, since it could otherwise be set again and
    // cancel later waits.
    cancelled = false;
}

} // namespace
