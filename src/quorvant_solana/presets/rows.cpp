/*
 * Turns decoded values and account lists into the texts and rows that presets show. `texts_of`
 * renders the arguments, and the caller may replace some of these texts before `title_of` puts
 * them into the title's pattern. `append_accounts` then adds the account rows from the same layout
 * row, which says what each position means.
 */
#include "quorvant_solana/presets/rows.h"

#include "base/base58.h"
#include "quorvant/field_builders.h"
#include "quorvant_solana/arg_rendering.h"

#include <algorithm>

#include <fmt/args.h>
#include <fmt/format.h>

namespace quorvant_solana::presets
{

namespace layout = trenvik::layout;

namespace
{

// Only the chain knows how much the account holds. So the row is partial, unless the SOL goes to the signer.
quorvant::AnnotatedPayloadField create_payout_field(const Instruction& instruction, const layout::Instruction& row)
{
    using enum quorvant::Completeness;
    // `paid_out_to` is a position in the account list, so this compares the account found there
    // with the sender.
    const bool comes_back = instruction.account(row.paid_out_to) == instruction.sender;
    return marked(comes_back ? Complete : Partial,
                  quorvant::field_builders::create_text_field("Pays Out", "all SOL that the account holds"));
}

} // namespace

std::string text_of(const layout::Value& value)
{
    if (const auto* number = std::get_if<std::uint64_t>(&value))
        return std::to_string(*number);
    if (const auto* key = std::get_if<std::optional<Address>>(&value))
        return *key ? base::base58(**key) : "None";
    return charset_safe(std::get<std::string>(value));
}

std::vector<std::string> texts_of(const layout::Decoded& decoded)
{
    std::vector<std::string> texts;
    for (const auto& argument : decoded.arguments)
        texts.push_back(text_of(argument));
    return texts;
}

std::string fill(std::string_view pattern, std::span<const std::string> arguments)
{
    fmt::dynamic_format_arg_store<fmt::format_context> store;
    // `std::cref` makes the store refer to the strings instead of copying them. They must outlive
    // the formatting, which they do as the caller holds them.
    for (const auto& argument : arguments)
        store.push_back(std::cref(argument));
    // A place without an argument, such as "{1}" with one text given, makes fmt throw. Texts that
    // the pattern doesn't use are ignored.
    return fmt::vformat(pattern, store);
}

std::string title_of(const layout::Instruction& row, std::span<const std::string> arguments)
{
    // The plain name isn't treated as a pattern.
    return row.title.empty() ? std::string(row.name) : fill(row.title, arguments);
}

void append_accounts(Rows& rows, const Instruction& instruction, const layout::Instruction& row)
{
    // Zero stands for no payout, so a row can't name the account at position 0 as the one that is
    // paid.
    if (row.paid_out_to != 0)
        rows.push_back(create_payout_field(instruction, row));
    std::size_t next = 0;
    for (const auto& role : row.roles) {
        // The list of roles has a fixed size, and the first empty name ends it.
        if (role.name.empty())
            break;
        // Counts a role even if the instruction lacks its account. With roles at 0, 1 and 2 and
        // five accounts, `next` ends at 3, so the accounts at 3 and 4 are numbered 1 and 2 below.
        next = std::max<std::size_t>(next, role.position + 1);
        if (role.position < instruction.accounts.size())
            rows.push_back(create_account_field(role.name, instruction, role.position));
    }
    for (std::size_t i = next; i < instruction.accounts.size(); ++i) {
        // The row's own label wins over the signer flag.
        const auto label = !row.others.empty()                 ? row.others
                           : instruction.accounts[i].is_signer ? "Multisig Signer"
                                                               : "Additional Account";
        rows.push_back(create_account_field(fmt::format("{} {}", label, i - next + 1), instruction, i));
    }
}

} // namespace quorvant_solana::presets
