/*
 * Checks the length prefixes of a byte stream and counts its complete messages; their contents are
 * skipped, neither examined nor kept.
 */
#include "keldo_mac_helper/FrameValidator.h"

#include <algorithm>

#include <fmt/format.h>

namespace keldo_mac_helper
{

Result<void> FrameValidator::accept(base::ByteView bytes)
{
    while (!bytes.empty()) {
        if (remaining_ > 0) {
            const auto length = std::min<std::size_t>(remaining_, bytes.size());
            bytes = bytes.subspan(length);
            remaining_ -= static_cast<std::uint32_t>(length);
            frameCount += remaining_ == 0 ? 1 : 0;
            continue;
        }
        // The earlier bytes move up: 0, 0, 1, 4 gives 260.
        header_ = (header_ << 8) | bytes.front();
        bytes = bytes.subspan(1);
        if (++headerLength_ < sizeof(header_))
            continue;
        if (header_ == 0 || header_ > maximumFrameLength)
            return failure(fmt::format("invalid BLE frame length {}", header_));
        // `header_` needn't be cleared, as the next four shifts push its old bits out.
        remaining_ = header_;
        headerLength_ = 0;
    }
    return {};
}

Result<void> FrameValidator::finish() const
{
    if (headerLength_ > 0 || remaining_ > 0)
        return failure("EOF inside BLE frame");
    return {};
}

} // namespace keldo_mac_helper
