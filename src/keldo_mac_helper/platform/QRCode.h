#pragma once

#include "keldo_mac_helper/platform/Image.h"

#include <string>
#include <string_view>
#include <vector>

namespace keldo_mac_helper::platform
{

// The texts of all QR codes in a picture, in the order in which they are found.
Result<std::vector<std::string>> detectQRCodes(const Image& image);

// Draws a text as a code of error correction level M, ten pixels a module, with 40 white pixels around it.
Result<Image> drawQRCode(std::string_view text);

} // namespace keldo_mac_helper::platform
