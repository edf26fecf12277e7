#pragma once

#include "quorvant_solana/preset.h"

// The functions that programs.cpp names; each stands in presets/.
namespace quorvant_solana::presets
{

Show associated_token_account;
Show by_document;
Show compute_budget;
Show spl_token;
Show swig_wallet;
Show system;
Show token_2022;

// Shows the instructions of all other programs, and refuses none.
Shown unknown_program(const Instruction& instruction);

// Functions that put some instructions of described programs into better words than the document's.
struct Described;
using Details = void(const Described& described, Shown& shown);
Details dflow_aggregator, jupiter_earn, jupiter_swap, squads_multisig;

} // namespace quorvant_solana::presets
