#include "keldo_cli/console.h"

#include <array>

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

using namespace keldo_cli;

// As when another program made the shared stream one that doesn't wait.
TEST(Console, WaitsForASlowReader)
{
    constexpr std::size_t length = 1 << 20; // more than a pipe holds
    std::array<int, 2> ends{};
    ASSERT_EQ(::pipe(ends.data()), 0);
    ASSERT_EQ(::fcntl(ends[1], F_SETFL, O_NONBLOCK), 0);
    const pid_t child = ::fork();
    if (child == 0) {
        ::dup2(ends[1], STDOUT_FILENO);
        ::_exit(console::print(std::string(length, 'x')) ? 0 : 1);
    }
    ::close(ends[1]);
    ::usleep(100'000);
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
