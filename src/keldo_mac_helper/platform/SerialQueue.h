#pragma once

#include "keldo_mac_helper/platform/MainQueue.h"

#include <condition_variable>
#include <deque>
#include <mutex>
#include <thread>

namespace keldo_mac_helper::platform
{

// Runs handlers one after the other on a thread of its own. Its end waits for those posted before.
class SerialQueue
{
public:
    SerialQueue();
    SerialQueue(const SerialQueue&) = delete;
    SerialQueue& operator=(const SerialQueue&) = delete;
    ~SerialQueue();

    void post(Handler handler);

private:
    void run();

    std::mutex mutex_; // guards handlers_; an empty handler is the end
    std::condition_variable posted_;
    std::deque<Handler> handlers_;
    std::thread thread_;
};

} // namespace keldo_mac_helper::platform
