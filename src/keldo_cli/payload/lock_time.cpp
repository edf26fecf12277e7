/*
 * Merges the locks that inputs require into one number, the highest time or the highest height.
 */
#include "keldo_cli/payload/lock_time.h"

#include <algorithm>

namespace keldo_cli::payload
{

std::optional<std::uint32_t> lock_time(std::span<const RequiredLock> inputs, std::optional<std::uint32_t> fallback)
{
    bool only_time = false, only_height = false;
    std::optional<std::uint32_t> time, height;
    for (const auto& input : inputs) {
        only_time = only_time || (input.time && !input.height);
        only_height = only_height || (input.height && !input.time);
        // An empty optional is less than any number, so inputs without a lock don't count here.
        time = std::max(time, input.time);
        height = std::max(height, input.height);
    }
    if (only_time && only_height)
        return std::nullopt;
    if (only_time)
        return time;
    // If a time and a height would both do, the height wins.
    return height ? height : fallback.value_or(0);
}

} // namespace keldo_cli::payload
