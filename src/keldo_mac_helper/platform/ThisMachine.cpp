/*
 * Builds the Bluetooth central on the same event loop that the machine hands out as its main
 * queue.
 */
#include "keldo_mac_helper/platform/ThisMachine.h"

#include "keldo_mac_helper/platform/BlueZ.h"

namespace keldo_mac_helper::platform
{

std::unique_ptr<CentralManager> ThisMachine::makeCentralManager(CentralDelegate& delegate)
{
    return makeBlueZCentral(loop_, delegate);
}

} // namespace keldo_mac_helper::platform
