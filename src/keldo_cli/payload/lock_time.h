#pragma once

#include <cstdint>
#include <optional>
#include <span>

namespace keldo_cli::payload
{

// From when an input may be spent: a time, a height, or either.
struct RequiredLock {
    std::optional<std::uint32_t> time;
    std::optional<std::uint32_t> height;
};

// The lock time of a transaction whose inputs were put together apart (BIP 370, which the PCZT format follows). Nothing
// if one input knows only times and another only heights.
std::optional<std::uint32_t> lock_time(std::span<const RequiredLock> inputs, std::optional<std::uint32_t> fallback);

} // namespace keldo_cli::payload
