/*
 * Runs one session with two threads. A detached reader puts the messages of the standard input
 * into a bounded channel, and the calling thread takes them out, parses them, has them dispatched
 * and writes each answer before it takes the next. The channel and the cancelled flag connect the
 * two. A request that fails is answered and the session goes on; a closed input, a reading or
 * writing error, or a passed deadline ends it.
 */
#include "keldo_cli/native_host/host.h"

#include "keldo_cli/cancel.h"
#include "keldo_cli/clock.h"
#include "keldo_cli/helper.h"

#include <algorithm>
#include <memory>
#include <system_error>
#include <thread>

#include <nlohmann/json.hpp>

namespace keldo_cli::native_host
{
namespace
{

// One request can be at work while four more wait; the next one after these gets a second to find
// room, then the reader gives up.
constexpr std::size_t max_waiting = 4;

// Reads the browser's messages in a thread of its own, so that the end of the input is noticed while a job runs. An
// extension that goes on sending without waiting for answers ends the session.
void read_input(const std::shared_ptr<Frames>& frames)
{
    constexpr std::chrono::seconds patience{1};
    for (bool goes_on = true; goes_on;) {
        auto frame = read_frame();
        // The input ended between two messages, so there is nothing to hand over and closing the
        // channel is enough.
        if (frame && !*frame)
            break;
        goes_on = frame.has_value();
        auto text = frame ? Outcome<std::string>(**std::move(frame)) : std::unexpected(std::move(frame).error());
        // The offer stands first, so that a reading error also reaches serve before the loop ends
        // because of it.
        goes_on = frames->offer(std::move(text), patience) && goes_on;
    }
    // Raised before the channel closes: requests that still wait in it are then received, but
    // dispatch refuses them.
    cancelled = true;
    frames->close();
}

Outcome<void> serve(Host& host)
{
    for (;;) {
        // A message that already waits is received even when no time is left, so the deadline has
        // to be checked apart.
        TRY(host.remaining());
        const auto text = TRY(host.receive());
        if (!text)
            return {};
        auto request = Request::parse(*text);
        if (!request) {
            // The id of an unreadable request isn't known, so the answer carries an empty one.
            TRY(write_frame(failure("", request.error())));
            continue;
        }
        // Copied, because the request is moved away before its answer is written.
        const auto id = request->id;
        auto result = dispatch(host, *std::move(request));
        TRY(write_frame(result ? success(id, *std::move(result)) : failure(id, result.error())));
    }
}

} // namespace

Outcome<std::chrono::milliseconds> Host::remaining() const
{
    const auto left = std::chrono::duration_cast<std::chrono::milliseconds>(deadline - Clock::now());
    // The cast cuts fractions off, so with 0.4 ms left the job already counts as expired, and
    // callers get at least 1 ms.
    if (left <= left.zero())
        return refuse("native job expired");
    return left;
}

void Host::extend(std::chrono::seconds from_now)
{
    // Never shortens the session: 10 s after the start, a call with 60 s leaves the deadline at
    // 300 s, one with 600 s moves it to 610 s.
    deadline = std::max(deadline, Clock::now() + from_now);
}

Outcome<void> Host::check_token(std::string_view token)
{
    if (!prepared)
        return refuse("no pending preparation");
    // A wrong token leaves the preparation in place, while an expired one is dropped below. The
    // expiry itself is already too late: with 1000 as its value, 999 passes and 1000 doesn't.
    if (prepared->token != token)
        return refuse("unknown signing token");
    if (now() < prepared->expires_at)
        return {};
    prepared.reset();
    return refuse("signing preparation expired");
}

Outcome<std::optional<std::string>> Host::receive()
{
    // A wait can't be negative; with zero, a text that is already there still comes out. An error
    // that the reader queued becomes the error of this method.
    auto text = frames.receive(std::max(deadline - Clock::now(), Clock::duration::zero()));
    if (text)
        return TRY(*std::move(text));
    if (text.error() == Frames::Silence::Closed)
        return std::nullopt;
    return refuse("timed out waiting on channel");
}

Outcome<void> run(const Home& home)
{
    // Stays set for good, as the reader of a session may still be blocked on the standard input
    // after run has returned.
    static std::atomic_flag started;
    if (started.test_and_set())
        return refuse("native host already running");
    helper::messages = process::Errors::Kept;
    // Shared with the reader, which may outlive this call and must not be left with a dangling
    // channel.
    const auto frames = std::make_shared<Frames>(max_waiting);
    try {
        std::thread(read_input, frames).detach();
    } catch (const std::system_error&) {
        return refuse("failed to spawn thread");
    }
    Host host{.home = home, .frames = *frames};
    const auto ended = serve(host);
    // Makes the reader's next offer fail at once, which ends its loop.
    frames->close();
    return ended;
}

} // namespace keldo_cli::native_host
