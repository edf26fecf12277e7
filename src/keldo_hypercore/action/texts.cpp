/*
 * Judges single texts by their spelling alone and returns either nothing or the reason for
 * refusal. The text itself is not changed. The length and control check and the decimal check are
 * the bases on which names, tokens, amounts and fee rates put narrower rules, while addresses and
 * IDs are hex of a fixed byte count. No state is kept, so the checks can run in any order.
 */
#include "keldo_hypercore/action/texts.h"

#include "base/text.h"
#include "keldo_hypercore/signature.h"

#include <algorithm>

namespace keldo_hypercore::action::texts
{
namespace
{

bool is_name(std::string_view text, std::string_view punctuation)
{
    return std::ranges::all_of(text, [&](char c) {
        return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || punctuation.contains(c);
    });
}

// N counts bytes, not hex digits. The decoded bytes are dropped, because only the success of
// decoding matters here.
template<std::size_t N>
Result<void> hex_text(std::string_view text)
{
    TRY(unhex<N>(text));
    return {};
}

} // namespace

// The limit counts bytes, so 64 allows only 32 characters of two bytes each. Controls are looked
// for per character, since a byte from 0x80 to 0x9f may also be a part of a longer character.
Result<void> bounded(std::string_view text, std::size_t max_bytes)
{
    bool controls = false;
    for (auto rest = text; !rest.empty();) {
        const auto character = base::take_character(rest);
        controls |= character < 0x20 || (character >= 0x7f && character <= 0x9f);
    }
    if (text.size() > max_bytes || controls)
        return bad("text too long or contains controls");
    return {};
}

// Takes plain digits with at most one point: "0.5" passes, while "01.5" fails for its leading zero
// and "1.2.3" because the fraction would be "2.3".
Result<void> decimal(std::string_view text, bool zero_allowed)
{
    if (text.empty() || text.size() > 40)
        return bad("invalid decimal amount");
    const auto point = text.find('.');
    const auto whole = text.substr(0, point);
    const auto fraction = point == std::string_view::npos ? "0" : text.substr(point + 1);
    const bool well_formed = base::is_digits(whole) && (whole[0] != '0' || whole.size() == 1) &&
                             base::is_digits(fraction) && fraction.size() <= 18;
    // A text made only of zeros and a point, such as "0.00", is zero in any spelling.
    if (!well_formed || (!zero_allowed && text.find_first_not_of("0.") == std::string_view::npos))
        return bad("ambiguous or nonpositive decimal amount");
    return {};
}

Result<void> amount(std::string_view text)
{
    return decimal(text, false);
}

// Trailing zeros are refused after a point only: "1.5" and "10" pass, "1.50" and "1.0" don't.
Result<void> wire_decimal(std::string_view text)
{
    TRY(decimal(text, false));
    const auto point = text.find('.');
    if (point != std::string_view::npos && (text.size() - point - 1 > 8 || text.back() == '0'))
        return bad("L1 decimal must be normalized with at most 8 fractional digits");
    return {};
}

Result<void> address(std::string_view text)
{
    return hex_text<20>(text);
}

Result<void> address_or_empty(std::string_view text)
{
    return text.empty() ? Result<void>() : address(text);
}

Result<void> cloid(std::string_view text)
{
    return hex_text<16>(text);
}

// The first colon ends the name, and all that follows it must be the 16 bytes of the ID in hex.
Result<void> token(std::string_view text)
{
    TRY(bounded(text, 100));
    const auto colon = text.find(':');
    if (colon == std::string_view::npos)
        return bad("token must include its canonical token ID (symbol:0x...)");
    if (colon == 0 || !is_name(text.substr(0, colon), "-"))
        return bad("invalid token name");
    return hex_text<16>(text.substr(colon + 1));
}

// These two symbols are the only ones accepted without an ID.
Result<void> asset_token(std::string_view text)
{
    if (text == "USDC" || text == "HYPE")
        return {};
    return token(text);
}

Result<void> agent_name(std::string_view text)
{
    return bounded(text, 64);
}

// An empty name passes both checks.
Result<void> dex_name(std::string_view text)
{
    TRY(bounded(text, 32));
    if (!is_name(text, "-_"))
        return bad("invalid dex name");
    return {};
}

Result<void> fee_rate(std::string_view text)
{
    if (!text.ends_with('%'))
        return bad("builder fee requires percent suffix");
    text.remove_suffix(1);
    TRY(decimal(text, true));
    if (text.substr(0, text.find('.')).size() > 2) // no leading zeros, so this is 100 or more
        return bad("builder percentage exceeds limit");
    return {};
}

} // namespace keldo_hypercore::action::texts
