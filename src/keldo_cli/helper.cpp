#include "keldo_cli/helper.h"

#include <algorithm>
#include <cerrno>
#include <csignal>
#include <cstdlib>
#include <system_error>
#include <thread>

#include <fcntl.h>
#include <fmt/format.h>
#include <spawn.h>
#include <sys/wait.h>

namespace keldo_cli::helper
{
namespace
{

using base::Descriptor;

constexpr std::size_t chunk_size = 8192;
constexpr std::size_t waiting_chunks = 4;
constexpr std::chrono::milliseconds longest_wait{50};
constexpr double longest_limit = 3600; // that the companion takes

std::unexpected<error::Io> fail(int number, std::string_view text)
{
    return std::unexpected(error::Io{number, std::string(text)});
}

struct Pipe {
    Descriptor reading;
    Descriptor writing;
};

IoResult<Pipe> open_pipe()
{
    int ends[2];
    if (::pipe2(ends, O_CLOEXEC) != 0)
        return std::unexpected(error::Io::last());
    return Pipe{Descriptor(ends[0]), Descriptor(ends[1])};
}

// What a child starts with: the two pipes as its input and output, and signals that act as they do by default.
class Start
{
public:
    Start(int input, int output)
    {
        ::posix_spawn_file_actions_init(&actions_);
        ::posix_spawn_file_actions_adddup2(&actions_, input, STDIN_FILENO);
        ::posix_spawn_file_actions_adddup2(&actions_, output, STDOUT_FILENO);
        ::posix_spawnattr_init(&attributes_);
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
        if (const int number = ::posix_spawnp(&id, program.c_str(), &actions_, &attributes_, argv.data(), environ))
            return std::unexpected(error::Io::of(number));
        return id;
    }

private:
    posix_spawn_file_actions_t actions_;
    posix_spawnattr_t attributes_;
};

IoResult<base::Bytes> read_chunk(const Descriptor& output)
{
    base::Bytes chunk(chunk_size);
    ssize_t length = 0;
    do {
        length = ::read(output.number(), chunk.data(), chunk.size());
    } while (length < 0 && errno == EINTR);
    if (length < 0)
        return std::unexpected(error::Io::last());
    chunk.resize(static_cast<std::size_t>(length));
    return chunk;
}

IoResult<void> write_whole(const Descriptor& input, base::ByteView bytes)
{
    while (!bytes.empty()) {
        const auto length = ::write(input.number(), bytes.data(), bytes.size());
        if (length < 0 && errno != EINTR)
            return std::unexpected(error::Io::last());
        bytes = bytes.subspan(static_cast<std::size_t>(std::max<ssize_t>(length, 0)));
    }
    return {};
}

} // namespace

IoResult<std::filesystem::path> path()
{
    if (const char* const named = std::getenv("KELDO_MAC_HELPER"))
        return named;
    std::error_code failure;
    const auto program = std::filesystem::read_symlink("/proc/self/exe", failure);
    if (failure)
        return std::unexpected(error::Io::of(failure.value()));
    return program.parent_path() / "keldo-mac-helper";
}

std::vector<std::string> arguments(std::string_view mode, Seconds limit)
{
    const auto seconds = static_cast<int>(std::clamp(limit.count(), 1.0, longest_limit));
    return {std::string(mode), "--timeout", std::to_string(seconds)};
}

void Child::end()
{
    const pid_t id = std::exchange(id_, 0);
    if (id == 0 || ::waitpid(id, nullptr, WNOHANG) != 0)
        return;
    ::kill(id, SIGKILL);
    while (::waitpid(id, nullptr, 0) < 0 && errno == EINTR) {
    }
}

Result<HelperStream> HelperStream::spawn(const std::filesystem::path& program,
                                         const std::vector<std::string>& arguments, Seconds limit)
{
    const auto now = Clock::now();
    if (!(limit < Clock::time_point::max() - now))
        return std::unexpected(error::Config{"timeout out of range"});
    auto input = TRY(open_pipe());
    auto output = TRY(open_pipe());
    const auto id = Start(input.reading.number(), output.writing.number())(program, arguments);
    if (!id)
        return std::unexpected(error::Config{
            fmt::format("cannot start native helper {}: {}; run scripts/build-desktop-companion.sh or set "
                        "KELDO_MAC_HELPER",
                        program.string(), id.error().text)});
    HelperStream stream(Child(*id), now + std::chrono::duration_cast<Clock::duration>(limit));
    TRY(stream.start_threads(std::move(input.writing), std::move(output.reading)));
    return stream;
}

HelperStream::HelperStream(Child child, Clock::time_point deadline)
    : child_(std::move(child)),
      chunks_(std::make_shared<Chunks>(waiting_chunks)),
      requests_(std::make_shared<Requests>(1)),
      deadline_(deadline),
      cancel_(native_host::cancel::current())
{
}

// The threads end by themselves once the child is dead or nobody listens. Nobody waits for them, because a program that
// the child had started could keep its pipes open.
IoResult<void> HelperStream::start_threads(base::Descriptor input, base::Descriptor output)
{
    const auto read_output = [chunks = chunks_](const Descriptor& from) {
        bool more = true;
        while (more) {
            auto chunk = read_chunk(from);
            more = chunk && !chunk->empty();
            more = chunks->send(std::move(chunk)) && more;
        }
        chunks->close();
    };
    const auto write_input = [requests = requests_](const Descriptor& to) {
        while (const auto request = requests->receive()) {
            const auto written = write_whole(to, request->bytes);
            // The next write must find the channel closed, so this comes before the reply.
            if (!written)
                requests->close();
            request->reply->send(written);
        }
    };
    try {
        std::thread(read_output, std::move(output)).detach();
        std::thread(write_input, std::move(input)).detach();
    } catch (const std::system_error& failure) {
        return std::unexpected(error::Io::of(failure.code().value()));
    }
    return {};
}

HelperStream::~HelperStream()
{
    stop();
    if (chunks_)
        chunks_->close();
}

IoResult<void> HelperStream::check_cancel() const
{
    if (cancel_ && cancel_->load(std::memory_order_acquire))
        return fail(ECONNABORTED, "native helper job cancelled");
    return {};
}

template<class T>
IoResult<T> HelperStream::wait_for(Channel<IoResult<T>>& channel, std::string_view when_closed) const
{
    while (true) {
        const auto left = deadline_ - Clock::now();
        if (left <= Clock::duration::zero())
            return fail(ETIMEDOUT, "native helper overall timeout");
        auto received = channel.receive(std::min<Clock::duration>(left, longest_wait));
        if (received)
            return *std::move(received);
        if (received.error() == Channel<IoResult<T>>::Silence::Closed)
            return fail(EPIPE, when_closed);
        TRY(check_cancel());
    }
}

IoResult<std::size_t> HelperStream::read(std::span<std::uint8_t> buffer)
{
    TRY(check_cancel());
    if (buffer.empty())
        return 0;
    if (position_ == current_.size()) {
        current_ = TRY(wait_for(*chunks_, "native helper reader unavailable"));
        position_ = 0;
    }
    const auto length = std::min(buffer.size(), current_.size() - position_);
    std::copy_n(current_.begin() + static_cast<std::ptrdiff_t>(position_), length, buffer.begin());
    position_ += length;
    return length;
}

IoResult<void> HelperStream::write_all(base::ByteView bytes)
{
    if (bytes.empty())
        return {};
    TRY(check_cancel());
    if (!requests_)
        return fail(EPIPE, "helper stopped");
    const auto reply = std::make_shared<Reply>(1);
    constexpr std::string_view unavailable = "native helper writer unavailable";
    if (!requests_->offer({base::copy(bytes), reply}))
        return fail(EPIPE, unavailable);
    return wait_for(*reply, unavailable);
}

IoResult<void> HelperStream::shutdown_write()
{
    stop();
    return {};
}

void HelperStream::stop()
{
    if (const auto requests = std::exchange(requests_, nullptr))
        requests->close();
    child_.end();
}

} // namespace keldo_cli::helper
