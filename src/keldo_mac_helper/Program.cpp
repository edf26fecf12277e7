/*
 * Picks the mode from the first argument and turns its outcome into an exit status. The short
 * modes do their work and return, while `ble` and `scan-qr` set up a `RunningMode` and stay in the
 * loop of the main queue. From then on signals, the deadline, the parent's exit, I/O errors and
 * the mode itself lead to `finish`, which stops the mode and ends the process. Errors returned
 * before the loop travel back to `runProgram`, which prints them.
 */
#include "keldo_mac_helper/Program.h"

#include "keldo_mac_helper/BluetoothCentral.h"
#include "keldo_mac_helper/CameraScanner.h"
#include "keldo_mac_helper/Options.h"
#include "keldo_mac_helper/SelfTest.h"
#include "keldo_mac_helper/StandardIO.h"

#include <csignal>
#include <cstdio>
#include <cstdlib>

#include <fmt/format.h>
#include <unistd.h>

namespace keldo_mac_helper
{
namespace
{

constexpr platform::Seconds parentCheckInterval{0.25};

// A mode that keeps running until something ends the process.
class RunningMode
{
public:
    RunningMode(platform::Platform& platform, std::string name) : platform_(platform), name_(std::move(name)) {}

    Result<void> start(const Options& options);

private:
    void startBluetooth(const Options& options);
    void startCamera();
    void stopCamera();
    void watch(const Options& options);
    void checkParent();
    void finish(const std::optional<std::string>& message, int status);

