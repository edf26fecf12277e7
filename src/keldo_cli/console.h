#pragma once

#include "keldo_cli/failure.h"

#include <cstddef>
#include <expected>
#include <optional>
#include <span>
#include <string>
#include <string_view>

// The three standard streams. Results go to the output; prompts, progress, advice and warnings go to the error output.
namespace keldo_cli::console
{

// Output that can't be written is a failure of the command.
Outcome<void> print(std::string_view text);

// A text for people, whose lines break between words where a terminal is narrower.
Outcome<void> print_prose(std::string_view text);

// A notice that can't be written is no reason to stop.
void notice(std::string_view text);

// The next line with its line break, or nothing at the end of the input. Takes no byte beyond the line.
std::expected<std::optional<std::string>, error::Io> read_line();

// Some of the bytes that follow in the input, or none at its end.
IoResult<std::size_t> read(std::span<std::uint8_t> buffer);

} // namespace keldo_cli::console
