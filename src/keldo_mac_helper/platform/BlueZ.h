#pragma once

#include "keldo_mac_helper/platform/Bluetooth.h"
#include "keldo_mac_helper/platform/EventLoop.h"

#include <memory>

namespace keldo_mac_helper::platform
{

// The central of a Linux machine: its first adapter that is switched on, driven through BlueZ.
std::unique_ptr<CentralManager> makeBlueZCentral(EventLoop& loop, CentralDelegate& delegate);

} // namespace keldo_mac_helper::platform