    platform::Platform& platform_;
    std::string name_;
    std::unique_ptr<StandardIO> io_;
    std::unique_ptr<BluetoothCentral> bluetooth_;
    std::shared_ptr<CameraScanner> camera_;
    std::vector<std::unique_ptr<platform::Source>> watches_;
    // Taken at construction, as the value that `checkParent` compares with.
    pid_t parent_ = getppid();
    bool stopping_ = false;
};

Result<void> RunningMode::start(const Options& options)
{
    io_ = TRY(StandardIO::create(platform_.mainQueue()));
    // This must be set before the mode starts, because `startCamera` wraps the handler that it
    // finds here.
    io_->onError = [this](const HelperError& error) { finish("transport I/O: " + error.message, 1); };
    // The camera's threads must find the signals blocked, or these would end the process on the spot.
    watch(options);
    if (name_ == "ble")
        startBluetooth(options);
    else
        startCamera();
    return {};
}

void RunningMode::startBluetooth(const Options& options)
{
    bluetooth_ = std::make_unique<BluetoothCentral>(
        platform_, *io_, options.device, [this](const auto& message, int status) { finish(message, status); });
    io_->onInput = [this](base::ByteView bytes) { return bluetooth_->accept(bytes); };
    io_->onEOF = [this] { return bluetooth_->endInput(); };
    io_->onDrain = [this] { bluetooth_->outputDrained(); };
    // The central starts last, when input, end of input and drained output already have their
    // handlers.
    bluetooth_->start();
}

void RunningMode::startCamera()
{
    camera_ = std::make_shared<CameraScanner>(platform_, *io_,
                                              [this](const auto& message, int status) { finish(message, status); });
    io_->onInput = [](base::ByteView) -> Result<void> {
        return failure("scan-qr stdin is control-only; close it to stop scanning");
    };
    io_->onEOF = [this]() -> Result<void> {
        stopCamera();
        return {};
    };
    // Who has read enough says so by leaving, while the camera may see nothing more to print.
    const auto checkReader = [this] {
        if (!io_->hasReader())
            finish({}, 0);
    };
    // The reader is checked first: if it has left, `finish` ends the process with status 0, and
    // the old handler, which would make the same error a failure with status 1, isn't reached.
    io_->onError = [checkReader, onError = io_->onError](const HelperError& error) {
        checkReader();
        onError(error);
    };
    watches_.push_back(platform_.mainQueue().every(parentCheckInterval, checkReader));
    camera_->start();
}

void RunningMode::stopCamera()
{
    // The capture stops first, so that no new lines join those still waiting. Since `finish` ends
    // the process at once, it has to wait until these are written.
    camera_->stop();
    const auto end = [this] { finish("camera stopped: stdin EOF", 0); };
    if (io_->pendingOutput() > 0)
        io_->onDrain = end;
    else
        end();
}

void RunningMode::watch(const Options& options)
{
    auto& queue = platform_.mainQueue();
    watches_.push_back(queue.every(parentCheckInterval, [this] { checkParent(); }));
    for (const int signal : {SIGINT, SIGTERM})
        watches_.push_back(queue.onSignal(signal, [this] { finish("interrupted", 1); }));
    // The coordinator has what it wanted, or says itself why it gives up.
    watches_.push_back(queue.onSignal(SIGUSR1, [this] { finish({}, 1); }));
    watches_.push_back(queue.after(options.deadline, [this, deadline = options.deadline] {
        const auto seconds = fmt::format("{}", deadline.count());
        // A whole number gets its decimal here: 300 is shown as "300.0", while 2.5 stays as it is.
        const auto* const fraction = seconds.contains('.') ? "" : ".0";
        finish(fmt::format("{} timed out after {}{} seconds", name_, seconds, fraction), 1);
    }));
}

void RunningMode::checkParent()
{
    // A process whose parent exits gets another one, so the number changes. If that happened
    // before it was recorded, it can already be 1 and would never change, hence the second test.
    if (getppid() != parent_ || parent_ == 1)
        finish("parent exited", 1);
}

void RunningMode::finish(const std::optional<std::string>& message, int status)
{
    // The first reason counts. A later call, even one made while the mode is being stopped, does
    // nothing.
    if (std::exchange(stopping_, true))
        return;
    // `_Exit` flushes no stdio buffers; the message still gets out because `diagnostic` writes
    // straight to the descriptor.
    if (message)
        diagnostic(*message);
    if (bluetooth_)
        bluetooth_->stop();
    if (camera_)
        camera_->stop();
    // Nothing may keep the process from ending here, be it a camera that doesn't answer.
    std::_Exit(status);
}

Result<int> runMode(const std::string& mode, std::span<const std::string> arguments, platform::Platform& platform)
{
    const auto options = TRY(Options::parse(mode, arguments));
    RunningMode running(platform, mode);
    TRY(running.start(options));
    platform.mainQueue().run();
    // Reached only if the loop returns; the usual way out is `finish`, with a status of its own.
    return EXIT_FAILURE;
}

Result<int> decodeFile(const std::string& path)
{
    const auto image = TRY(platform::loadImage(path));
    const auto texts = TRY(decodeQR(image));
    if (texts.empty())
        return failure("no UR QR code found");
    for (const auto& text : texts)
        std::puts(text.c_str());
    // `puts` may only fill a buffer. Flushing here brings a failed write to light while it can
    // still change the exit status.
    if (std::fflush(stdout) != 0)
        return failure("stdout closed or write failed: " + systemText(errno));
    return EXIT_SUCCESS;
}

Result<int> run(const std::vector<std::string>& arguments, platform::Platform& platform)
{
    const std::string mode = arguments.empty() ? "" : arguments[0];
    if (mode == "ble" || mode == "scan-qr")
        return runMode(mode, std::span(arguments).subspan(1), platform);
    // With a wrong number of arguments, this mode and the self-test fall through to the usage and
    // fail.
    if (mode == "decode-qr" && arguments.size() == 2)
        return decodeFile(arguments[1]);
    if (mode == "--self-test" && arguments.size() == 1) {
        TRY(runSelfTests());
        return EXIT_SUCCESS;
    }
    if (mode == "--help" || mode == "-h") {
        diagnostic(usage);
        return EXIT_SUCCESS;
    }
    return failure(std::string(usage));
}

} // namespace

int runProgram(const std::vector<std::string>& arguments, platform::Platform& platform)
{
    const auto status = run(arguments, platform);
    if (status)
        return *status;
    // The prefix does no harm to a message that ends with the usage: `diagnostic` looks at the end
    // of the text and keeps the line breaks there.
    diagnostic("keldo-mac-helper: " + status.error().message);
    return EXIT_FAILURE;
}

} // namespace keldo_mac_helper
