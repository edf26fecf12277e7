#pragma once

#include "base/bytes.h"
#include "base/descriptor.h"
#include "keldo_cli/error.h"
#include "keldo_cli/process.h"
#include "keldo_cli/transport.h"

#include <chrono>
#include <filesystem>
#include <span>
#include <string>
#include <string_view>
#include <vector>

// The companion program, which reaches the phone over Bluetooth and reads its codes with the camera: one child process
// for each job.
namespace keldo_cli::helper
{

using Seconds = std::chrono::duration<double>;

// Where the companion is: named by KELDO_MAC_HELPER, else beside this program.
IoResult<std::filesystem::path> path();

// The arguments that start a mode with a time limit. The companion takes whole seconds from 1 to 3600, so the caller
// has to enforce a longer limit itself.
std::vector<std::string> arguments(std::string_view mode, Seconds limit);

// What becomes of the companion's messages. In the browser's host nobody sees them, so it keeps them for its answers.
inline process::Errors messages = process::Errors::Shown;

// The companion's standard input and output as one stream of bytes, for one thread. The time limit covers the whole job
// from its start.
class HelperStream final : public transport::ByteStream
{
public:
    static Result<HelperStream> spawn(const std::filesystem::path& program, const std::vector<std::string>& arguments,
                                      Seconds limit, process::Errors errors = messages);

    // Waits for at least one byte, unless the buffer is empty. 0 is the end of the stream.
    IoResult<std::size_t> read(std::span<std::uint8_t> buffer) override;
    // Returns once the child's pipe has taken all the bytes.
    IoResult<void> write_all(base::ByteView bytes) override;
    // Ends the child. What it had written can still be read.
    void stop();
    IoResult<void> shutdown_write() override;

private:
    using Clock = std::chrono::steady_clock;

    HelperStream(process::Piped program, Clock::time_point deadline);
    IoResult<void> retry(const base::Descriptor& pipe, short event) const;
    IoResult<void> check_end();
    std::string reason() const;

    process::Piped program_;
    bool heard_ = false;
    Clock::time_point deadline_;
};

} // namespace keldo_cli::helper
