/*
 * Declares the sd-event implementation of MainQueue, which also lends its sd_event to code that
 * attaches sources of its own. Handlers from other threads pass through posted_ and wakeUp_ to the
 * thread in run().
 */
#pragma once

#include "keldo_mac_helper/platform/MainQueue.h"

#include <mutex>
#include <vector>

#include <systemd/sd-event.h>

namespace keldo_mac_helper::platform
{

// The main queue on top of sd-event.
class EventLoop final : public MainQueue
{
public:
    EventLoop();
    EventLoop(const EventLoop&) = delete;
    EventLoop& operator=(const EventLoop&) = delete;
    ~EventLoop() override;

    std::unique_ptr<Source> whenReadable(int descriptor, Handler handler) override;
    std::unique_ptr<Source> whenWritable(int descriptor, Handler handler) override;
    std::unique_ptr<Source> after(Seconds delay, Handler handler) override;
    std::unique_ptr<Source> every(Seconds interval, Handler handler) override;
    std::unique_ptr<Source> onSignal(int signal, Handler handler) override;
    void post(Handler handler) override;
    Seconds now() const override;
    void run() override;

    // Makes run() return after the handler that is running.
    void stop();

    // Still owned by this object; a user that keeps it longer takes its own reference.
    sd_event* event() const { return event_; }

private:
    void runPosted();

    sd_event* event_ = nullptr;
    // An eventfd, written by post() and read by runPosted().
    int wakeUp_ = -1;
    // Its handler captures this object, which therefore can't be copied.
    std::unique_ptr<Source> wakeUpSource_;
    std::mutex mutex_; // guards posted_
    std::vector<Handler> posted_;
};

} // namespace keldo_mac_helper::platform
