/*
 * Converts 128-bit numbers to and from decimal digits, and places or trims a decimal point in the
 * text alone, so no digit is ever rounded.
 */
#include "base/decimal.h"

#include "base/text.h"

#include <algorithm>

namespace base
{

std::string decimal(U128 number)
{
    std::string digits;
    // The loop runs at least once, so that zero gives "0". Digits come out lowest first.
    do {
        digits += static_cast<char>('0' + static_cast<int>(number % 10));
        number /= 10;
    } while (number != 0);
    std::ranges::reverse(digits);
    return digits;
}

std::optional<U128> u128_from_decimal(std::string_view digits)
{
    if (!is_digits(digits))
        return std::nullopt;
    constexpr auto largest = ~U128{0};
    U128 number = 0;
    for (const char c : digits) {
        const auto digit = static_cast<unsigned>(c - '0');
        // Tests before multiplying, as the product could wrap around. Were the largest number 255,
        // then 25 could take a 5 (250 / 10 is 25), but not a 6 (249 / 10 is 24).
        if (number > (largest - digit) / 10)
            return std::nullopt;
        number = number * 10 + digit;
    }
    return number;
}

std::string fixed_point(std::string digits, unsigned decimals)
{
    if (decimals == 0)
        return digits;
    // Leaves at least one digit before the point: "5" with three decimals becomes "0005", then
    // "0.005".
    if (digits.size() <= decimals)
        digits.insert(0, decimals + 1 - digits.size(), '0');
    digits.insert(digits.size() - decimals, ".");
    return digits;
}

std::string trim_zeros(std::string text)
{
    // Without a point the zeros count: "100" must not become "1".
    if (text.find('.') == text.npos)
        return text;
    text.erase(text.find_last_not_of('0') + 1);
    text.erase(text.find_last_not_of('.') + 1);
    return text;
}

} // namespace base
