/*
 * Passes handlers from any thread to one worker, which takes them in the order posted.
 */
#include "keldo_mac_helper/platform/SerialQueue.h"

#include <utility>

namespace keldo_mac_helper::platform
{

// thread_ is declared last, so the members that run() uses exist before it starts.
SerialQueue::SerialQueue() : thread_([this] { run(); }) {}

SerialQueue::~SerialQueue()
{
    post({});
    thread_.join();
}

void SerialQueue::post(Handler handler)
{
    {
        const std::lock_guard lock(mutex_);
        handlers_.push_back(std::move(handler));
    }
    posted_.notify_one();
}

void SerialQueue::run()
{
    while (true) {
        std::unique_lock lock(mutex_);
        posted_.wait(lock, [this] { return !handlers_.empty(); });
        const auto handler = std::move(handlers_.front());
        handlers_.pop_front();
        // Unlocked before the call, so that a handler may itself post().
        lock.unlock();
        if (!handler)
            return;
        handler();
    }
}

} // namespace keldo_mac_helper::platform
