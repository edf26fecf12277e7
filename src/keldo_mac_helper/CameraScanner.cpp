/*
 * Finds QR codes that hold UR texts, in still pictures and in what the camera sees, and writes the
 * camera's finds to standard output. `CameraScanner` asks for access and, once it is granted,
 * starts `CameraCapture`, which sets up and stops its session on a serial queue. The results of
 * each picture are posted to the main queue, where `report` drops recent repeats and `print` sends
 * the rest. Stopping is final, and an access answer or a picture that arrives after it has no
 * effect.
 */
#include "keldo_mac_helper/CameraScanner.h"

#include "base/text.h"
#include "keldo_mac_helper/platform/QRCode.h"

#include <algorithm>
#include <utility>

#include <fmt/format.h>

namespace keldo_mac_helper
{
namespace
{

constexpr std::size_t maxFrameLength = 16'384;
constexpr platform::Seconds repeatAfter{1.0};

Result<std::vector<std::string>> findURFrames(const platform::Image& image)
{
    auto texts = TRY(platform::detectQRCodes(image));
    std::erase_if(texts, [](const std::string& text) { return !isURFrame(text); });
    return texts;
}

// The next picture may show what is missed in this one, so the search is content with a code that it finds at half the
// size, in a quarter of the time.
Result<std::vector<std::string>> glance(const platform::Image& image)
{
    auto texts = TRY(findURFrames(halved(image)));
    return texts.empty() ? findURFrames(image) : std::move(texts);
}

} // namespace

bool isURFrame(std::string_view text)
{
    // The prefix may be in either case. The range leaves out line breaks, which would split a text
    // over two output lines, and bytes above `~`, whether `char` is signed or not.
    return text.size() <= maxFrameLength && base::lowercase(text.substr(0, 3)) == "ur:" &&
           std::ranges::all_of(text, [](char c) { return c > ' ' && c <= '~'; });
}

Result<std::vector<std::string>> decodeQR(const platform::Image& image)
{
    // The finds at full size come first; the half size only adds texts that aren't among them.
    auto texts = TRY(findURFrames(image));
    // At half its size a dark picture has lost its grain, and shows codes that couldn't be read before.
    for (auto& text : TRY(findURFrames(halved(image))))
        if (std::ranges::find(texts, text) == texts.end())
            texts.push_back(std::move(text));
    return texts;
}

bool CameraLifecycle::begin()
{
    if (started_ || isStopped_)
        return false;
    started_ = true;
    return true;
}

bool CameraLifecycle::stop()
{
    // The flag is set even if nothing was started, so that a later `begin` fails. Only the first
    // stop after a successful `begin` returns true.
    return !std::exchange(isStopped_, true) && started_;
}

CameraCapture::CameraCapture(platform::Platform& platform, OnEvent onEvent)
    : platform_(platform), onEvent_(std::move(onEvent))
{
}

void CameraCapture::start()
{
    sessionQueue_.post([this] { startSession(); });
}

void CameraCapture::stop()
{
    // This takes effect at once for events that already wait in the main queue, while the shutdown
    // below waits its turn behind a `startSession` still at work.
    outputStopped_ = true;
    sessionQueue_.post([this] {
        // A started capture has no session if `configure` failed before making one.
        if (lifecycle_.stop() && session_)
            session_->stopRunning();
    });
}

void CameraCapture::startSession()
{
    if (!lifecycle_.begin())
        return;
    if (const auto configured = configure(); !configured)
        return post(failure("camera error: " + configured.error().message));
    session_->startRunning();
    if (!session_->isRunning())
        return post(failure("camera error: camera capture could not start"));
    diagnostic("camera scanning UR QR frames; no images are saved");
}

Result<void> CameraCapture::configure()
{
    device_ = TRY(platform_.camera().openDefaultDevice());
    if (!device_)
        return failure("no camera available");
    session_ = platform_.camera().makeSession();
    if (!session_->addInput(*device_))
        return failure("cannot add camera input");
    const auto decodeAndPost = [this](const Result<platform::Image>& image) {
        if (!image)
            return post(failure("camera error: " + image.error().message));
        auto texts = glance(*image);
        post(texts ? std::move(texts) : failure("QR decode failed: " + texts.error().message));
    };
    if (!session_->addOutput(decodeAndPost))
        return failure("cannot add camera output");
    return {};
}

void CameraCapture::post(CameraEvent event)
{
    // The filter and the callback belong to the main queue. The weak pointer lets an event outlive
    // its capture without keeping it alive.
    platform_.mainQueue().post([capture = weak_from_this(), event = std::move(event)] {
        if (const auto self = capture.lock())
            self->report(event);
    });
}

void CameraCapture::report(const CameraEvent& event)
{
    if (outputStopped_)
        return;
    // Errors pass unfiltered. If all texts are recent, the callback gets an empty list and `print`
    // writes nothing.
    onEvent_(event ? CameraEvent(withoutRecent(*event)) : event);
}

std::vector<std::string> CameraCapture::withoutRecent(const std::vector<std::string>& texts)
{
    const auto now = platform_.mainQueue().now();
    // Old entries go first, so that `emplace` can succeed again; for a recent text it fails and
    // leaves the old time in place. A text seen at 0.0, 0.5 and 1.0 seconds is thus fresh at 0.0
    // and 1.0.
    std::erase_if(lastFrame_, [&](const auto& entry) { return now - entry.second >= repeatAfter; });
    std::vector<std::string> fresh;
    std::ranges::copy_if(texts, std::back_inserter(fresh),
                         [&](const std::string& text) { return lastFrame_.emplace(text, now).second; });
    return fresh;
}

CameraScanner::CameraScanner(platform::Platform& platform, StandardIO& io, Finish finish)
    : platform_(platform),
      io_(io),
      finish_(std::move(finish)),
      capture_(std::make_shared<CameraCapture>(platform, [this](const CameraEvent& event) { print(event); }))
{
}

void CameraScanner::start()
{
    if (!lifecycle_.begin())
        return;
    // The answer may come after the scanner has stopped or gone, hence the weak pointer and the
    // check in `accessAnswered`.
    platform_.camera().requestAccess([&queue = platform_.mainQueue(), scanner = weak_from_this()](bool granted) {
        queue.post([scanner, granted] {
            if (const auto self = scanner.lock())
                self->accessAnswered(granted);
        });
    });
}

void CameraScanner::accessAnswered(bool granted)
{
    if (lifecycle_.isStopped())
        return;
    if (granted)
        capture_->start();
    else
        capture_->report(failure(fmt::format("camera access denied; {}", platform_.camera().advice())));
}

void CameraScanner::stop()
{
    // Both are needed: the scanner's own state stops a late grant from starting the capture, and
    // the capture's stop ends one that runs.
    lifecycle_.stop();
    capture_->stop();
}

void CameraScanner::print(const CameraEvent& event)
{
    if (!event)
        return finish_(event.error().message, 1);
    for (const auto& text : *event) {
        if (const auto sent = io_.send(base::bytes_of(text + '\n')); !sent)
            return finish_("camera output: " + sent.error().message, 1);
    }
}

} // namespace keldo_mac_helper
