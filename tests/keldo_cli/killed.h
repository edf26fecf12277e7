#pragma once

#include <algorithm>
#include <csignal>
#include <iterator>
#include <stdexcept>

#include <sys/ptrace.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

namespace test
{

// Whether a process stands before a system call that may change files or locks.
inline bool is_about_to_change(pid_t process)
{
    __ptrace_syscall_info call = {};
    if (::ptrace(PTRACE_GET_SYSCALL_INFO, process, sizeof call, &call) <= 0 || call.op != PTRACE_SYSCALL_INFO_ENTRY)
        return false;
    constexpr long only_look[] = {SYS_read,      SYS_close,      SYS_fstat,  SYS_newfstatat,
                                  SYS_statx,     SYS_getdents64, SYS_lseek,  SYS_fcntl,
                                  SYS_getrandom, SYS_brk,        SYS_mmap,   SYS_munmap,
                                  SYS_futex,     SYS_mprotect,   SYS_getpid, SYS_clock_nanosleep};
    return std::ranges::find(only_look, static_cast<long>(call.entry.nr)) == std::end(only_look);
}

// Runs the work in a process of its own that is killed before its n-th call that may change something. Returns whether
// it was killed: false means that it had fewer and ran to its end.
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
    if (::waitpid(child, &status, 0) == child)
        ::ptrace(PTRACE_SETOPTIONS, child, nullptr, PTRACE_O_TRACESYSGOOD);
    ::ptrace(PTRACE_SYSCALL, child, nullptr, nullptr);
    for (int met = 0; ::waitpid(child, &status, 0) == child && WIFSTOPPED(status);) {
        if (is_about_to_change(child) && met++ == n) {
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

// Kills the work at every point at which it can leave something different behind, and each time calls the check.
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
