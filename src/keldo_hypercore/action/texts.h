#pragma once

#include "keldo_hypercore/error.h"

#include <cstddef>
#include <string_view>

// Checks the texts within an action. Prices and sizes have one spelling for each number. Most tokens must come with
// their ID, because a symbol alone doesn't tell which asset is meant.
namespace keldo_hypercore::action::texts
{

Result<void> bounded(std::string_view text, std::size_t max_bytes);
Result<void> decimal(std::string_view text, bool zero_allowed);

Result<void> amount(std::string_view text);
Result<void> wire_decimal(std::string_view text);
Result<void> address(std::string_view text);
Result<void> address_or_empty(std::string_view text);
Result<void> cloid(std::string_view text);
Result<void> token(std::string_view text);
Result<void> asset_token(std::string_view text);
Result<void> agent_name(std::string_view text);
Result<void> dex_name(std::string_view text);
Result<void> fee_rate(std::string_view text);

} // namespace keldo_hypercore::action::texts
