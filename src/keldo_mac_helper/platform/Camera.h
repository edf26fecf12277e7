#pragma once

#include "keldo_mac_helper/HelperError.h"
#include "keldo_mac_helper/platform/Image.h"

#include <functional>
#include <memory>
#include <string_view>

namespace keldo_mac_helper::platform
{

// An opened camera.
class CaptureDevice
{
public:
    virtual ~CaptureDevice() = default;
};

// A camera at work. Its calls are made one after the other, but not on the main queue: opening a camera takes its time.
class CaptureSession
{
public:
    // Called for one picture at a time, on a thread of the session's own, or with the reason why no more will come.
    // Pictures that come meanwhile are dropped.
    using OnFrame = std::function<void(const Result<Image>&)>;

    virtual ~CaptureSession() = default;

    // Whether the session can take the camera and the receiver of its pictures.
    virtual bool addInput(CaptureDevice& device) = 0;
    virtual bool addOutput(OnFrame onFrame) = 0;

    virtual void startRunning() = 0;
    virtual bool isRunning() const = 0;
    virtual void stopRunning() = 0;
};

class Camera
{
public:
    virtual ~Camera() = default;

    // The answer may come on any thread.
    virtual void requestAccess(std::function<void(bool granted)> answer) = 0;
    // What the user does to grant it, after all.
    virtual std::string_view advice() const
    {
        return "enable Keldo (or your terminal app) in System Settings > Privacy & Security > Camera";
    }
    // Opens the machine's default camera; null when there is none.
    virtual Result<std::unique_ptr<CaptureDevice>> openDefaultDevice() = 0;
    virtual std::unique_ptr<CaptureSession> makeSession() = 0;
};

} // namespace keldo_mac_helper::platform
