/*
 * Makes random identifiers, and refuses identifiers and device names that don't have the expected
 * form.
 */
#include "keldo_cli/identifier.h"

#include "base/hex.h"
#include "keldo_wire/entropy.h"

#include <algorithm>

namespace keldo_cli::identifier
{

Outcome<std::string> random_id()
{
    // 16 bytes give 32 hex characters, the length that is_id requires.
    base::ByteArray<16> bytes;
    TRY(keldo_wire::entropy::OsEntropy().fill(bytes));
    return base::hex(bytes);
}

bool is_id(std::string_view text)
{
    return text.size() == 32 && base::is_lowercase_hex(text);
}

Outcome<void> validate_id(std::string_view text)
{
    if (!is_id(text))
        return refuse("proposal ID must be 32 lowercase hex characters");
    return {};
}

Outcome<void> validate_device(const std::optional<std::string>& device)
{
    constexpr std::string_view form = "########-####-####-####-############";
    const auto fits = [](char c, char expected) { return expected == '#' ? base::hex_digit(c) >= 0 : c == expected; };
    // In the form, # stands for a hex digit and a hyphen for itself. The comparison covers the
    // length too, so a name cut short is refused.
    if (device && !std::ranges::equal(*device, form, fits))
        return refuse("device must be a peripheral UUID");
    return {};
}

} // namespace keldo_cli::identifier
