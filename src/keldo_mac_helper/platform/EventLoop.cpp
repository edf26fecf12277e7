/*
 * Runs handlers on one thread by wrapping sd-event sources in EventSource objects that the caller
 * owns. Each sd-event callback gets the address of its EventSource and ends in fire(), which calls
 * the handler. Other threads reach the loop through post() alone: it stores a handler under the
 * mutex and raises an eventfd, whose source then lets runPosted() call what was stored.
 */
#include "keldo_mac_helper/platform/EventLoop.h"

#include "base/descriptor.h"

#include <cerrno>
#include <csignal>
#include <system_error>
#include <utility>

#include <fcntl.h>
#include <sys/epoll.h>
#include <sys/eventfd.h>
#include <unistd.h>

namespace keldo_mac_helper::platform
{
namespace
{

// sd-event returns a negative errno value on failure, so -13 is thrown as system error 13.
int check(int result, const char* what)
{
    if (result < 0)
        throw std::system_error(-result, std::system_category(), what);
    return result;
}

// Cuts off fractions of a microsecond: 0.25 s gives 250000. The time must not be negative.
std::uint64_t microseconds(Seconds seconds)
{
    return static_cast<std::uint64_t>(seconds.count() * 1e6);
}

// Its address is the user data of the sd-event source, so it stays where it was allocated for as
// long as the source lives.
class EventSource final : public Source
{
public:
    explicit EventSource(Handler handler) : handler_(std::make_shared<Handler>(std::move(handler))) {}
    ~EventSource() override { sd_event_source_disable_unref(source); }

    void suspend() override { sd_event_source_set_enabled(source, SD_EVENT_OFF); }
    void resume() override { sd_event_source_set_enabled(source, SD_EVENT_ON); }

    void fire()
    {
        // The handler may destroy this source.
        const auto handler = handler_;
        (*handler)();
    }

    sd_event_source* source = nullptr;
    std::uint64_t interval = 0; // of a timer that fires again

private:
    std::shared_ptr<Handler> handler_;
};

int fired(void* source)
{
    // Nothing may touch the EventSource after fire(), since the handler may have destroyed it.
    static_cast<EventSource*>(source)->fire();
    return 0;
}

int timerFired(sd_event_source* timer, std::uint64_t due, void* data)
{
    const auto source = static_cast<EventSource*>(data);
    // sd-event timers fire once, so a repeating one is armed again here. This comes before the
    // handler, which may suspend or destroy the source. Counting from the due time keeps delays
    // from adding up: with an interval of 500000, a timer due at 2000000 that fires at 2010000 is
    // next due at 2500000.
    if (source->interval != 0) {
        sd_event_source_set_time(timer, due + source->interval);
        sd_event_source_set_enabled(timer, SD_EVENT_ONESHOT);
    }
    return fired(data);
}

std::unique_ptr<Source> watch(sd_event* event, int descriptor, std::uint32_t events, Handler handler)
{
    auto source = std::make_unique<EventSource>(std::move(handler));
    const auto ready = [](sd_event_source*, int, std::uint32_t, void* data) { return fired(data); };
    const int result = sd_event_add_io(event, &source->source, descriptor, events, ready, source.get());
    // epoll refuses regular files with EPERM. A deferred source stands in, which fires in each
    // round of the loop; it starts out as one-shot, hence the resume().
    if (result == -EPERM) {
        const auto always = [](sd_event_source*, void* data) { return fired(data); };
        check(sd_event_add_defer(event, &source->source, always, source.get()), "watching a file");
        source->resume();
    } else {
        check(result, "watching a descriptor");
    }
    return source;
}

std::unique_ptr<Source> timer(sd_event* event, Seconds delay, std::uint64_t interval, Handler handler)
{
    auto source = std::make_unique<EventSource>(std::move(handler));
    source->interval = interval;
    // In microseconds. Zero would select sd-event's far coarser default.
    constexpr std::uint64_t accuracy = 1;
    check(sd_event_add_time_relative(event, &source->source, CLOCK_MONOTONIC, microseconds(delay), accuracy, timerFired,
                                     source.get()),
          "starting a timer");
    return source;
}

} // namespace

EventLoop::EventLoop()
{
    check(sd_event_new(&event_), "starting the event loop");
    // A standard stream that the parent closed must not become this one.
    const base::Descriptor anywhere(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK));
    // Takes the lowest free number from 3 up. The first descriptor closes at the end of the
    // constructor; the copy shares its non-blocking mode.
    wakeUp_ = fcntl(anywhere.number(), F_DUPFD_CLOEXEC, STDERR_FILENO + 1);
    check(wakeUp_ < 0 ? -errno : 0, "starting the event loop");
    wakeUpSource_ = whenReadable(wakeUp_, [this] { runPosted(); });
}

EventLoop::~EventLoop()
{
    // The source goes while its descriptor is still open, and both before the loop.
    wakeUpSource_.reset();
    close(wakeUp_);
    sd_event_unref(event_);
}

std::unique_ptr<Source> EventLoop::whenReadable(int descriptor, Handler handler)
{
    return watch(event_, descriptor, EPOLLIN, std::move(handler));
}

std::unique_ptr<Source> EventLoop::whenWritable(int descriptor, Handler handler)
{
    return watch(event_, descriptor, EPOLLOUT, std::move(handler));
}

std::unique_ptr<Source> EventLoop::after(Seconds delay, Handler handler)
{
    return timer(event_, delay, 0, std::move(handler));
}

std::unique_ptr<Source> EventLoop::every(Seconds interval, Handler handler)
{
    return timer(event_, interval, microseconds(interval), std::move(handler));
}

std::unique_ptr<Source> EventLoop::onSignal(int signal, Handler handler)
{
    // A signal that the parent had ignored would never arrive.
    std::signal(signal, SIG_DFL);
    auto source = std::make_unique<EventSource>(std::move(handler));
    const auto arrived = [](sd_event_source*, const signalfd_siginfo*, void* data) { return fired(data); };
    // The flag blocks the signal for the calling thread, which sd-event requires. Threads started
    // later inherit that; those already running don't.
    check(sd_event_add_signal(event_, &source->source, signal | SD_EVENT_SIGNAL_PROCMASK, arrived, source.get()),
          "watching a signal");
    return source;
}

void EventLoop::post(Handler handler)
{
    const std::lock_guard lock(mutex_);
    posted_.push_back(std::move(handler));
    // Several posts before the loop wakes add up in the counter and cause one wake-up.
    eventfd_write(wakeUp_, 1);
}

Seconds EventLoop::now() const
{
    return std::chrono::steady_clock::now().time_since_epoch();
}

void EventLoop::run()
{
    check(sd_event_loop(event_), "running the event loop");
}

void EventLoop::stop()
{
    sd_event_exit(event_, 0);
}

void EventLoop::runPosted()
{
    eventfd_t count = 0;
    // The counter is cleared before the handlers are taken. The other way round, a handler posted
    // in between would lose its wake-up and wait for the next post.
    eventfd_read(wakeUp_, &count);
    std::vector<Handler> handlers;
    {
        const std::lock_guard lock(mutex_);
        // Handlers run without the lock, so they may call post() themselves; what they add runs in
        // a later round.
        handlers.swap(posted_);
    }
    for (const auto& handler : handlers)
        handler();
}

} // namespace keldo_mac_helper::platform
