/*
 * Keeps bytes in order up to a limit: `append` adds at the back, `prefix` copies from the front,
 * and the bytes stay until `consume` drops them.
 */
#include "keldo_mac_helper/ByteQueue.h"

#include <algorithm>

namespace keldo_mac_helper
{

Result<void> ByteQueue::append(base::ByteView bytes)
{
    // Subtracting can't wrap, as the count never exceeds the limit.
    if (bytes.size() > limit_ - count())
        return failure("transport buffer limit exceeded; peer/parent is not keeping up");
    bytes_.insert(bytes_.end(), bytes.begin(), bytes.end());
    return {};
}

base::Bytes ByteQueue::prefix(std::size_t maxLength) const
{
    const auto length = static_cast<std::ptrdiff_t>(std::min(maxLength, count()));
    return {bytes_.begin(), bytes_.begin() + length};
}

void ByteQueue::consume(std::size_t length)
{
    bytes_.erase(bytes_.begin(), bytes_.begin() + static_cast<std::ptrdiff_t>(length));
}

} // namespace keldo_mac_helper
