#pragma once

#include "keldo_mac_helper/ByteQueue.h"
#include "keldo_mac_helper/platform/MainQueue.h"

#include <functional>
#include <memory>

#include <unistd.h>

namespace keldo_mac_helper
{

// Moves bytes between the main queue and the parent's pipes, and never blocks on them. It reports each failure and goes
// on; its owner decides what a failure means.
class StandardIO
{
public:
    static Result<std::unique_ptr<StandardIO>> create(platform::MainQueue& queue, int input = STDIN_FILENO,
                                                      int output = STDOUT_FILENO);

    // Queues bytes for standard output: all of them or, on failure, none.
    Result<void> send(base::ByteView bytes);
    std::size_t pendingOutput() const { return queue_.count(); }
    // Whether anybody still reads the output; pipes and sockets alone can tell.
    bool hasReader() const;

    // Each may be left empty, and replaced at any time.
    std::function<Result<void>(base::ByteView)> onInput;
    std::function<Result<void>()> onEOF;
    std::function<void()> onDrain; // the last queued byte was written
    std::function<void(const HelperError&)> onError;

private:
    StandardIO(platform::MainQueue& queue, int input, int output);
    void readInput();
    void writeOutput();
    void report(const Result<void>& result) const;

    int inputDescriptor_;
    int outputDescriptor_;
    std::unique_ptr<platform::Source> input_; // gone once the input has ended
    std::unique_ptr<platform::Source> output_;
    bool outputActive_ = false;
    ByteQueue queue_{transportQueueLimit};
};

} // namespace keldo_mac_helper
