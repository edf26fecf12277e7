#pragma once

#include "base/bytes.h"
#include "base/descriptor.h"
#include "keldo_cli/channel.h"
#include "keldo_cli/error.h"
#include "keldo_cli/native_host/cancel.h"
#include "keldo_cli/transport.h"

#include <chrono>
#include <expected>
#include <filesystem>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include <sys/types.h>

// The companion program, which reaches the phone over Bluetooth and reads its codes with the camera: one child process
// for each job.
namespace keldo_cli::helper
{

using Seconds = std::chrono::duration<double>;

template<class T>
using IoResult = std::expected<T, error::Io>;

// Where the companion is: named by KELDO_MAC_HELPER, else beside this program.
IoResult<std::filesystem::path> path();

// The arguments that start a mode with a time limit. The companion takes whole seconds from 1 to 3600, so a longer
// limit is the caller's alone to keep.
std::vector<std::string> arguments(std::string_view mode, Seconds limit);

// A running child, killed and waited for at the latest when it is destroyed.
class Child
{
public:
    explicit Child(pid_t id) : id_(id) {}
    Child(Child&& other) noexcept : id_(std::exchange(other.id_, 0)) {}
    ~Child() { end(); }

    void end();

private:
    pid_t id_;
};

// The companion's standard input and output as one stream of bytes, for one thread. The time limit covers the whole job
// from its start.
class HelperStream final : public transport::ByteStream
{
public:
    static Result<HelperStream> spawn(const std::filesystem::path& program, const std::vector<std::string>& arguments,
                                      Seconds limit);
    HelperStream(HelperStream&&) = default;
    ~HelperStream() override;

    // Waits for at least one byte, unless the buffer is empty. 0 is the end of the stream.
    IoResult<std::size_t> read(std::span<std::uint8_t> buffer) override;
    // Returns once the child's pipe has taken all the bytes.
    IoResult<void> write_all(base::ByteView bytes) override;
    // Ends the child. What it had written can still be read.
    void stop();
    IoResult<void> shutdown_write() override;

private:
    using Clock = std::chrono::steady_clock;
    using Chunks = Channel<IoResult<base::Bytes>>;
    using Reply = Channel<IoResult<void>>;
    struct Request {
        base::Bytes bytes;
        std::shared_ptr<Reply> reply;
    };
    using Requests = Channel<Request>;

    HelperStream(Child child, Clock::time_point deadline);
    IoResult<void> start_threads(base::Descriptor input, base::Descriptor output);
    IoResult<void> check_cancel() const;
    template<class T>
    IoResult<T> wait_for(Channel<IoResult<T>>& channel, std::string_view when_closed) const;

    Child child_;
    std::shared_ptr<Chunks> chunks_;
    std::shared_ptr<Requests> requests_; // null once stopped
    base::Bytes current_;                // the chunk that is being read
    std::size_t position_ = 0;
    Clock::time_point deadline_;
    native_host::cancel::Flag cancel_; // may be null
};

} // namespace keldo_cli::helper
