/*
 * Turns integer amounts and Unix times into text for people, with both wei forms going through
 * format_units so that the scaling stays in one place.
 */
#include "quorvant_ethereum/format.h"

#include "base/date.h"
#include "base/decimal.h"

#include <limits>

#include <fmt/format.h>

namespace quorvant_ethereum
{

std::string format_units(const base::U256& amount, unsigned decimals)
{
    return decimals == 0 ? base::decimal(amount) + ".0" : base::fixed_point(base::decimal(amount), decimals);
}

std::string format_ether(const base::U256& wei)
{
    return base::trim_zeros(format_units(wei, 18));
}

std::string format_gwei(const base::U256& wei)
{
    return base::trim_zeros(format_units(wei, 9));
}

std::string format_unix_timestamp_seconds_u64(std::uint64_t unix_seconds)
{
    if (unix_seconds == std::numeric_limits<std::uint64_t>::max())
        return "never";
    const auto date = base::date_time(unix_seconds);
    if (!date)
        return fmt::format("unix:{}", unix_seconds);
    // Everything from the last colon on is dropped, so a time that ends in 12:34:56 becomes 12:34
    // UTC.
    return date->substr(0, date->rfind(':')) + " UTC";
}

} // namespace quorvant_ethereum
