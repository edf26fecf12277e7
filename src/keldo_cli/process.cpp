/*
 * Starts other programs with pipes as their standard streams, and ends or reaps them. `start`
 * opens the pipes, lets `Start` spawn the program on one end of each, and returns the other ends
 * beside a `Child` that holds the process ID. A caller can then wait for a pipe with `wait_for`,
 * and gets the exit status from `Child::wait` or `Child::end`.
 */
#include "keldo_cli/process.h"

#include "keldo_cli/cancel.h"

#include <algorithm>
#include <cerrno>
#include <csignal>

#include <fcntl.h>
#include <poll.h>
#include <spawn.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

namespace keldo_cli::process
{
namespace
{

using base::Descriptor;

struct Pipe {
    Descriptor reading;
    Descriptor writing;
};

IoResult<Pipe> open_pipe(int flags = 0)
{
    int ends[2];
    // The child gets its ends as copies made by dup2, which don't inherit O_CLOEXEC. The originals
    // close on exec; otherwise the child would hold the writing end of its own input and never see
    // that input end.
    if (::pipe2(ends, O_CLOEXEC | flags) != 0)
        return std::unexpected(error::Io::last());
    return Pipe{Descriptor(ends[0]), Descriptor(ends[1])};
}

// What a child starts with: its standard streams, and signals that act as they do by default.
class Start
{
public:
    Start(const Descriptor& input, const Descriptor& output, const Descriptor& kept, Errors errors)
    {
        ::posix_spawn_file_actions_init(&actions_);
        ::posix_spawn_file_actions_adddup2(&actions_, input.number(), STDIN_FILENO);
        ::posix_spawn_file_actions_adddup2(&actions_, output.number(), STDOUT_FILENO);
        // `Shown` adds no action at all, so the child inherits this program's error output.
        if (errors == Errors::Dropped)
            ::posix_spawn_file_actions_addopen(&actions_, STDERR_FILENO, "/dev/null", O_WRONLY, 0);
        if (errors == Errors::Read)
            ::posix_spawn_file_actions_adddup2(&actions_, output.number(), STDERR_FILENO);
        if (kept)
            ::posix_spawn_file_actions_adddup2(&actions_, kept.number(), STDERR_FILENO);
        ::posix_spawnattr_init(&attributes_);
        // One set serves twice: empty, it is the mask, so nothing is blocked in the child; then it
        // names the signals to reset, because an ignored signal would stay ignored across exec.
        sigset_t signals;
        ::sigemptyset(&signals);
        ::posix_spawnattr_setsigmask(&attributes_, &signals);
        ::sigaddset(&signals, SIGPIPE);
        ::sigaddset(&signals, SIGXFSZ);
        ::posix_spawnattr_setsigdefault(&attributes_, &signals);
        ::posix_spawnattr_setflags(&attributes_, POSIX_SPAWN_SETSIGMASK | POSIX_SPAWN_SETSIGDEF);
    }
    Start(const Start&) = delete;
    Start& operator=(const Start&) = delete;
    ~Start()
    {
        ::posix_spawn_file_actions_destroy(&actions_);
        ::posix_spawnattr_destroy(&attributes_);
    }

    IoResult<pid_t> operator()(const std::string& program, const std::vector<std::string>& arguments) const
    {
        std::vector<char*> argv{const_cast<char*>(program.c_str())};
        for (const auto& argument : arguments)
            argv.push_back(const_cast<char*>(argument.c_str()));
        argv.push_back(nullptr);
        pid_t id = 0;
        // The error number is the return value here; errno isn't the place to look.
        if (const int number = ::posix_spawnp(&id, program.c_str(), &actions_, &attributes_, argv.data(), environ))
            return std::unexpected(error::Io::of(number));
        return id;
    }

private:
    posix_spawn_file_actions_t actions_;
    posix_spawnattr_t attributes_;
};

} // namespace

IoResult<int> Child::end()
{
    // 0 marks a child that was moved away or already reaped. Passed to kill, it would signal this
    // program's whole process group.
    if (id_ == 0)
        return 0;
    ::kill(id_, SIGUSR1);
    // A pidfd becomes readable when the process exits, so the poll returns early for a child that
    // obeys. The ID can't pass to another process before `wait` reaps the child, which keeps the
    // second kill on target.
    const Descriptor running(static_cast<int>(::syscall(SYS_pidfd_open, id_, 0)));
    pollfd exit{running.number(), POLLIN, 0};
    constexpr int patience = 1000; // milliseconds
    ::poll(&exit, 1, patience);
    ::kill(id_, SIGKILL); // means nothing to one that has exited
    return wait();
}

IoResult<int> Child::wait()
{
    // Forgotten before the wait, so that the destructor won't signal an ID that has been reaped.
    const pid_t id = std::exchange(id_, 0);
    int status = 0;
    while (::waitpid(id, &status, 0) < 0)
        if (errno != EINTR)
            return std::unexpected(error::Io::last());
    // An exit with status 3 gives 3, and a death by SIGKILL gives -9.
    return WIFSIGNALED(status) ? -WTERMSIG(status) : WEXITSTATUS(status);
}

IoResult<Piped> start(const std::string& program, const std::vector<std::string>& arguments, Errors errors)
{
    auto input = TRY(open_pipe());
    auto output = TRY(open_pipe());
    // Without blocking, a child that fills this pipe gets an error from its write instead of
    // hanging while nobody reads.
    auto kept = errors == Errors::Kept ? TRY(open_pipe(O_NONBLOCK)) : Pipe{};
    const auto id = TRY(Start(input.reading, output.writing, kept.writing, errors)(program, arguments));
    return Piped{Child(id), std::move(input.writing), std::move(output.reading), std::move(kept.reading)};
}

IoResult<bool> wait_for(const Descriptor& pipe, short event, std::chrono::steady_clock::time_point deadline)
{
    constexpr std::chrono::milliseconds longest{50}; // between two looks at whether the job is cancelled
    while (!cancelled) {
        // Rounded up, so that 0.3 ms left still waits 1 ms instead of counting as over. With 120
        // ms left, the polls last at most 50, 50 and 20 ms.
        const auto left = std::chrono::ceil<std::chrono::milliseconds>(deadline - std::chrono::steady_clock::now());
        if (left.count() <= 0)
            return false;
        pollfd waiting{pipe.number(), event, 0};
        const int ready = ::poll(&waiting, 1, static_cast<int>(std::min(left, longest).count()));
        // This includes a hang-up or an error on the pipe, which the caller's next read or write
        // will find.
        if (ready > 0)
            return true;
        if (ready < 0 && errno != EINTR)
            return std::unexpected(error::Io::last());
    }
    return false;
}

} // namespace keldo_cli::process
