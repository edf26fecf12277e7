#pragma once

#include "quorvant/payload.h"
#include "quorvant_ethereum/uniswap/router_balance.h"

#include <cstdint>
#include <optional>
#include <string_view>

namespace quorvant_ethereum::uniswap
{

// One command of a call to the router: what it is called, and the words for what its arguments mean.
struct CommandContext {
    std::string_view title;
    base::ByteView input;
    const RouterTexts& texts;
    RouterBalance& balance; // which the command changes while it is shown
};

struct Command {
    std::uint8_t code;
    std::string_view name;
    std::string_view title = {};

    // Shows a command by its input; nothing when its arguments can't be read. Absent where the input is shown as it is.
    std::optional<quorvant::SignablePayloadField> (*show)(const CommandContext& command,
                                                          base::ByteView input) = nullptr;
};

// Nothing for a code that isn't in the table.
const Command* find_command(std::uint8_t code);

} // namespace quorvant_ethereum::uniswap
