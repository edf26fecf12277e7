#pragma once

#include "quorvant_solana/presets/rows.h"

#include <expected>
#include <optional>
#include <string>
#include <string_view>

// What the two files on Token-2022 share.
namespace quorvant_solana::presets
{

inline constexpr std::uint64_t max_decimals = 18;

// "1.5 USDC", or "1.5 tokens" of a token that isn't known.
std::string in_tokens(std::uint64_t amount, std::uint64_t decimals, std::string_view mint);

// The last rows of every instruction.
void append_end(Rows& rows, const Instruction& instruction);

// Transfers whose amounts are encrypted. Nothing for any other instruction; an error says why it can't be read.
std::expected<std::optional<Shown>, std::string> confidential_transfer(const Instruction& instruction);

} // namespace quorvant_solana::presets
