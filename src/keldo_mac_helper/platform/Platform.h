#pragma once

#include "keldo_mac_helper/platform/Bluetooth.h"
#include "keldo_mac_helper/platform/Camera.h"
#include "keldo_mac_helper/platform/MainQueue.h"

#include <memory>

namespace keldo_mac_helper::platform
{

// All that the helper asks of the machine it runs on.
class Platform
{
public:
    virtual ~Platform() = default;

    virtual MainQueue& mainQueue() = 0;
    virtual std::unique_ptr<CentralManager> makeCentralManager(CentralDelegate& delegate) = 0;
    virtual Camera& camera() = 0;
};

} // namespace keldo_mac_helper::platform
