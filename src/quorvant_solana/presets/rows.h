#pragma once

#include "quorvant_solana/preset.h"
#include "trenvik/layout.h"

#include <string>
#include <string_view>
#include <vector>

// The rows that the presets of the chain's own programs have in common.
namespace quorvant_solana::presets
{

// A number, a base58 address, "None" or a text without the characters that could forge a row.
std::string text_of(const trenvik::layout::Value& value);
std::vector<std::string> texts_of(const trenvik::layout::Decoded& decoded);

// Puts arguments into their places in a pattern, as in "Allocate (space: {0})".
std::string fill(std::string_view pattern, std::span<const std::string> arguments);

// The name that the instruction is shown under, with its arguments in their places.
std::string title_of(const trenvik::layout::Instruction& row, std::span<const std::string> arguments);

// Adds what closing an account pays out, then the accounts that `row` names, as far as the instruction has them, and
// then all others: a multisig's members or signers, or accounts that the program passes on.
void append_accounts(Rows& rows, const Instruction& instruction, const trenvik::layout::Instruction& row);

} // namespace quorvant_solana::presets
