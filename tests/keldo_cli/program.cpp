/*
 * Starts a program with pipes for its standard streams, feeds it and collects what it says.
 * read_some does the reading, from both outputs at once so that neither fills up and blocks the
 * program; wait_for, read, value and finish call it in loops up to a deadline. A descriptor of -1
 * is closed, and an id_ of -1 has nothing left to wait for, which the destructor relies on.
 */
#include "tests/keldo_cli/program.h"

#include <array>
#include <csignal>
#include <cstdlib>
#include <stdexcept>

#include <fcntl.h>
#include <poll.h>
#include <sys/wait.h>
#include <unistd.h>

namespace test
{
namespace
{

constexpr std::chrono::seconds patience{60};

// Returns the reading end first. O_CLOEXEC keeps the spare ends out of the started program, which
// would otherwise hold its own input open and not see its end; copies made by dup2 don't inherit
// the flag.
std::pair<int, int> make_pipe()
{
    std::array<int, 2> ends{};
    if (::pipe2(ends.data(), O_CLOEXEC) != 0)
        throw std::runtime_error("no pipe");
    return {ends[0], ends[1]};
}

void close(int& descriptor)
{
    if (descriptor >= 0)
        ::close(std::exchange(descriptor, -1));
}

} // namespace

Program::Program(const std::string& name, const std::vector<std::string>& arguments, const Environment& environment)
{
    // Writing to a program that has ended then fails with an error, which type handles, instead of
    // killing the tests.
    std::signal(SIGPIPE, SIG_IGN);
    const auto path = name.find('/') == std::string::npos ? BUILT_PROGRAMS + name : name;
    std::vector<char*> pointers{const_cast<char*>(path.c_str())};
    for (const auto& argument : arguments)
        pointers.push_back(const_cast<char*>(argument.c_str()));
    pointers.push_back(nullptr);

    auto [input, their_input] = make_pipe();
    auto [output, their_output] = make_pipe();
    auto [errors, their_errors] = make_pipe();
    // The tests write to the input, so its ends change places: input becomes the writing end.
    std::swap(input, their_input);
    id_ = ::fork();
    if (id_ == 0) {
        ::dup2(their_input, 0);
        ::dup2(their_output, 1);
        ::dup2(their_errors, 2);
        // The tests may run behind a shell that ignores interrupts.
        for (const int signal : {SIGPIPE, SIGINT})
            std::signal(signal, SIG_DFL);
        ::unsetenv("KELDO_CLI_HOME");
        // Comes after unsetenv, so that a caller can still set KELDO_CLI_HOME.
        for (const auto& [variable, value] : environment)
            ::setenv(variable.c_str(), value.c_str(), 1);
        ::execv(path.c_str(), pointers.data());
        ::_exit(127);
    }
    ::close(their_input);
    ::close(their_output);
    ::close(their_errors);
    input_ = input;
    output_ = output;
    errors_ = errors;
}

Program::~Program()
{
    close(input_);
    close(output_);
    close(errors_);
    // After finish, id_ is -1, and kill with -1 would reach every process it may signal.
    if (id_ > 0) {
        ::kill(id_, SIGKILL);
        ::waitpid(id_, nullptr, 0);
    }
}

void Program::type(std::string_view input)
{
    while (!input.empty()) {
        const auto count = ::write(input_, input.data(), input.size());
        if (count < 0)
            return; // the program has ended, and its status will say why
        input.remove_prefix(static_cast<std::size_t>(count));
    }
}

void Program::close_input()
{
    close(input_);
}

void Program::close_output()
{
    close(output_);
}

bool Program::read_some(std::chrono::steady_clock::time_point deadline)
{
    // Rounded up, so that a last 0.3 ms waits for 1 ms instead of counting as over.
    const auto left = std::chrono::ceil<std::chrono::milliseconds>(deadline - std::chrono::steady_clock::now());
    // poll skips negative descriptors, so a closed output can stay in the list.
    std::array<pollfd, 2> streams{{{output_, POLLIN, 0}, {errors_, POLLIN, 0}}};
    if (left.count() <= 0 || ::poll(streams.data(), streams.size(), static_cast<int>(left.count())) <= 0)
        throw std::runtime_error("the program is silent; it said: " + out_ + err_);
    const auto read = [](const pollfd& stream, int& descriptor, std::string& text) {
        // A hangup without data also counts: read then gives 0, and the descriptor is closed.
        if (stream.fd < 0 || stream.revents == 0)
            return;
        std::array<char, 65536> buffer;
        const auto count = ::read(descriptor, buffer.data(), buffer.size());
        if (count > 0)
            text.append(buffer.data(), static_cast<std::size_t>(count));
        else
            close(descriptor);
    };
    read(streams[0], output_, out_);
    read(streams[1], errors_, err_);
    return output_ >= 0 || errors_ >= 0;
}

const std::string& Program::wait_for(std::string_view text)
{
    const auto deadline = std::chrono::steady_clock::now() + patience;
    for (;;) {
        // What was read earlier is searched first, so an old match returns at once unless forget
        // or read has removed it.
        for (const auto* const output : {&out_, &err_})
            if (output->find(text) != std::string::npos)
                return *output;
        if (!read_some(deadline))
            throw std::runtime_error("the program ended without saying " + std::string(text) + ": " + out_ + err_);
    }
}

std::string Program::read(std::size_t count)
{
    const auto deadline = std::chrono::steady_clock::now() + patience;
    while (out_.size() < count)
        if (!read_some(deadline) && out_.size() < count)
            throw std::runtime_error("the program ended in the middle of: " + out_ + err_);
    auto bytes = out_.substr(0, count);
    out_.erase(0, count);
    return bytes;
}

void Program::forget()
{
    out_.clear();
    err_.clear();
}

std::string Program::value(std::string_view label)
{
    // A reference, so the text grows with each read_some while start stays valid.
    const auto& output = wait_for(label);
    const auto start = output.find(label) + label.size();
    const auto deadline = std::chrono::steady_clock::now() + patience;
    while (output.find('\n', start) == std::string::npos)
        read_some(deadline);
    return output.substr(start, output.find('\n', start) - start);
}

Finished Program::finish()
{
    close_input();
    const auto deadline = std::chrono::steady_clock::now() + patience;
    // Stops once both are closed, as poll would then wait in vain until the deadline.
    while ((output_ >= 0 || errors_ >= 0) && read_some(deadline)) {
    }
    int status = 0;
    ::waitpid(std::exchange(id_, -1), &status, 0);
    // A program killed by SIGKILL, signal 9, gives -9.
    return {WIFSIGNALED(status) ? -WTERMSIG(status) : WEXITSTATUS(status), std::move(out_), std::move(err_)};
}

} // namespace test
