#pragma once

#include <compare>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace quorvant_intents
{

// A moment in UTC.
struct Timestamp {
    std::int64_t seconds = 0; // since 1970
    std::uint32_t nanoseconds = 0;

    static Timestamp now();
    static Timestamp from_nanoseconds(std::int64_t since_1970);

    // RFC 3339 with any offset, such as "2026-06-25T09:53:42-04:00".
    static std::optional<Timestamp> parse(std::string_view text);

    // The same with the offset "+00:00", and with a fraction only where there is one.
    std::string text() const;

    auto operator<=>(const Timestamp&) const = default;
};

} // namespace quorvant_intents
