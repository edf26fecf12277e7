#include "quorvant_ethereum/uniswap/universal_router.h"

#include "base/date.h"
#include "base/hex.h"
#include "quorvant/field_builders.h"
#include "quorvant_ethereum/abi/reader.h"
#include "quorvant_ethereum/uniswap/config.h"
#include "quorvant_ethereum/uniswap/router_commands.h"

#include <algorithm>
#include <string>
#include <utility>
#include <vector>

#include <fmt/format.h>
#include <fmt/ranges.h>

namespace quorvant_ethereum::uniswap::universal_router
{
namespace
{

using namespace quorvant::field_builders;
using quorvant::AnnotatedPayloadField;
using quorvant::SignablePayloadField;
using quorvant::SignablePayloadFieldPreviewLayout;
using quorvant::SignablePayloadFieldTextV2;
using Inputs = std::vector<base::ByteView>;

constexpr abi::Selector execute{0x24, 0x85, 0x6b, 0xc3};
constexpr abi::Selector execute_until{0x35, 0x93, 0x56, 0x4c}; // with a deadline

constexpr std::uint8_t may_fail = 0x80; // a flag in a command's byte; the rest is its code
constexpr std::uint8_t permit2_permit = 0x0a;
constexpr std::uint8_t v4_swap = 0x10;
constexpr std::uint8_t first_changed = 0x10; // from here on, the first routers' codes mean something else

// The router refuses commands without inputs. A few of them are shown all the same; a call with more isn't shown as
// commands.
constexpr std::size_t most_without_input = 64;

struct Program {
    base::ByteView commands;
    Inputs inputs;
    std::string deadline; // empty when there is none
    bool is_for_first_router = false;
};

// The largest numbers mean that there is no deadline, and are shown as "none". For 0 and for other numbers that are no
// date, nothing is shown.
std::string deadline_text(const base::U256& deadline)
{
    if ((deadline >> 63) != 0)
        return "none";
    const auto seconds = static_cast<std::uint64_t>(deadline);
    const auto date = seconds == 0 ? std::nullopt : base::date_time(seconds);
    return date ? *date + " UTC" : "";
}

std::optional<Program> read_program(base::ByteView calldata)
{
    const auto selector = abi::selector(calldata);
    if (selector == execute) {
        if (auto call = abi::decode<base::ByteView, Inputs>(calldata.subspan(4)))
            return Program{std::get<0>(*call), std::get<1>(std::move(*call)), ""};
    } else if (selector == execute_until) {
        if (auto call = abi::decode<base::ByteView, Inputs, base::U256>(calldata.subspan(4)))
            return Program{std::get<0>(*call), std::get<1>(std::move(*call)), deadline_text(std::get<2>(*call))};
    }
    return std::nullopt;
}

const Command* find_command(const Program& program, std::uint8_t code)
{
    return program.is_for_first_router && code >= first_changed ? nullptr : uniswap::find_command(code);
}

std::string command_name(const Program& program, std::uint8_t byte)
{
    const std::uint8_t code = byte & ~may_fail;
    const auto* command = find_command(program, code);
    return command != nullptr ? std::string(command->name) : fmt::format("Unknown Command 0x{:02x}", code);
}

SignablePayloadField undecoded(SignablePayloadField field)
{
    return marked(quorvant::Completeness::Undecoded, std::move(field));
}

SignablePayloadField show_input(std::string_view name, base::ByteView input)
{
    const auto hex = base::prefixed_hex(input);
    return undecoded(create_text_field(name, "Input: " + hex, fmt::format("{} input: {}", name, hex)));
}

SignablePayloadField show_unread_permit(base::ByteView input)
{
    std::vector<AnnotatedPayloadField> slots;
    for (base::Cursor rest(input); !rest.done();) {
        const auto slot = *rest.take(std::min<std::size_t>(32, rest.left()));
        slots.push_back(create_text_field(fmt::format("Slot {}", slots.size()), base::prefixed_hex(slot)));
    }
    SignablePayloadField field = create_preview_field(
        "Permit2 Permit (Failed to Decode)",
        fmt::format("Error: Failed to decode parameters, Length: {} bytes", input.size()), std::move(slots));
    field.common = {base::prefixed_hex(input), "Permit2 Permit"};
    return undecoded(std::move(field));
}

SignablePayloadField show_unread(const Command& command, base::ByteView input)
{
    if (command.code == permit2_permit)
        return show_unread_permit(input);
    return undecoded(create_text_field(command.title, "Failed to decode parameters",
                                       fmt::format("{}: {}", command.title, base::prefixed_hex(input))));
}

// Turns a text into an entry with the command's number as its label. A preview is an entry already.
SignablePayloadField as_entry(SignablePayloadField field, std::size_t number)
{
    auto* text = field.as<SignablePayloadFieldTextV2>();
    if (text == nullptr)
        return field;
    SignablePayloadField entry =
        create_preview_layout_field(fmt::format("Command {}", number), field.common.fallback_text,
                                    {std::move(field.common.label), std::move(text->text), {}, {}});
    entry.mark = field.mark;
    return entry;
}

void say_that_it_may_fail(SignablePayloadField& entry)
{
    auto* preview = entry.as<SignablePayloadFieldPreviewLayout>();
    preview->subtitle->append(" (may fail)");
    entry.common.fallback_text.append(" (may fail)");
    if (preview->expanded)
        preview->expanded->fields.push_back(create_text_field("If It Fails", "the other commands may still run"));
}

// The router reads a command's arguments from the start of its input, and doesn't stop where the input ends. So an
// input that isn't understood may not show all that its command does: a batch of transfers may hold only their number
// there, and the transfers elsewhere in the call. Such a command reaches further than its input. A V4 swap doesn't,
// because the router copies its input out of the call first.
struct Entry {
    SignablePayloadField field;
    bool reaches_further = false;
};

Entry show_command(const Program& program, std::uint8_t code, base::ByteView input, const RouterTexts& texts,
                   RouterBalance& balance)
{
    const auto* command = find_command(program, code);
    if (command == nullptr || command->show == nullptr)
        return {show_input(command_name(program, code), input), command == nullptr || code != v4_swap};
    if (auto shown = command->show({command->title, input, texts, balance}, input))
        return {*std::move(shown)};
    return {show_unread(*command, input), true};
}

Entry show_entry(const Program& program, std::size_t i, const RouterTexts& texts, RouterBalance& balance)
{
    const auto byte = program.commands[i];
    balance.command_may_fail = (byte & may_fail) != 0;
    const auto name = command_name(program, byte);
    auto entry = i < program.inputs.size()
                     ? show_command(program, byte & ~may_fail, program.inputs[i], texts, balance)
                     : Entry{undecoded(create_text_field(name, "Input: None", name + " input: None"))};
    entry.field = as_entry(std::move(entry.field), i + 1);
    if ((byte & may_fail) != 0)
        say_that_it_may_fail(entry.field);
    return entry;
}

bool is_undecoded(const AnnotatedPayloadField& field)
{
    return completeness(field.signable_payload_field) == quorvant::Completeness::Undecoded;
}

void show_left(const RouterBalance& balance, const RouterTexts& texts, std::vector<AnnotatedPayloadField>& fields)
{
    for (const auto& [token, amount] : balance.held()) {
        if (amount == 0)
            continue;
        const bool is_open = amount >= RouterTexts::whole_balance; // nobody owns that much of any token
        const auto what = is_open ? texts.name(token) : "up to " + texts.amount_and_name(token, amount);
        fields.push_back(
            marked(quorvant::Completeness::Partial,
                   create_text_field("Left in the Router", what + ", which whoever calls it next can take")));
    }
}

std::vector<AnnotatedPayloadField> show_entries(const Program& program, const RouterTexts& texts, RouterBalance balance,
                                                base::ByteView calldata)
{
    std::vector<AnnotatedPayloadField> fields;
    bool reach_further = false;
    for (std::size_t i = 0; i < program.commands.size(); ++i) {
        auto entry = show_entry(program, i, texts, balance);
        reach_further |= entry.reaches_further;
        fields.push_back({{}, {}, std::move(entry.field)});
        if (is_undecoded(fields.back()))
            balance.forget();
    }
    show_left(balance, texts, fields);
    if (reach_further)
        fields.push_back(
            marked(quorvant::Completeness::Undecoded, create_text_field("Input Data", base::prefixed_hex(calldata))));
    if (!program.deadline.empty())
        fields.push_back(marked(quorvant::Completeness::Complete, create_text_field("Deadline", program.deadline)));
    return fields;
}

// Whether no command is understood. Then the whole call counts as undecoded, although its deadline can be read.
bool is_opaque(std::span<const AnnotatedPayloadField> commands)
{
    return !commands.empty() && std::ranges::all_of(commands, is_undecoded);
}

std::string list_names(const Program& program)
{
    std::vector<std::string> names;
    for (const auto byte : program.commands)
        names.push_back(command_name(program, byte));
    return fmt::format("[{}]", fmt::join(names, ", "));
}

} // namespace

std::optional<SignablePayloadField> visualize_tx_commands(const Tokens& tokens, base::ByteView calldata,
                                                          const Address& router, const base::U256& value)
{
    const bool is_payment = calldata.empty() && value != 0; // which the first routers take
    auto program = is_payment ? Program() : read_program(calldata);
    if (!program || program->commands.size() > program->inputs.size() + most_without_input)
        return std::nullopt;
    program->is_for_first_router = is_first_router(tokens.chain_id(), router);

    const auto count = program->commands.size();
    const auto deadline = program->deadline.empty() ? "" : ", deadline " + program->deadline;
    auto entries = show_entries(*program, RouterTexts(tokens), {router, value}, calldata);
    const bool opaque = is_opaque(std::span(entries).first(count));
    SignablePayloadField field = create_preview_field(
        "Uniswap Universal Router Execute", fmt::format("{} commands{}", count, deadline), std::move(entries));
    if (opaque)
        field.mark = quorvant::Completeness::Undecoded;
    field.common = {
        fmt::format("Uniswap Universal Router Execute: {} commands ({}){}", count, list_names(*program), deadline),
        "Universal Router"};
    return field;
}

} // namespace quorvant_ethereum::uniswap::universal_router
