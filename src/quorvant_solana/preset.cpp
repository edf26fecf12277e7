/*
 * Leads an instruction to the preset of its program and turns the answer into a field. `show`
 * looks up the program and calls its function; an unknown program or a refusal still gives
 * something to show. `frame` then wraps title, rows and text as "Instruction N" and passes on the
 * mark of anything undecoded inside.
 */
#include "quorvant_solana/preset.h"

#include "base/hex.h"
#include "base/log.h"
#include "quorvant/field_builders.h"
#include "quorvant_solana/presets.h"
#include "quorvant_solana/programs.h"

#include <algorithm>
#include <utility>

#include <fmt/format.h>

namespace quorvant_solana
{

using namespace quorvant::field_builders;
using quorvant::Completeness;

namespace
{

// Indexed by the number of VisualizerKind, so the names have to follow the order of its
// enumerators.
constexpr std::string_view kind_names[] = {"Dex", "Lending", "StakingPools", "Payments"};

void log_handling(const Instruction& instruction, VisualizerKind kind, std::string_view name)
{
    base::log::write(base::log::Level::Debug,
                     fmt::format("Handling instruction {} with visualizer {}(\"{}\")", instruction.index,
                                 kind_names[static_cast<std::size_t>(kind)], name));
}

} // namespace

std::string Instruction::account(std::size_t position) const
{
    return position < accounts.size() ? std::string(accounts[position].text)
                                      : fmt::format("unresolved(oob:{})", position);
}

quorvant::AnnotatedPayloadField create_account_field(std::string_view label, const Instruction& instruction,
                                                     std::size_t position)
{
    auto field = create_text_field(label, instruction.account(position));
    // False both for a position past the end and for an account whose address isn't known. The
    // bounds test has to come first, because the second half takes the element.
    const bool has_address = position < instruction.accounts.size() && is_known(&instruction.accounts[position]);
    return has_address ? field : marked(Completeness::Partial, std::move(field));
}

void append_accounts(Rows& rows, const Instruction& instruction)
{
    for (std::size_t i = 0; i < instruction.accounts.size(); ++i)
        rows.push_back(create_account_field(fmt::format("Account {}", i + 1), instruction, i));
}

Shown undecoded(const Instruction& instruction, std::string title, std::string_view reason, std::string_view data_label)
{
    Shown shown{std::move(title), {}, {}};
    // `frame` reads this flag, as none of the rows added here says by itself that the instruction
    // went unread.
    shown.is_undecoded = true;
    shown.condensed.push_back(create_text_field("Program", instruction.program.text));
    shown.expanded.push_back(create_text_field("Program ID", instruction.program.text));
    if (!reason.empty())
        shown.expanded.push_back(create_text_field("Reason", reason));
    append_accounts(shown.expanded, instruction);
    shown.expanded.push_back(create_text_field(data_label, base::hex(instruction.data)));
    return shown;
}

quorvant::AnnotatedPayloadField frame(const Instruction& instruction, Shown shown)
{
    // Has to be worked out before the rows are moved into the preview below. An inner instruction
    // that was framed as undecoded and stands among the expanded rows marks the outer one too,
    // level by level. Condensed rows aren't searched, and a row that is only partial doesn't
    // count.
    const bool is_undecoded = shown.is_undecoded || std::ranges::any_of(shown.expanded, [](const auto& row) {
                                  return completeness(row.signable_payload_field) == Completeness::Undecoded;
                              });
    // Without a text from the preset, the program's id and the raw data stand in for it.
    auto fallback_text = shown.fallback_text ? *std::move(shown.fallback_text)
                                             : fmt::format("Program ID: {}\nData: {}", instruction.program.text,
                                                           base::hex(instruction.data));
    quorvant::SignablePayloadFieldPreviewLayout preview{std::move(shown.title),
                                                        std::move(shown.subtitle),
                                                        {{std::move(shown.condensed)}},
                                                        {{std::move(shown.expanded)}}};
    auto field = create_preview_layout_field(fmt::format("Instruction {}", instruction.index + 1), fallback_text,
                                             std::move(preview));
    return is_undecoded ? marked(Completeness::Undecoded, std::move(field)) : field;
}

Shown show(const Instruction& instruction)
{
    // A program without a known address can't be looked up and is treated like an unknown one. So
    // is a program that has a row but no function to show it.
    const auto* program = instruction.program.address != nullptr ? find_program(*instruction.program.address) : nullptr;
    if (program == nullptr || program->show == nullptr) {
        log_handling(instruction, VisualizerKind::Payments, "Unknown Program");
        return presets::unknown_program(instruction);
    }
    log_handling(instruction, program->kind, program->name);
    auto shown = program->show(instruction);
    // The preset's refusal becomes the "Reason" row, and the title says "(unparsed)" after the
    // program's name.
    return shown ? *std::move(shown)
                 : undecoded(instruction, fmt::format("{} (unparsed)", program->name), shown.error().text);
}

} // namespace quorvant_solana
