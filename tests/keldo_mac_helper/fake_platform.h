/*
 * Implements the platform's interfaces so that a test decides when anything happens. Work for the
 * main queue collects in FakeQueue and runs only inside run() or pass(), on the thread that calls
 * them. The Bluetooth and camera classes record requests or keep the callbacks they are given, and
 * the test plays the other side by calling those or the delegate itself. FakePlatform owns the
 * queue, the notes and the camera, to which the objects it hands out keep references, so it has to
 * outlive them.
 */
#pragma once

#include "keldo_mac_helper/platform/Platform.h"

#include <algorithm>
#include <atomic>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include <poll.h>

// A machine whose time, phone and camera are the test's.
namespace test
{

namespace platform = keldo_mac_helper::platform;
using platform::Handler;
using platform::Seconds;

// Time stands still until the test lets it pass. Descriptors are real.
class FakeQueue final : public platform::MainQueue
{
public:
    std::unique_ptr<platform::Source> whenReadable(int descriptor, Handler handler) override
    {
        return add({{descriptor, POLLIN, 0}, {}, std::move(handler)});
    }
    std::unique_ptr<platform::Source> whenWritable(int descriptor, Handler handler) override
    {
        return add({{descriptor, POLLOUT, 0}, {}, std::move(handler)});
    }
    std::unique_ptr<platform::Source> after(Seconds delay, Handler handler) override
    {
        return add({{-1, 0, 0}, now_ + delay, std::move(handler)});
    }
    // Neither repeating timers nor signals exist here: the caller gets no source and the handler
    // is dropped.
    std::unique_ptr<platform::Source> every(Seconds, Handler) override { return nullptr; }
    std::unique_ptr<platform::Source> onSignal(int, Handler) override { return nullptr; }
    // The lock allows posting from other threads; the rest of the queue has none and belongs to
    // the test's thread.
    void post(Handler handler) override
    {
        const std::lock_guard lock(mutex_);
        posted_.push_back(std::move(handler));
    }
    Seconds now() const override { return now_; }

    // Handles all that is due at this moment.
    void run() override
    {
        // Posted handlers go before each single event, and whatever a handler posts or makes ready
        // is still handled in this call. A handler that leaves its descriptor readable would keep
        // the loop going without end.
        while (runPosted() || runReady()) {
        }
    }

    // What is due already runs at the old time. Then time jumps in one step: with pass(5), a timer
    // set for 2 runs when now() is 5, and one of 2 that it sets is due at 7, so it has to wait.
    void pass(Seconds time)
    {
        run();
        now_ += time;
        run();
    }

private:
    struct Event {
        pollfd descriptor;
        // Empty for descriptors, whose readiness poll() decides.
        std::optional<Seconds> due;
        Handler handler;
        bool active = true;
    };

    struct FakeSource final : platform::Source {
        FakeSource(FakeQueue& owner, std::shared_ptr<Event> mine) : queue(owner), event(std::move(mine)) {}
        // Destroying the source cancels the event, so the queue must still exist then.
        ~FakeSource() override { std::erase(queue.events_, event); }
        void suspend() override { event->active = false; }
        // A timer that has already fired becomes due again at once, as its time has passed.
        void resume() override { event->active = true; }
        FakeQueue& queue;
        std::shared_ptr<Event> event;
    };

    std::unique_ptr<platform::Source> add(Event event)
    {
        events_.push_back(std::make_shared<Event>(std::move(event)));
        return std::make_unique<FakeSource>(*this, events_.back());
    }

    bool runPosted()
    {
        std::vector<Handler> handlers;
        {
            // The handlers are taken out under the lock but called without it, so that they can
            // post more without blocking themselves. Those wait for the next turn.
            const std::lock_guard lock(mutex_);
            handlers.swap(posted_);
        }
        for (const auto& handler : handlers)
            handler();
        return !handlers.empty();
    }

