#pragma once

#include <csignal>
#include <stdexcept>

#include <sys/ptrace.h>
#include <sys/wait.h>
#include <unistd.h>

namespace test
{

// Runs the work in a process of its own that is killed at its n-th stop before or after a system call. Returns whether
// it was killed: false means that it had fewer stops and ran to its end.
template<class Work>
bool killed_at(int n, Work work)
{
    const pid_t child = ::fork();
    if (child == 0) {
        if (::ptrace(PTRACE_TRACEME, 0, nullptr, nullptr) != 0)
            ::_exit(1);
        ::raise(SIGSTOP);
        work();
        ::_exit(0);
    }
    int status = 0;
    for (int stop = 0; ::waitpid(child, &status, 0) == child && WIFSTOPPED(status); ++stop) {
        if (stop == n) {
            ::kill(child, SIGKILL);
            ::waitpid(child, &status, 0);
            return true;
        }
        ::ptrace(PTRACE_SYSCALL, child, nullptr, nullptr);
    }
    if (!WIFEXITED(status) || WEXITSTATUS(status) != 0)
        throw std::runtime_error("the traced process failed");
    return false;
}

// Kills the work between any two of its system calls, and each time calls the check.
template<class Work, class Check>
int killed_everywhere(Work work, Check check)
{
    int stops = 0;
    while (killed_at(stops, work)) {
        check();
        ++stops;
    }
    check();
    return stops;
}

} // namespace test
