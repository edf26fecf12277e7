/*
 * Shows an instruction of a program through an interface description that came with the request,
 * or else as raw data. The registry is asked for the program's address first; without an entry,
 * the built-in table may still supply a name. With an entry, the instruction is matched against
 * the description and shown with named accounts and arguments. If the description can't be read or
 * doesn't fit, the raw display returns with a status row.
 */
#include "base/hex.h"
#include "base/text.h"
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
using quorvant::AnnotatedPayloadField;

AnnotatedPayloadField program_field(const ProgramIdl& program)
{
    return create_text_field("Program", program.idl_name ? fmt::format("{} (name: {})", program.name, *program.idl_name)
                                                         : program.name);
}

// The names of accounts and arguments are the sender's, so they hold plain characters alone.
Shown show(const ProgramIdl& program, const Described& described)
{
    const auto& instruction = *described.instruction;
    const auto name = create_text_field("Instruction", charset_safe(described.idl->name));
    Rows arguments;
    // The values are written as JSON, so a text argument keeps its quotes while a number stands
    // bare.
    for (const auto& [key, value] : (*described.args).items())
        arguments.push_back(create_text_field(charset_safe(key), base::neutralize(value.dump())));

    Shown shown{program.name + " (IDL)"};
    if (!program.is_verified)
        shown.condensed.push_back(create_text_field(
            "Warning", "What this instruction is said to be comes with the request and is not verified"));
    // Copied while the condensed list holds at most the warning, so that an unverified description
    // is announced first in both lists.
    shown.expanded = shown.condensed;
    shown.condensed.push_back(program_field(program));
    shown.condensed.push_back(name);
    // Copied here because the expanded list still needs the arguments; they are moved only at the
    // end, after the accounts.
    std::ranges::copy(arguments, std::back_inserter(shown.condensed));

    auto& rows = shown.expanded;
    rows.push_back(create_text_field("Program ID", instruction.program.text));
    rows.push_back(create_text_field("Instruction Data", base::hex(instruction.data)));
    rows.push_back(name);
    rows.push_back(create_text_field("Discriminator", base::hex(*described.idl->discriminator)));
    for (std::size_t i = 0; i < instruction.accounts.size(); ++i)
        rows.push_back(described.account_field(charset_safe(described.account_name(i)), i));
    std::ranges::move(arguments, std::back_inserter(rows));
    return shown;
}

} // namespace

Shown unknown_program(const Instruction& instruction)
{
    const auto* id = instruction.program.address;
    // Both the registry and the address can be missing, and either one leads to the same path as a
    // program without an entry.
    const auto program = instruction.idls != nullptr && id != nullptr ? instruction.idls->find(*id) : std::nullopt;
    if (!program) {
        const auto* known = id != nullptr ? find_program(*id) : nullptr;
        auto shown = undecoded(instruction, std::string(known != nullptr ? known->name : instruction.program.text), {});
        shown.condensed = {create_text_field("Program", shown.title)};
        return shown;
    }
    const auto& idl = program->record.document->idl();
    const Program row{.id = *id, .name = program->name};
    // An unreadable description and a failed match end up in one result, so both take the fallback
    // below.
    const auto described = idl ? describe(instruction, row, *idl) : std::unexpected(idl.error());
    if (described)
        return show(*program, *described);
    auto shown = undecoded(instruction, program->name + " (IDL)", {});
    shown.condensed = {program_field(*program)};
    shown.expanded.push_back(create_text_field("Status", "IDL parsing failed - showing raw data"));
    return shown;
}

} // namespace quorvant_solana::presets
