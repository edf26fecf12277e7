/*
 * Turns 16-byte identifiers into the 36-character text and back, and draws random ones.
 */
#include "keldo_mac_helper/platform/UUID.h"

#include "base/hex.h"

#include <algorithm>

#include <sodium/randombytes.h>

namespace keldo_mac_helper::platform
{
namespace
{

constexpr std::size_t textLength = 36;

constexpr bool isDash(std::size_t position)
{
    return position == 8 || position == 13 || position == 18 || position == 23;
}

} // namespace

std::optional<UUID> UUID::parse(std::string_view text)
{
    if (text.size() != textLength)
        return std::nullopt;
    std::string digits;
    for (std::size_t i = 0; i < textLength; ++i) {
        // Refuses a dash in a wrong place as well as a missing one, so 32 characters remain for
        // unhex() to turn into 16 bytes.
        if (isDash(i) != (text[i] == '-'))
            return std::nullopt;
        if (!isDash(i))
            digits += text[i];
    }
    const auto bytes = base::unhex(digits);
    if (!bytes)
        return std::nullopt;
    return UUID{base::to_array<16>(*bytes)};
}

// Fills all 128 bits at random, without marking a version or variant.
UUID UUID::random()
{
    UUID uuid;
    randombytes_buf(uuid.bytes.data(), uuid.bytes.size());
    return uuid;
}

std::string UUID::text() const
{
    std::string text = base::hex(bytes);
    // Ascending, since each position counts the dashes already put in: 32 digits become groups of
    // 8, 4, 4, 4 and 12.
    for (const std::size_t dash : {8, 13, 18, 23})
        text.insert(dash, 1, '-');
    std::ranges::transform(text, text.begin(), [](char c) { return c >= 'a' ? static_cast<char>(c - 'a' + 'A') : c; });
    return text;
}

} // namespace keldo_mac_helper::platform
