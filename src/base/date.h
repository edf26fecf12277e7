#pragma once

#include <cstdint>
#include <optional>
#include <string>

namespace base
{

// A UTC date with its time, such as "2025-01-01 00:00:00". Nothing after the year 9999.
std::optional<std::string> date_time(std::uint64_t unix_seconds);

} // namespace base
