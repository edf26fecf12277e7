#include "keldo_mac_helper/StandardIO.h"

#include <array>
#include <cerrno>
#include <csignal>

#include <fcntl.h>
#include <poll.h>

namespace keldo_mac_helper
{
namespace
{

constexpr std::size_t bytesPerEvent = 16'384;

bool isTransient(int errorNumber)
{
    return errorNumber == EAGAIN || errorNumber == EINTR;
}

Result<void> makeNonBlocking(int descriptor)
{
    // A terminal belongs to other programs, too, which it would fail from then on.
    if (isatty(descriptor) == 1)
        return {};
    const int flags = fcntl(descriptor, F_GETFL);
    if (flags < 0 || fcntl(descriptor, F_SETFL, flags | O_NONBLOCK) < 0)
        return failure("cannot configure nonblocking pipes: " + systemText(errno));
    return {};
}

} // namespace

Result<std::unique_ptr<StandardIO>> StandardIO::create(platform::MainQueue& queue, int input, int output)
{
    // Writing to a closed pipe is an error like any other.
    std::signal(SIGPIPE, SIG_IGN);
    TRY(makeNonBlocking(input));
    TRY(makeNonBlocking(output));
    return std::unique_ptr<StandardIO>(new StandardIO(queue, input, output));
}

StandardIO::StandardIO(platform::MainQueue& queue, int input, int output)
    : inputDescriptor_(input),
      outputDescriptor_(output),
      input_(queue.whenReadable(input, [this] { readInput(); })),
      output_(queue.whenWritable(output, [this] { writeOutput(); }))
{
    output_->suspend();
}

Result<void> StandardIO::send(base::ByteView bytes)
{
    TRY(queue_.append(bytes));
    if (!queue_.isEmpty() && !outputActive_) {
        outputActive_ = true;
        output_->resume();
    }
    return {};
}

bool StandardIO::hasReader() const
{
    pollfd output{outputDescriptor_, 0, 0};
    return ::poll(&output, 1, 0) == 0;
}

void StandardIO::readInput()
{
    std::array<std::uint8_t, bytesPerEvent> buffer;
    const auto length = ::read(inputDescriptor_, buffer.data(), buffer.size());
    if (length > 0) {
        if (onInput)
            report(onInput(base::ByteView(buffer).first(static_cast<std::size_t>(length))));
    } else if (length == 0) {
        input_.reset();
        if (onEOF)
            report(onEOF());
    } else if (!isTransient(errno)) {
        report(failure("stdin read failed: " + systemText(errno)));
    }
}

void StandardIO::writeOutput()
{
    const auto chunk = queue_.prefix(bytesPerEvent);
    const auto length = ::write(outputDescriptor_, chunk.data(), chunk.size());
    if (length < 0 && !isTransient(errno))
        return report(failure("stdout closed or write failed: " + systemText(errno)));
    if (length > 0)
        queue_.consume(static_cast<std::size_t>(length));
    if (!queue_.isEmpty() || !outputActive_)
        return;
    outputActive_ = false;
    output_->suspend();
    if (onDrain)
        onDrain();
}

void StandardIO::report(const Result<void>& result) const
{
    if (!result && onError)
        onError(result.error());
}

} // namespace keldo_mac_helper
