/*
 * Converts between RFC 3339 texts, nanosecond counts and a pair of seconds and nanoseconds.
 * Parsing runs `Parts` over the text from left to right: a bad piece sets a flag instead of
 * stopping, and `is_done` is asked at the end, so the numbers taken before that prove nothing by
 * themselves. The nanoseconds count forward from the second, even before 1970.
 */
#include "quorvant_intents/timestamp.h"

#include <charconv>
#include <chrono>

#include <fmt/format.h>

namespace quorvant_intents
{
namespace
{

constexpr std::int64_t second = 1'000'000'000;

// Takes a text apart that has its parts at fixed places.
class Parts
{
public:
    explicit Parts(std::string_view text) : rest_(text) {}

    // A number of exactly as many digits. A bad one spoils the whole text.
    int number(std::size_t digits, int most)
    {
        int value = 0;
        const auto part = rest_.substr(0, digits);
        const auto* const end = part.data() + part.size();
        // `from_chars` would take a minus sign, so `-1` in a two-digit place is caught here. The
        // size is compared first, so `front` isn't called on an empty part.
        const bool starts_well = part.size() == digits && part.front() != '-';
        if (!starts_well || std::from_chars(part.data(), end, value).ptr != end || value > most)
            is_good_ = false;
        rest_.remove_prefix(part.size());
        return value;
    }

    std::optional<char> one_of(std::string_view marks)
    {
        if (rest_.empty() || !marks.contains(rest_.front()))
            return std::nullopt;
        const char mark = rest_.front();
        rest_.remove_prefix(1);
        return mark;
    }

    void expect(std::string_view marks) { is_good_ &= one_of(marks).has_value(); }

    std::uint32_t fraction()
    {
        std::uint32_t nanoseconds = 0;
        std::size_t digits = 0;
        for (; !rest_.empty() && rest_.front() >= '0' && rest_.front() <= '9'; ++digits) {
            // Digits after the ninth are dropped without rounding, while `.5` is filled up with
            // zeros to 500000000 below.
            if (digits < 9)
                nanoseconds = nanoseconds * 10 + static_cast<std::uint32_t>(rest_.front() - '0');
            rest_.remove_prefix(1);
        }
        is_good_ &= digits > 0;
        for (; digits < 9; ++digits)
            nanoseconds *= 10;
        return nanoseconds;
    }

    bool is_done() const { return is_good_ && rest_.empty(); }

private:
    std::string_view rest_;
    bool is_good_ = true;
};

} // namespace

Timestamp Timestamp::now()
{
    const auto since_1970 = std::chrono::system_clock::now().time_since_epoch();
    return from_nanoseconds(std::chrono::duration_cast<std::chrono::nanoseconds>(since_1970).count());
}

Timestamp Timestamp::from_nanoseconds(std::int64_t since_1970)
{
    // The second remainder lifts a negative fraction above zero: -1 gives 999999999 here and -1 as
    // the second.
    const auto fraction = (since_1970 % second + second) % second;
    return {(since_1970 - fraction) / second, static_cast<std::uint32_t>(fraction)};
}

std::optional<Timestamp> Timestamp::parse(std::string_view text)
{
    Parts parts(text);
    const std::chrono::year year(parts.number(4, 9999));
    parts.expect("-");
    const std::chrono::month month(static_cast<unsigned>(parts.number(2, 12)));
    parts.expect("-");
    const std::chrono::day day(static_cast<unsigned>(parts.number(2, 31)));
    parts.expect("Tt ");
    std::int64_t seconds = 3600 * parts.number(2, 23);
    parts.expect(":");
    seconds += 60 * parts.number(2, 59);
    parts.expect(":");
    seconds += parts.number(2, 59);
    const std::uint32_t nanoseconds = parts.one_of(".") ? parts.fraction() : 0;
    if (const auto sign = parts.one_of("+-")) {
        auto offset = 3600 * parts.number(2, 23);
        parts.expect(":");
        offset += 60 * parts.number(2, 59);
        // The offset is taken off to get UTC: 09:53:42-04:00 becomes 13:53:42. The sum may fall
        // below 0 or pass the end of the day, which then moves the date.
        seconds += *sign == '+' ? -offset : offset;
    } else {
        parts.expect("Zz");
    }
    const std::chrono::year_month_day date(year, month, day);
    // `date.ok` catches days that the month doesn't have, such as February 30, which pass the
    // limits of `number`.
    if (!parts.is_done() || !date.ok())
        return std::nullopt;
    return Timestamp{std::chrono::sys_seconds(std::chrono::sys_days(date)).time_since_epoch().count() + seconds,
                     nanoseconds};
}

std::string Timestamp::text() const
{
    const std::chrono::sys_seconds moment{std::chrono::seconds(seconds)};
    // Rounds down and not toward zero, so that the time of day isn't negative before 1970.
    const auto midnight = std::chrono::floor<std::chrono::days>(moment);
    const std::chrono::year_month_day date(midnight);
    const std::chrono::hh_mm_ss time(moment - midnight);

    std::string fraction;
    // Tries 3, 6 and then 9 digits and stops at the first that loses nothing: 500000000 gives
    // `.500` and 1500 gives `.000001500`.
    for (std::uint32_t digits = 3, unit = 1'000'000; nanoseconds != 0 && fraction.empty(); digits += 3, unit /= 1000)
        if (nanoseconds % unit == 0)
            fraction = fmt::format(".{:0{}}", nanoseconds / unit, digits);
    return fmt::format("{:04}-{:02}-{:02}T{:02}:{:02}:{:02}{}+00:00", static_cast<int>(date.year()),
                       static_cast<unsigned>(date.month()), static_cast<unsigned>(date.day()), time.hours().count(),
                       time.minutes().count(), time.seconds().count(), fraction);
}

} // namespace quorvant_intents
