#pragma once

#include "keldo_mac_helper/StandardIO.h"
#include "keldo_mac_helper/platform/Platform.h"
#include "keldo_mac_helper/platform/SerialQueue.h"

#include <functional>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

namespace keldo_mac_helper
{

// Whether a text looks like one part of a UR message: printable, without a space, and of bounded length.
bool isURFrame(std::string_view text);

// The UR texts among all QR codes of a still picture, in the order in which they are found.
Result<std::vector<std::string>> decodeQR(const platform::Image& image);

// Whether a capture was started, and stopped: for good, even if it hadn't started.
class CameraLifecycle
{
public:
    // Whether the capture is to start now.
    bool begin();
    // Whether a running capture is to be shut down now.
    bool stop();
    bool isStopped() const { return isStopped_; }

private:
    bool started_ = false;
    bool isStopped_ = false;
};

// The texts of one picture, or the reason why there will be none.
using CameraEvent = Result<std::vector<std::string>>;

// The camera at work. It reports a text when it comes into view, and again for as long as it stays there, but not twice
// within a second.
class CameraCapture : public std::enable_shared_from_this<CameraCapture>
{
public:
    // Called on the main queue.
    using OnEvent = std::function<void(const CameraEvent&)>;

    CameraCapture(platform::Platform& platform, OnEvent onEvent);

    void start();
    // Nothing is reported afterwards.
    void stop();
    void report(const CameraEvent& event);

private:
    void startSession();
    Result<void> configure();
    // Reports an event from any thread.
    void post(CameraEvent event);
    std::vector<std::string> withoutRecent(const std::vector<std::string>& texts);

    platform::Platform& platform_;
    OnEvent onEvent_;
    bool outputStopped_ = false;
    std::map<std::string, platform::Seconds> lastFrame_; // when each text was reported

    // These belong to the session queue, which ends before them.
    CameraLifecycle lifecycle_;
    std::unique_ptr<platform::CaptureDevice> device_;
    std::unique_ptr<platform::CaptureSession> session_;
    platform::SerialQueue sessionQueue_;
};

// Prints each UR text that the camera sees as one line on standard output.
class CameraScanner : public std::enable_shared_from_this<CameraScanner>
{
public:
    CameraScanner(platform::Platform& platform, StandardIO& io, Finish finish);

    void start();
    void stop();

private:
    void accessAnswered(bool granted);
    void print(const CameraEvent& event);

    platform::Platform& platform_;
    StandardIO& io_;
    Finish finish_;
    CameraLifecycle lifecycle_;
    std::shared_ptr<CameraCapture> capture_;
};

} // namespace keldo_mac_helper
