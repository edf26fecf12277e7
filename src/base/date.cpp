/*
 * Splits a count of seconds since 1970 into whole days, which the calendar turns into a date, and
 * a rest, which gives the time.
 */
#include "base/date.h"

#include <chrono>

#include <fmt/format.h>

namespace base
{

std::optional<std::string> date_time(std::uint64_t unix_seconds)
{
    using namespace std::chrono;
    constexpr std::uint64_t day_length = 86'400;
    constexpr std::uint64_t end = 253'402'300'800; // the year 10000
    if (unix_seconds >= end)
        return std::nullopt;
    // The bound above keeps the day number at 2,932,896 or less, so it fits an int.
    const year_month_day date(sys_days(days(static_cast<int>(unix_seconds / day_length))));
    const auto time = unix_seconds % day_length;
    // A rest of 3725 seconds gives 01:02:05: 3725 / 3600 is 1, 62 % 60 is 2 and 3725 % 60 is 5.
    return fmt::format("{:04}-{:02}-{:02} {:02}:{:02}:{:02}", static_cast<int>(date.year()),
                       static_cast<unsigned>(date.month()), static_cast<unsigned>(date.day()), time / 3600,
                       time / 60 % 60, time % 60);
}

} // namespace base
