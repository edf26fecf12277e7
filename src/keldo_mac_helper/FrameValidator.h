#pragma once

#include "base/bytes.h"
#include "keldo_mac_helper/HelperError.h"

namespace keldo_mac_helper
{

// The largest message that is relayed, without its length prefix.
constexpr std::uint32_t maximumFrameLength = 4'259'866;

// Follows a stream of messages, each behind its length as a 32-bit big-endian number, however the stream is cut. After
// a failure it isn't used again.
class FrameValidator
{
public:
    Result<void> accept(base::ByteView bytes);
    // Declares the end of the stream, which may only come between two messages.
    Result<void> finish() const;

    std::uint64_t frameCount = 0; // complete messages seen

private:
    std::uint32_t header_ = 0; // the bytes of the length prefix seen so far
    unsigned headerLength_ = 0;
    std::uint32_t remaining_ = 0; // bytes of the current message still to come
};

} // namespace keldo_mac_helper
