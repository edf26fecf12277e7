/*
 * Builds the fields that describe a message as a whole: its own accounts, its lookup tables and
 * its transfers. Accounts and tables become previews with a short condensed list and a full
 * expanded one, beside a one-line text. Accounts are sorted into four classes, whose number serves
 * as sort key, as index into the counts and as index into the table of suffixes. Transfers become
 * plain text fields, marked partial when an account in them is unresolved.
 */
#include "quorvant_solana/message_fields.h"

#include "base/base58.h"
#include "base/text.h"
#include "quorvant/field_builders.h"

#include <algorithm>
#include <array>
#include <optional>
#include <string>
#include <utility>

#include <fmt/format.h>
#include <fmt/ranges.h>

namespace quorvant_solana
{
namespace
{

using namespace quorvant::field_builders;
using quorvant::AnnotatedPayloadField;

// In the order in which accounts are shown.
struct AccountClass {
    std::string_view words;
    std::string_view letters;
};
// class_of computes positions in this table, and create_accounts_field counts by them: 0 and 1 are
// signers, 2 and 3 are not, and the even one of each pair is writable. Reordering the rows would
// break both.
constexpr AccountClass classes[] = {{", Signer, Writable", "SW"}, {", Signer", "SR"}, {", Writable", "W"}, {"", "R"}};

// Signers come first among a message's keys, so the index alone tells them apart. With 2 required
// signatures, index 1 gives 0 or 1, and a read-only key at index 3 gives 2 + 1 = 3, shown as "R".
std::size_t class_of(const trenvik::Message& message, std::size_t index)
{
    const std::size_t writable = index < message.header.required_signatures ? 0 : 2;
    return is_writable(message, index) ? writable : writable + 1;
}

std::string plural(std::size_t count, std::string_view noun)
{
    return fmt::format("{} {}{}", count, noun, count == 1 ? "" : "s");
}

// Keeps an absent value apart from an empty one: the first gives None, the second Some() around a
// pair of quotes.
std::string debug_text(const std::optional<std::string>& value)
{
    return value ? fmt::format("Some({})", base::quote(*value)) : "None";
}

// Adds no row for an empty list. Indexes 3 and 7 of kind "writable" give "2 writable accounts
// (indices: [3, 7])", with the shorter "2 accounts" as the other text.
void append_indexes(std::vector<AnnotatedPayloadField>& rows, std::string_view label, std::string_view kind,
                    const base::Bytes& indexes)
{
    if (!indexes.empty())
        rows.push_back(create_text_field(
            label, fmt::format("{} {} accounts (indices: [{}])", indexes.size(), kind, fmt::join(indexes, ", ")),
            fmt::format("{} accounts", indexes.size())));
}

} // namespace

quorvant::SignablePayloadField create_accounts_field(const trenvik::Message& message)
{
    std::array<std::size_t, 4> counts{};
    // Pairs of class and index. Sorting compares the class first and then the index, so accounts
    // of one class keep the message's order: keys of classes 0, 3, 2 come out as indexes 0, 2, 1.
    std::vector<std::pair<std::size_t, std::size_t>> order;
    for (std::size_t i = 0; i < message.account_keys.size(); ++i) {
        order.emplace_back(class_of(message, i), i);
        ++counts[order.back().first];
    }
    std::ranges::sort(order);

    std::vector<AnnotatedPayloadField> condensed;
    // Both kinds of signer are counted together, and a writable signer isn't counted again under
    // "Writable". One writable signer and two other writable accounts give "1 Signer" and "2
    // Writable". A class without accounts gets no row.
    if (const auto signers = counts[0] + counts[1]; signers > 0)
        condensed.push_back(create_text_field("Signers", plural(signers, "Signer")));
    if (counts[2] > 0)
        condensed.push_back(create_text_field("Writable", fmt::format("{} Writable", counts[2])));
    if (counts[3] > 0)
        condensed.push_back(create_text_field("Read Only", fmt::format("{} Read Only", counts[3])));

    std::vector<AnnotatedPayloadField> expanded;
    std::string all;
    for (const auto& [kind, index] : order) {
        const auto address = base::base58(message.account_keys[index]);
        expanded.push_back(create_text_field("Account", address + std::string(classes[kind].words)));
        // Builds the one-line text, such as "A[SW], B[R]" for two addresses A and B.
        all += fmt::format("{}{}[{}]", all.empty() ? "" : ", ", address, classes[kind].letters);
    }
    return create_preview_layout_field(
        "Accounts", all,
        {"Accounts", plural(order.size(), "account"), {{std::move(condensed)}}, {{std::move(expanded)}}});
}

quorvant::SignablePayloadField create_address_lookup_table_field(const trenvik::Message& message)
{
    const auto& lookups = message.address_table_lookups;
    const bool single = lookups.size() == 1;
    std::vector<AnnotatedPayloadField> condensed{
        create_text_field("Total Tables", fmt::format("{} Tables", lookups.size()))};
    std::vector<AnnotatedPayloadField> expanded{create_text_field("Total Tables", std::to_string(lookups.size()))};
    std::vector<std::string> tables;
    for (const auto& lookup : lookups) {
        tables.push_back(base::base58(lookup.table));
        // The table has already been added, so its number counts from 1. The space at the end
        // joins it to the word that follows: "Table 1 Address". A single table gets labels without
        // a number.
        const auto numbered = fmt::format("Table {} ", tables.size());
        condensed.push_back(create_text_field("Table", tables.back()));
        expanded.push_back(create_text_field(single ? "Table Address" : numbered + "Address", tables.back()));
        append_indexes(expanded, single ? "Writable Accounts" : numbered + "Writable", "writable",
                       lookup.writable_indexes);
        append_indexes(expanded, single ? "Readonly Accounts" : numbered + "Readonly", "readonly",
                       lookup.readonly_indexes);
    }
    return create_preview_layout_field(
        "Address Lookup Tables", fmt::format("{}", fmt::join(tables, ", ")),
        {"Address Lookup Tables", plural(lookups.size(), "table"), {{std::move(condensed)}}, {{std::move(expanded)}}});
}

std::vector<quorvant::SignablePayloadField> create_transfer_fields(const trenvik::Transfers& transfers,
                                                                   std::string_view spl_label)
{
    std::vector<quorvant::SignablePayloadField> fields;
    // Serves both kinds of transfer, since it reads only from, to and amount, which both have.
    const auto add = [&](std::string_view label, std::string_view kind, std::size_t number, const auto& transfer,
                         std::string_view text) {
        auto field = create_text_field(
            fmt::format("{} {}", label, number), text,
            fmt::format("{} {}: From {} To {} For {}", kind, number, transfer.from, transfer.to, transfer.amount));
        // Searches the finished text instead of the separate fields, so an unresolved owner or
        // mint counts as well. An account left out of the text would escape this test.
        if (text.find(trenvik::unresolved_account) != text.npos)
            field = marked(quorvant::Completeness::Partial, std::move(field));
        fields.push_back(std::move(field));
    };
    std::size_t number = 0;
    for (const auto& transfer : transfers.transfers)
        add("Transfer", "Transfer", ++number, transfer,
            fmt::format("From: {}\nTo: {}\nAmount: {}", transfer.from, transfer.to, transfer.amount));
    // Token transfers are numbered from 1 again. `spl_label` changes only the label; the one-line
    // text keeps saying "SPL Transfer".
    number = 0;
    for (const auto& transfer : transfers.spl_transfers)
        add(spl_label, "SPL Transfer", ++number, transfer,
            fmt::format("From: {}\nTo: {}\nOwner: {}\nAmount: {}\nMint: {}\nDecimals: {}\nFee: {}", transfer.from,
                        transfer.to, transfer.owner, transfer.amount, debug_text(transfer.mint),
                        debug_text(transfer.decimals), debug_text(transfer.fee)));
    return fields;
}

} // namespace quorvant_solana
