#pragma once

#include "base/bytes.h"

#include <compare>
#include <optional>
#include <string>
#include <string_view>

namespace keldo_mac_helper::platform
{

// A 128-bit identifier of a service, a characteristic or a phone.
struct UUID {
    base::ByteArray<16> bytes{};

    // Reads the 36 characters of the standard text, in either letter case.
    static std::optional<UUID> parse(std::string_view text);
    static UUID random();

    // The standard text in upper case.
    std::string text() const;
    auto operator<=>(const UUID&) const = default;
};

} // namespace keldo_mac_helper::platform
