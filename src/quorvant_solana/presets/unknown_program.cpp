#include "base/hex.h"
#include "quorvant/field_builders.h"
#include "quorvant_solana/arg_rendering.h"
#include "quorvant_solana/idl_registry.h"
#include "quorvant_solana/presets.h"
#include "quorvant_solana/presets/described.h"
#include "quorvant_solana/presets/rows.h"

#include <algorithm>
#include <iterator>
#include <string>

#include <fmt/format.h>
#include <nlohmann/json.hpp>

namespace quorvant_solana::presets
{
namespace
{

using namespace quorvant::field_builders;

// The names of accounts and arguments are the sender's, so they hold plain characters alone.
Shown show(const ProgramIdl& program, const Described& described)
{
    const auto& instruction = *described.instruction;
    const auto name = create_text_field("Instruction", charset_safe(described.idl->name));
    Rows arguments;
    for (const auto& [key, value] : (*described.args).items())
        arguments.push_back(create_text_field(charset_safe(key), format_arg_value(value)));

    Shown shown{program.name + " (IDL)"};
    if (!program.is_verified)
        shown.condensed.push_back(create_text_field(
            "Warning", "What this instruction is said to be comes with the request and is not verified"));
    shown.expanded = shown.condensed;
    shown.condensed.push_back(create_text_field(
        "Program", program.idl_name ? fmt::format("{} (name: {})", program.name, *program.idl_name) : program.name));
    shown.condensed.push_back(name);
    std::ranges::copy(arguments, std::back_inserter(shown.condensed));

    auto& rows = shown.expanded;
    rows.push_back(create_text_field("Program ID", instruction.program.text));
    rows.push_back(create_text_field("Instruction Data", base::hex(instruction.data)));
    rows.push_back(name);
    rows.push_back(create_text_field("Discriminator", base::hex(*described.idl->discriminator)));
    for (std::size_t i = 0; i < instruction.accounts.size(); ++i)
        rows.push_back(create_account_field(charset_safe(described.account_name(i)), instruction, i));
    std::ranges::move(arguments, std::back_inserter(rows));
    return shown;
}

} // namespace

Shown unknown_program(const Instruction& instruction)
{
    const auto program = instruction.idls != nullptr && instruction.program.address != nullptr
                             ? instruction.idls->find(*instruction.program.address)
                             : std::nullopt;
    if (!program)
        return undecoded(instruction, std::string(instruction.program.text), {});
    const auto& idl = program->record.document->idl();
    const Program row{.id = *instruction.program.address, .name = program->name};
    const auto described = idl ? describe(instruction, row, *idl) : std::unexpected(idl.error());
    if (!described)
        return undecoded(instruction, program->name + " (IDL)", "IDL parsing failed - showing raw data");
    return show(*program, *described);
}

} // namespace quorvant_solana::presets
