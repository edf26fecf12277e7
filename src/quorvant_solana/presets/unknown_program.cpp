#include "quorvant_solana/presets.h"

#include <string>

namespace quorvant_solana::presets
{

quorvant::Result<Shown> unknown_program(const Instruction& instruction)
{
    return undecoded(instruction, std::string(instruction.program.text), {});
}

} // namespace quorvant_solana::presets
