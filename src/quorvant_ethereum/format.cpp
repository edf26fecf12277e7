#include "quorvant_ethereum/format.h"

#include <chrono>
#include <limits>

#include <fmt/format.h>

namespace quorvant_ethereum
{

std::string format_units(const base::U256& amount, unsigned decimals)
{
    auto digits = base::decimal(amount);
    if (decimals == 0)
        return digits + ".0";
    if (digits.size() <= decimals)
        digits.insert(0, decimals + 1 - digits.size(), '0');
    digits.insert(digits.size() - decimals, ".");
    return digits;
}

std::string trim_trailing_zeros(std::string text)
{
    if (text.find('.') == text.npos)
        return text;
    text.erase(text.find_last_not_of('0') + 1);
    text.erase(text.find_last_not_of('.') + 1);
    return text;
}

std::string format_ether(const base::U256& wei)
{
    return trim_trailing_zeros(format_units(wei, 18));
}

std::string format_gwei(const base::U256& wei)
{
    return trim_trailing_zeros(format_units(wei, 9));
}

std::optional<std::string> format_date_time(std::uint64_t unix_seconds)
{
    using namespace std::chrono;
    constexpr std::uint64_t day_length = 86'400;
    constexpr std::uint64_t end = 253'402'300'800; // the year 10000
    if (unix_seconds >= end)
        return std::nullopt;
    const year_month_day date(sys_days(days(static_cast<int>(unix_seconds / day_length))));
    const auto time = unix_seconds % day_length;
    return fmt::format("{:04}-{:02}-{:02} {:02}:{:02}:{:02}", static_cast<int>(date.year()),
                       static_cast<unsigned>(date.month()), static_cast<unsigned>(date.day()), time / 3600,
                       time / 60 % 60, time % 60);
}

std::string format_unix_timestamp_seconds_u64(std::uint64_t unix_seconds)
{
    if (unix_seconds == std::numeric_limits<std::uint64_t>::max())
        return "never";
    const auto date = format_date_time(unix_seconds);
    if (!date)
        return fmt::format("unix:{}", unix_seconds);
    return date->substr(0, date->rfind(':')) + " UTC";
}

} // namespace quorvant_ethereum
