#pragma once

#include <chrono>
#include <functional>
#include <memory>

namespace keldo_mac_helper::platform
{

using Handler = std::function<void()>;
using Seconds = std::chrono::duration<double>;

// An event that a queue watches for. It starts out active. Destroying it ends the watch, also from within its own
// handler, and the handler isn't called again.
class Source
{
public:
    virtual ~Source() = default;
    virtual void suspend() = 0;
    virtual void resume() = 0;
};

// Runs handlers one after the other on the thread that calls run(). Only post() may be called from another thread.
class MainQueue
{
public:
    virtual ~MainQueue() = default;

    // Fire again for as long as the descriptor is ready; one that can't be waited for, such as a file, is always ready.
    virtual std::unique_ptr<Source> whenReadable(int descriptor, Handler handler) = 0;
    virtual std::unique_ptr<Source> whenWritable(int descriptor, Handler handler) = 0;

    virtual std::unique_ptr<Source> after(Seconds delay, Handler handler) = 0;
    virtual std::unique_ptr<Source> every(Seconds interval, Handler handler) = 0;

    // The signal no longer acts on the process; the handler is all that it does.
    virtual std::unique_ptr<Source> onSignal(int signal, Handler handler) = 0;

    virtual void post(Handler handler) = 0;
    // The time that its timers go by, from any start.
    virtual Seconds now() const = 0;
    virtual void run() = 0;
};

} // namespace keldo_mac_helper::platform
