#pragma once

#include "keldo_mac_helper/platform/Platform.h"

#include <string>
#include <vector>

namespace keldo_mac_helper
{

// Runs the program with the arguments behind its name and returns its exit status. A mode that keeps running ends the
// process itself.
int runProgram(const std::vector<std::string>& arguments, platform::Platform& platform);

} // namespace keldo_mac_helper
