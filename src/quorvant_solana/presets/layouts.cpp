/*
 * Turns a described instruction into the rows that are shown of it, in a condensed and an expanded
 * view. Small functions each append the rows for one piece, such as the discriminator or the
 * accounts, and a `Layout` lists the pieces for both views in the order of display. `lay_out` runs
 * those lists over the same `Described`, then puts the raw data at the end of the expanded view
 * and sets a subtitle if the layout asks for one. The pieces share no state but the `Rows` they
 * append to, so their order in a layout alone decides the order of the rows.
 */
#include "quorvant_solana/presets/layouts.h"

#include "base/hex.h"
#include "quorvant/canonical_json.h"
#include "quorvant/field_builders.h"
#include "quorvant_solana/arg_rendering.h"

#include <algorithm>
#include <cctype>
#include <span>

#include <nlohmann/json.hpp>

namespace quorvant_solana::presets
{
namespace
{

using base::json::Value;
using quorvant::field_builders::create_raw_data_field;
using quorvant::field_builders::create_text_field;

void program(Rows& rows, const Described& described)
{
    rows.push_back(create_text_field("Program", described.program->name));
}

void program_id(Rows& rows, const Described& described)
{
    rows.push_back(create_text_field("Program ID", described.instruction->program.text));
}

void name(Rows& rows, const Described& described)
{
    rows.push_back(create_text_field("Instruction", described.idl->name));
}

// Has the same text as `name` under another label. The whirlpool layout is the one that uses it.
void name_of_instruction(Rows& rows, const Described& described)
{
    rows.push_back(create_text_field("Instruction Name", described.idl->name));
}

// Shares the label of `name`, but shows the text that `lay_out` also uses as the heading, so a
// condensed view with this piece repeats its own title.
void title(Rows& rows, const Described& described)
{
    rows.push_back(create_text_field("Instruction", described.title()));
}

// The IDL entry must have a discriminator, since the optional is read without a check. A layout
// for instructions that may lack one has to leave this piece out, as `whirlpool` does.
void discriminator(Rows& rows, const Described& described)
{
    rows.push_back(create_text_field("Discriminator", base::hex(*described.idl->discriminator)));
}

// Adds a row for each account, also for those that have no name: a program may pay into these, too.
void append_accounts(Rows& rows, const Described& described, bool by_name, auto&& label)
{
    // `position` is the account's place in the instruction, not a running count, so the label and
    // the field refer to the same account in whatever order the positions come.
    for (const auto position : described.positions(by_name))
        rows.push_back(described.account_field(label(position), position));
}

void sorted_accounts(Rows& rows, const Described& described)
{
    append_accounts(rows, described, true, [&](std::size_t i) { return described.account_name(i); });
}

// The prefix keeps these rows apart from those of `marked_arguments`: an account and an argument
// that are both called `authority` become "Account: authority" and "Arg: authority".
void marked_accounts(Rows& rows, const Described& described)
{
    append_accounts(rows, described, false, [&](std::size_t i) { return "Account: " + described.account_name(i); });
}

// Makes one row for each top-level member. Objects and lists inside an argument stay within its
// row, as text from `format`. The order is that of `args`, so a caller that wants another order
// passes a reordered copy.
void append_arguments(Rows& rows, const Value& args, auto&& label, auto&& format)
{
    for (const auto& [key, value] : args.items())
        rows.push_back(create_text_field(label(key), format(value)));
}

// Hands back the reference it gets, without a copy, so the result may be used no longer than the
// key itself.
const std::string& as_is(const std::string& key)
{
    return key;
}

// The arguments in the order of their names. The members of each argument keep their own order.
Value sorted(const Value& args)
{
    auto members = Value::object();
    std::vector<std::string> keys;
    for (const auto& [key, value] : args.items())
        keys.push_back(key);
    // The comparison goes by bytes, so capitals come before small letters: "Zone" stands before
    // "amount".
    std::ranges::sort(keys);
    // Inserting in sorted order makes the result iterate by name even if the object type keeps the
    // order of insertion.
    for (const auto& key : keys)
        members[key] = args[key];
    return members;
}

void arguments(Rows& rows, const Described& described)
{
    append_arguments(rows, *described.args, as_is, format_arg_json);
}

void sorted_arguments(Rows& rows, const Described& described)
{
    append_arguments(rows, sorted(*described.args), as_is, format_arg_json);
}

void marked_arguments(Rows& rows, const Described& described)
{
    append_arguments(rows, sorted(*described.args), [](const auto& key) { return "Arg: " + key; }, format_arg_json);
}

void safe_arguments(Rows& rows, const Described& described)
{
    // The lambda is needed because `format_arg_value` is called with one argument here and with
    // two in `canonical_arguments`, so its bare name wouldn't do as a formatter.
    append_arguments(rows, *described.args, as_is, [](const Value& value) { return format_arg_value(value); });
}

void canonical_arguments(Rows& rows, const Described& described)
{
    // Each value is put into canonical form by itself. The arguments keep the order they have in
    // `args`.
    append_arguments(rows, *described.args, as_is,
                     [](const Value& value) { return format_arg_value(quorvant::canonicalize(value), ""); });
}

// An argument may replace the account of the same name, so the rows call one "Current" and the other "New". Where the
// new one is among the accounts, too, the current one has a name like "oldAuthority".
std::string old_name(std::string name)
{
    // The name must not be empty, since `front` needs a first character.
    name.front() = static_cast<char>(std::toupper(name.front()));
    return "old" + name;
}

void current_accounts(Rows& rows, const Described& described)
{
    // The first argument that matches decides the label, and an account that matches none keeps
    // its own name.
    append_accounts(rows, described, true, [&](std::size_t i) {
        const auto label = described.account_name(i);
        for (const auto& [key, value] : (*described.args).items()) {
            // Take an argument `authority`. With accounts `authority` and `oldAuthority`,
            // `has_old` is true, so `oldAuthority` becomes "Current authority" and `authority`
            // becomes "New authority". Without `oldAuthority`, the account `authority` is itself
            // the current one, and the second test can't be reached for it.
            const bool has_old = described.account(old_name(key)) != nullptr;
            if (label == (has_old ? old_name(key) : key))
                return "Current " + key;
            if (label == key)
                return "New " + key;
        }
        return label;
    });
}

void new_arguments(Rows& rows, const Described& described)
{
    // Counterpart of `current_accounts`: an argument counts as new if an account has the same
    // name. One without such an account, say `fee`, stays "fee".
    const auto label = [&](const std::string& key) { return described.account(key) != nullptr ? "New " + key : key; };
    append_arguments(rows, *described.args, label, format_arg_json);
}

Rows put_together(std::span<Piece* const> pieces, const Described& described)
{
    Rows rows;
    // The arrays in `Layout` have a fixed size, and a shorter list leaves null pointers at its
    // end. The condensed list of `whirlpool`, for one, holds `title` and two nulls.
    for (auto* const piece : pieces)
        if (piece != nullptr)
            piece(rows, described);
    return rows;
}

} // namespace

void accounts(Rows& rows, const Described& described)
{
    append_accounts(rows, described, false, [&](std::size_t i) { return described.account_name(i); });
}

// clang-format off
constinit const Layout
    plain{{program, name, arguments}, {program_id, name, discriminator, sorted_accounts, arguments}},
    short_and_sorted{{program, name}, {program_id, name, discriminator, sorted_accounts, sorted_arguments}},
    market{{title, arguments}, {program_id, name, discriminator, accounts, arguments}},
    sorted_market{{title, arguments}, {program_id, name, discriminator, sorted_accounts, arguments}},
    whirlpool{{title}, {program_id, name_of_instruction, marked_accounts, marked_arguments}},
    metadao{{name}, {program, program_id, name, discriminator, sorted_accounts, arguments}},
    neutral_trade{{title, arguments}, {program, program_id, name, discriminator, sorted_accounts, arguments}, true},
    onre_app{{title, arguments}, {program_id, name, discriminator, accounts, arguments}, true},
    drift{{program, name, arguments}, {program_id, name, discriminator, current_accounts, new_arguments}},
    marginfi{{program, name, safe_arguments}, {program, program_id, name, discriminator, sorted_accounts, safe_arguments}},
    jupiter_lend{{program, name, safe_arguments}, {program_id, name, discriminator, sorted_accounts, safe_arguments}},
    dflow{{program, name, canonical_arguments}, {program_id, name, discriminator, sorted_accounts, canonical_arguments}};
// clang-format on

Shown lay_out(const Layout& layout, const Described& described)
{
    Shown shown{described.title(), put_together(layout.condensed, described), put_together(layout.expanded, described)};
    // Added after the pieces, so no layout has to list it, and code that adds rows later can put
    // them before the last one.
    shown.expanded.push_back(create_raw_data_field(described.instruction->data));
    if (layout.has_subtitle)
        shown.subtitle = described.program->name;
    return shown;
}

} // namespace quorvant_solana::presets
