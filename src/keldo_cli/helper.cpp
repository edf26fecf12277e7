#include "keldo_cli/helper.h"

#include "base/text.h"
#include "keldo_cli/cancel.h"

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <system_error>

#include <fcntl.h>
#include <fmt/format.h>
#include <poll.h>
#include <unistd.h>

namespace keldo_cli::helper
{
namespace
{

constexpr double longest_limit = 3600; // that the companion takes

std::unexpected<error::Io> fail(int number, std::string_view text)
{
    return std::unexpected(error::Io{number, std::string(text)});
}

IoResult<void> check_cancel()
{
    if (cancelled)
        return fail(ECONNABORTED, "native helper job cancelled");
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

Result<HelperStream> HelperStream::spawn(const std::filesystem::path& program,
                                         const std::vector<std::string>& arguments, Seconds limit,
                                         process::Errors errors)
{
    const auto now = Clock::now();
    if (!(limit < Clock::time_point::max() - now))
        return std::unexpected(error::Config{"timeout out of range"});
    auto started = process::start(program, arguments, errors);
    if (!started)
        return std::unexpected(error::Config{
            fmt::format("cannot start native helper {}: {}; run scripts/build-desktop-companion.sh or set "
                        "KELDO_MAC_HELPER",
                        program.string(), started.error().text)});
    for (const auto* const pipe : {&started->input, &started->output})
        if (::fcntl(pipe->number(), F_SETFL, O_NONBLOCK) != 0)
            return std::unexpected(error::Io::last());
    return HelperStream(*std::move(started), now + std::chrono::duration_cast<Clock::duration>(limit));
}

HelperStream::HelperStream(process::Piped program, Clock::time_point deadline)
    : program_(std::move(program)), deadline_(deadline)
{
}

// After a failed call, waits until another try may succeed. Returns the error if waiting doesn't help.
IoResult<void> HelperStream::retry(const base::Descriptor& pipe, short event) const
{
    if (errno != EINTR && errno != EAGAIN)
        return std::unexpected(error::Io::last());
    if (TRY(process::wait_for(pipe, event, deadline_)))
        return {};
    TRY(check_cancel());
    return fail(ETIMEDOUT, "native helper overall timeout: open and unlock Keldo, keep it near, and try again");
}

// A companion that fails before it has sent anything never reached the phone.
IoResult<void> HelperStream::check_end()
{
    if (heard_ || !program_.input)
        return {};
    const auto status = TRY(program_.child.end()); // its pipes close as it exits, so this cuts nothing short
    if (status > 0)
        return fail(EIO, "the desktop companion ended before it reached Keldo" + reason());
    return {};
}

// The companion's last message, or where to read it.
std::string HelperStream::reason() const
{
    if (!program_.errors)
        return "; it says why above";
    base::ByteArray<4096> buffer;
    std::string all;
    for (ssize_t length = 0; (length = ::read(program_.errors.number(), buffer.data(), buffer.size())) > 0;)
        all += base::text_of(base::ByteView(buffer).first(static_cast<std::size_t>(length)));
    const auto said = base::trim(all);
    return ": " + base::neutralize(said.substr(said.rfind('\n') + 1), 256);
}

IoResult<std::size_t> HelperStream::read(std::span<std::uint8_t> buffer)
{
    TRY(check_cancel());
    if (buffer.empty())
        return 0;
    auto& output = program_.output;
    if (!output)
        return fail(EPIPE, "native helper reader unavailable");
    for (;;) {
        const auto count = ::read(output.number(), buffer.data(), buffer.size());
        if (count == 0) {
            output.close();
            TRY(check_end());
        }
        heard_ |= count > 0;
        if (count >= 0)
            return static_cast<std::size_t>(count);
        TRY(retry(output, POLLIN));
    }
}

IoResult<void> HelperStream::write_all(base::ByteView bytes)
{
    TRY(check_cancel());
    const auto& input = program_.input;
    if (!input)
        return fail(EPIPE, "helper stopped");
    while (!bytes.empty()) {
        const auto count = ::write(input.number(), bytes.data(), bytes.size());
        if (count < 0 && errno == EPIPE) {
            TRY(check_end());
            return std::unexpected(error::Io::of(EPIPE));
        }
        if (count >= 0)
            bytes = bytes.subspan(static_cast<std::size_t>(count));
        else
            TRY(retry(input, POLLOUT));
    }
    return {};
}

IoResult<void> HelperStream::shutdown_write()
{
    stop();
    return {};
}

void HelperStream::stop()
{
    (void)program_.child.end();
    program_.input.close();
}

} // namespace keldo_cli::helper
