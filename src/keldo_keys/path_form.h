#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

namespace keldo_keys
{

// A derivation path as numbers, hardened ones with their highest bit set. Nothing for a text that isn't "m" followed by
// "/N" or "/N'" for each level, in decimal digits without leading zeros.
std::optional<std::vector<std::uint32_t>> parse_path(std::string_view text);

// Whether a path has the form of a pattern such as "m/44'/501'/#'/0'", in which "#" stands for any number.
bool has_form(std::span<const std::uint32_t> path, std::string_view pattern);
bool has_form(std::string_view path, std::string_view pattern);

} // namespace keldo_keys