    // Handles one event and returns, because its handler may add or remove others. The first in
    // order of creation wins, not the earliest due: of timers for 3 and 1 made in that order,
    // pass(5) runs the one for 3 first.
    bool runReady()
    {
        const auto isDue = [this](const std::shared_ptr<Event>& event) {
            return event->active && (event->due ? *event->due <= now_ : poll(&event->descriptor, 1, 0) == 1);
        };
        const auto found = std::ranges::find_if(events_, isDue);
        if (found == events_.end())
            return false;
        // This copy keeps the event alive if the handler destroys its own source.
        const auto event = *found;
        // A timer fires once, a descriptor stays active. This is set before the call so that a
        // suspend() in the handler holds.
        event->active = !event->due;
        event->handler();
        return true;
    }

    Seconds now_{0};
    std::vector<std::shared_ptr<Event>> events_;
    std::mutex mutex_; // guards posted_
    std::vector<Handler> posted_;
};

// Both note what they are asked for; the test answers for them.
struct FakeCentral final : platform::CentralManager {
    explicit FakeCentral(std::string& notes) : asked(notes) {}
    // Requests add up in order, so a scan followed by a connection reads "scan connect ".
    void scan(const platform::UUID&) override { asked += "scan "; }
    void stopScan() override { asked += "stop "; }
    void connect(platform::Peripheral&) override { asked += "connect "; }
    void cancelConnection(platform::Peripheral&) override { asked += "cancel "; }
    std::string& asked;
};

struct FakePhone final : platform::Peripheral {
    platform::UUID identifier() const override { return id; }
    void discoverServices() override {}
    const std::vector<platform::Service>& services() const override { return offered; }
    void discoverCharacteristics(const platform::Service&) override {}
    void subscribe(const platform::Characteristic&) override {}
    std::size_t maximumWriteLength() const override { return capacity; }
    // The view is copied, since its bytes needn't outlast the call.
    void write(const platform::Characteristic&, base::ByteView value) override { writes.push_back(base::copy(value)); }

    platform::UUID id = platform::UUID::random();
    std::vector<platform::Service> offered;
    std::size_t capacity = 512;
    std::vector<base::Bytes> writes;
};

// Shows the pictures that the test gives it.
struct FakeCamera final : platform::Camera {
    struct Session final : platform::CaptureSession {
        explicit Session(FakeCamera& owner) : camera(owner) {}
        bool addInput(platform::CaptureDevice&) override { return camera.takesInput; }
        bool addOutput(OnFrame onFrame) override
        {
            // The callback is kept even when the output is refused.
            camera.show = std::move(onFrame);
            return camera.takesOutput;
        }
        void startRunning() override { camera.running = camera.starts; }
        bool isRunning() const override { return camera.running; }
        void stopRunning() override { camera.running = false; }
        FakeCamera& camera;
    };

    // Access stays undecided until the test calls the stored function.
    void requestAccess(std::function<void(bool)> answer) override { answerAccess = std::move(answer); }
    keldo_mac_helper::Result<std::unique_ptr<platform::CaptureDevice>> openDefaultDevice() override
    {
        // A missing camera is a successful result that holds no device, not an error.
        return present ? std::make_unique<platform::CaptureDevice>() : nullptr;
    }
    std::unique_ptr<platform::CaptureSession> makeSession() override { return std::make_unique<Session>(*this); }

    bool present = true, takesInput = true, takesOutput = true, starts = true;
    std::function<void(bool)> answerAccess;
    platform::CaptureSession::OnFrame show;
    // Atomic, so that a test can watch it while another thread starts or stops the session.
    std::atomic<bool> running = false;
};

struct FakePlatform final : platform::Platform {
    platform::MainQueue& mainQueue() override { return queue; }
    // The delegate isn't kept; a test that wants to report events must call its own.
    std::unique_ptr<platform::CentralManager> makeCentralManager(platform::CentralDelegate&) override
    {
        return std::make_unique<FakeCentral>(asked);
    }
    platform::Camera& camera() override { return pictures; }

    FakeQueue queue;
    std::string asked;
    FakeCamera pictures;
};

} // namespace test
