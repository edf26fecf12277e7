#pragma once

#include "keldo_mac_helper/platform/EventLoop.h"
#include "keldo_mac_helper/platform/Platform.h"
#include "keldo_mac_helper/platform/VideoCamera.h"

namespace keldo_mac_helper::platform
{

// A Linux machine with its Bluetooth service and its first video device.
class ThisMachine : public Platform
{
public:
    MainQueue& mainQueue() override { return loop_; }
    std::unique_ptr<CentralManager> makeCentralManager(CentralDelegate& delegate) override;
    Camera& camera() override { return camera_; }

private:
    EventLoop loop_;
    VideoCamera camera_;
};

} // namespace keldo_mac_helper::platform
