#pragma once

#include <atomic>
#include <chrono>
#include <thread>

namespace keldo_cli
{

// Tells the job that is running that nobody waits for it any more. Only the browser host raises it; in every other
// command, jobs run to their end.
inline std::atomic<bool> cancelled = false;

// Waits before the next attempt at something. False when the job was cancelled, so that no attempt is needed.
inline bool pause(std::chrono::milliseconds time)
{
    std::this_thread::sleep_for(time);
    return !cancelled;
}

} // namespace keldo_cli
