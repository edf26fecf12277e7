#pragma once

#include "base/bytes.h"
#include "keldo_mac_helper/HelperError.h"

#include <string>

namespace keldo_mac_helper::platform
{

// A picture of one byte a pixel, 0 for black, row by row.
struct Image {
    std::size_t width = 0;
    std::size_t height = 0;
    base::Bytes luminance{};
};

// The picture at half its size, each pixel the mean of four.
Image halved(const Image& image);

// Reads a PNG or JPEG file.
Result<Image> loadImage(const std::string& path);

} // namespace keldo_mac_helper::platform
