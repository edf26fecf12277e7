/*
 * Matches an instruction's data to an entry of its program's document and lays out the result.
 * by_document finds the program, has describe decode the arguments and passes the Described to
 * show, which applies the program's layout and then its details. If decoding fails, it logs a
 * warning and returns an undecoded view with the reason instead of an error. Described points to
 * the instruction, the program and the document's entry, so these must outlive it.
 */
#include "quorvant_solana/presets/described.h"

#include "base/log.h"
#include "quorvant/field_builders.h"
#include "quorvant_solana/idl_registry.h"
#include "quorvant_solana/presets.h"
#include "quorvant_solana/presets/layouts.h"
#include "trenvik/idl_document.h"

#include <algorithm>
#include <numeric>
#include <ranges>

#include <fmt/format.h>
#include <nlohmann/json.hpp>

namespace quorvant_solana::presets
{

using quorvant::field_builders::create_text_field;

std::string Described::title() const
{
    return fmt::format("{}: {}", program->name, idl->name);
}

const Account* Described::account(std::string_view name) const
{
    // The index of the name in the document is also the index of the account. An unknown name
    // gives the number of names: with 5 names and 7 accounts that is 5, a valid index of an extra
    // account, so the test against end is needed besides the range check. The range check must
    // come before is_left_out, which indexes the accounts unchecked.
    const auto found = std::ranges::find(idl->positions, name, &trenvik::IdlAccount::name);
    const auto position = static_cast<std::size_t>(found - idl->positions.begin());
    const auto& accounts = instruction->accounts;
    const bool is_there = found != idl->positions.end() && position < accounts.size() && !is_left_out(position);
    return is_there ? &accounts[position] : nullptr;
}

std::string Described::account_name(std::size_t position) const
{
    const auto named = idl->positions.size();
    // With 5 names, position 4 has the last of them and position 5 becomes "Remaining Account 1".
    return position < named ? idl->positions[position].name : fmt::format("Remaining Account {}", position - named + 1);
}

bool Described::is_left_out(std::size_t position) const
{
    // The position must be within the instruction's accounts. An account whose address isn't known
    // can't be compared with the program's id and counts as present.
    const auto* address = instruction->accounts[position].address;
    return position < idl->positions.size() && idl->positions[position].is_optional && address != nullptr &&
           *address == program->id;
}

quorvant::AnnotatedPayloadField Described::account_field(std::string_view label, std::size_t position) const
{
    return is_left_out(position) ? create_text_field(label, "None")
                                 : create_account_field(label, *instruction, position);
}

std::vector<std::size_t> Described::positions(bool by_name) const
{
    std::vector<std::size_t> order(instruction->accounts.size());
    std::iota(order.begin(), order.end(), 0);
    // The sort works on the front of the order in place. The rest must stay out of it, because the
    // projection would look up names that don't exist; take copes with fewer accounts than names.
    if (by_name)
        std::ranges::sort(order | std::views::take(idl->positions.size()), {},
                          [this](std::size_t i) { return std::string_view(idl->positions[i].name); });
    return order;
}

std::optional<std::uint64_t> Described::number(const char* name) const
{
    const auto value = (*args).find(name);
    // Negative numbers, fractions and texts give nothing, and so does a number that the JSON value
    // stores as signed, even if it is positive.
    if (value == (*args).end() || !value->is_number_unsigned())
        return std::nullopt;
    return value->get<std::uint64_t>();
}

std::expected<Described, std::string> describe(const Instruction& instruction, const Program& program,
                                               const trenvik::Idl& idl)
{
    const auto found = trenvik::find_instruction_by_discriminator_ref(instruction.data, idl);
    if (!found)
        return std::unexpected("The program's document has no such instruction");
    auto args = trenvik::parse_data_into_args(instruction.data, **found, idl);
    if (!args)
        return std::unexpected(
            fmt::format("failed to parse instruction data for instruction '{}': {}", (*found)->name, args.error()));
    return Described{&instruction, &program, *found, *std::move(args)};
}

Shown show(const Described& described)
{
    auto shown = lay_out(*described.program->layout, described);
    // Details run on the finished layout and may replace its rows, so they must come second. A
    // program without details keeps the plain layout.
    if (described.program->details != nullptr)
        described.program->details(described, shown);
    return shown;
}

namespace
{

std::expected<Described, std::string> describe(const Instruction& instruction, const Program& program)
{
    const auto* document = trenvik::builtin_document(program.idl);
    if (document == nullptr || !document->idl())
        return std::unexpected(fmt::format("{} IDL not available", program.name));
    // The qualified name passes over the two-parameter function in this unnamed namespace and
    // reaches the one that takes the document.
    return presets::describe(instruction, program, *document->idl());
}

} // namespace

quorvant::Result<Shown> by_document(const Instruction& instruction)
{
    // Both pointers are dereferenced at once: the caller must pass an instruction whose program
    // address is known and has a row in the table.
    const auto& program = *find_program(*instruction.program.address);
    const auto document = instruction.idls != nullptr ? instruction.idls->find(program.id) : std::nullopt;
    // A custom document for the program rules out the built-in one, which is then not even tried.
    if (document && document->record.source == trenvik::IdlSource::Custom)
        return unknown_program(instruction);
    const auto described = describe(instruction, program);
    if (described)
        return show(*described);
    base::log::write(base::log::Level::Warn, fmt::format("Failed to parse {} instruction {} with IDL: {}", program.name,
                                                         instruction.index, described.error()));
    auto shown =
        undecoded(instruction, fmt::format("{}: Unknown Instruction", program.name), described.error(), "Raw Data");
    // These two rows replace the condensed ones from undecoded, while its expanded rows stay.
    shown.condensed = {create_text_field("Program", program.name),
                       create_text_field("Status", "Unknown instruction type")};
    return shown;
}

} // namespace quorvant_solana::presets
