#pragma once

#include "keldo_mac_helper/HelperError.h"

namespace keldo_mac_helper
{

// Checks the helper's own rules, without a phone, a camera or the coordinator. The first check that fails is the error.
Result<void> runSelfTests();

} // namespace keldo_mac_helper
