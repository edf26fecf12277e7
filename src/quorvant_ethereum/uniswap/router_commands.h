#pragma once

#include "quorvant/payload.h"
#include "quorvant_ethereum/uniswap/router_texts.h"

#include <cstdint>
#include <optional>
#include <string_view>

namespace quorvant_ethereum::uniswap
{

// Shows a command's input under a title. Nothing means that its arguments can't be read.
using Render = std::optional<quorvant::SignablePayloadField>(std::string_view title, base::ByteView input,
                                                             const RouterTexts& texts);

struct Command {
    std::uint8_t code;
    std::string_view name;
    std::string_view title = {};
    Render* render = nullptr; // a command without one is shown by its input
};

// Nothing for a code that isn't in the table.
const Command* find_command(std::uint8_t code);

} // namespace quorvant_ethereum::uniswap
