#include "keldo_cli/console.h"

#include "keldo_cli/text.h"

#include <cerrno>

#include <fmt/format.h>
#include <poll.h>
#include <sys/ioctl.h>
#include <unistd.h>

namespace keldo_cli::console
{
namespace
{

constexpr std::size_t max_line = 4096;

// Whether a call that failed is worth another try. Another program that shares the stream may have made it
// non-blocking; then this waits until the stream is ready.
bool may_try_again(int stream, short event)
{
    if (errno != EAGAIN)
        return errno == EINTR;
    pollfd ready{stream, event, 0};
    (void)::poll(&ready, 1, -1);
    return true;
}

std::expected<void, error::Io> write_all(int stream, std::string_view text)
{
    while (!text.empty()) {
        const auto count = ::write(stream, text.data(), text.size());
        if (count < 0 && !may_try_again(stream, POLLOUT))
            return std::unexpected(error::Io::last());
        text.remove_prefix(count < 0 ? 0 : static_cast<std::size_t>(count));
    }
    return {};
}

// The columns of the terminal behind a stream; nothing for a file or a pipe.
std::size_t width_of(int stream)
{
    winsize window = {};
    return ::isatty(stream) == 1 && ::ioctl(stream, TIOCGWINSZ, &window) == 0 ? window.ws_col : 0;
}

} // namespace

Outcome<void> print_prose(std::string_view text)
{
    return print(text::wrap(text, width_of(STDOUT_FILENO)));
}

Outcome<void> print(std::string_view text)
{
    return during("writing the output", write_all(STDOUT_FILENO, text));
}

void notice(std::string_view text)
{
    (void)write_all(STDERR_FILENO, text::wrap(text::neutralize_lines(text), width_of(STDERR_FILENO)));
}

std::expected<std::optional<std::string>, error::Io> read_line()
{
    std::string line;
    while (!line.ends_with('\n')) {
        std::uint8_t byte = 0;
        if (TRY(read({&byte, 1})) == 0)
            break;
        if (line.size() == max_line)
            return std::unexpected(error::Io{0, fmt::format("a line of the input is longer than {} bytes", max_line)});
        line += static_cast<char>(byte);
    }
    if (line.empty())
        return std::nullopt;
    return line;
}

IoResult<std::size_t> read(std::span<std::uint8_t> buffer)
{
    for (;;) {
        const auto count = ::read(STDIN_FILENO, buffer.data(), buffer.size());
        if (count >= 0)
            return static_cast<std::size_t>(count);
        if (!may_try_again(STDIN_FILENO, POLLIN))
            return std::unexpected(error::Io::last());
    }
}

} // namespace keldo_cli::console
