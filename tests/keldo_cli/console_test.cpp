/*
 * Checks that printing gets everything through a full non-blocking pipe, with a forked child as
 * the writer, and that wrapped text breaks and indents as expected.
 */
#include "keldo_cli/console.h"
#include "keldo_cli/text.h"

#include <array>

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

using namespace keldo_cli;

// The stream is non-blocking here, because another program that shares it may have made it so.
TEST(Console, WaitsForASlowReader)
{
    constexpr std::size_t length = 1 << 20; // more than a pipe holds
    std::array<int, 2> ends{};
    ASSERT_EQ(::pipe(ends.data()), 0);
    // dup2 shares this flag with the child's output, so writes to a full pipe fail at once instead
    // of waiting.
    ASSERT_EQ(::fcntl(ends[1], F_SETFL, O_NONBLOCK), 0);
    const pid_t child = ::fork();
    // _exit keeps the child from going on with the other tests.
    if (child == 0) {
        ::dup2(ends[1], STDOUT_FILENO);
        ::_exit(console::print(std::string(length, 'x')) ? 0 : 1);
    }
    ::close(ends[1]);
    ::usleep(100'000);
    // Everything is read before waitpid, because the child cannot finish while the pipe is full.
    std::size_t received = 0;
    std::array<char, 65536> buffer;
    for (ssize_t count; (count = ::read(ends[0], buffer.data(), buffer.size())) > 0;)
        received += static_cast<std::size_t>(count);
    ::close(ends[0]);
    int status = 0;
    ASSERT_EQ(::waitpid(child, &status, 0), child);
    EXPECT_EQ(status, 0);
    EXPECT_EQ(received, length);
}

TEST(Console, BreaksLinesBetweenWords)
{
    struct Case {
        std::string_view text;
        std::size_t width;
        std::string_view wrapped;
    };
    // Later lines start under the text: nine columns in for --out at width 26, but eight, half the
    // width, at 16. Words too long for a line stay whole, and width 0 turns wrapping off.
    const Case cases[] = {
        {"one two three\nfour\n", 8, "one two\nthree\nfour\n"},
        {"  --out  where it goes to\n", 16, "  --out  where\n        it goes\n        to\n"},
        {"  --out  where all of it goes to\n", 26, "  --out  where all of it\n         goes to\n"},
        {"Error: no type X Keldo signed\n", 23, "Error: no type X Keldo\n       signed\n"},
        {"    1: no type X Keldo signed\n", 23, "    1: no type X Keldo\n       signed\n"},
        {"Error: no --------------Keldo signed this\n", 23,
         "Error: no\n       --------------Keldo\n       signed this\n"},
        {"UR:BYTES/AEAEAEAEAE\n", 8, "UR:BYTES/AEAEAEAEAE\n"},
        {"one two three", 0, "one two three"},
    };
    for (const auto& [text, width, wrapped] : cases)
        EXPECT_EQ(text::wrap(text, width), wrapped);
}
