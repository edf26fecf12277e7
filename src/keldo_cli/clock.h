#pragma once

#include <algorithm>
#include <cstdint>
#include <ctime>

namespace keldo_cli
{

// Seconds since 1970, and 0 on a clock that stands before that.
inline std::uint64_t now()
{
    return static_cast<std::uint64_t>(std::max<std::time_t>(0, std::time(nullptr)));
}

} // namespace keldo_cli
