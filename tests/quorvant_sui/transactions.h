/*
 * Gives the Sui tests their stored transactions by name and turns converted payloads into plain
 * text for comparison. outline() converts a wrapper, prints the fields between the first and the
 * last through whole_outline(), adds the commands that were not covered, and puts names in place
 * of known addresses. Errors become text too, so tests can expect them in the same way.
 */
#pragma once

#include "quorvant_sui/converter.h"
#include "tests/support.h"

#include <string>
#include <string_view>
#include <utility>

#include <fmt/format.h>
#include <fmt/ranges.h>
#include <nlohmann/json.hpp>

namespace test
{

inline const nlohmann::ordered_json& transactions()
{
    // Parsed once, at the first call. The ordered type keeps the order of the file, so loops over
    // the entries follow it.
    static const auto all = nlohmann::ordered_json::parse(data("transactions.json"));
    return all;
}

inline quorvant_sui::SuiTransactionWrapper transaction(std::string_view name)
{
    // The name must exist and its text must be readable, as neither failure is handled here.
    return quorvant_sui::SuiTransactionWrapper::from_string(
               transactions().at(std::string(name)).get_ref<const std::string&>())
        .value();
}

// The addresses of make_transactions.mjs by their names there.
inline std::string with_names(std::string text)
{
    // An address repeats one byte 32 times. For alice the long form is 0x and 64 digits, and the
    // short form is 0xaaaa...aaaa. The search can go on from the same place because no name
    // contains an address.
    for (const auto& [digits, name] : {std::pair("aa", "alice"), {"bb", "bob"}, {"ee", "eve"}, {"7a", "validator"}}) {
        const auto address = "0x" + repeat(digits, 32);
        const auto short_form = address.substr(0, 6) + "..." + address.substr(62);
        for (const auto& form : {address, short_form}) {
            for (auto at = text.find(form); at != text.npos; at = text.find(form, at))
                text.replace(at, form.size(), name);
        }
    }
    return text;
}

inline std::string_view mark(const quorvant::SignablePayloadField& field)
{
    // The order must match the values of what completeness() returns, which serve as the index.
    constexpr std::string_view marks[] = {"", " [partial]", " [undecoded]"};
    return marks[static_cast<std::size_t>(completeness(field))];
}

// A field with its mark, the two lines that sum a card up, and the card's rows.
inline std::string whole_outline(const quorvant::SignablePayloadField& field, const std::string& margin = "")
{
    const auto* address = field.as<quorvant::SignablePayloadFieldAddressV2>();
    auto text =
        fmt::format("{}{}: {}{}{}\n", margin, field.common.label, field.common.fallback_text,
                    address != nullptr && !address->name.empty() ? " (" + address->name + ")" : "", mark(field));
    const auto* preview = field.as<quorvant::SignablePayloadFieldPreviewLayout>();
    if (preview == nullptr)
        return text;
    text += fmt::format("{}  | {}\n", margin, preview->subtitle.value_or("-"));
    // Condensed rows are printed flat behind a bar, while expanded rows go through this function
    // again, two spaces further in.
    for (const auto& row : preview->condensed->fields)
        text += fmt::format("{}  | {}\n", margin, row.signable_payload_field.common.fallback_text);
    for (const auto& row : preview->expanded->fields)
        text += whole_outline(row.signable_payload_field, margin + "  ");
    return text;
}

// What a person reads of a transaction, without its network and its gas.
inline std::string outline(const quorvant_sui::SuiTransactionWrapper& wrapper)
{
    const auto result = quorvant_sui::SuiQuorvantConverter().to_quorvant_payload(wrapper, {.decode_transfers = true});
    if (!result)
        return result.error().message() + "\n";
    const auto& payload = result->payload;
    std::string text;
    // The default title is left out, so a title line appears only when the converter found a more
    // specific one.
    if (payload.title != "Programmable Transaction")
        text = fmt::format("{} | {}\n", payload.title, payload.subtitle.value_or("-"));
    // Skips the first and the last field. Comparing i + 1 with the size avoids a subtraction that
    // would wrap around for an empty list.
    for (std::size_t i = 1; i + 1 < payload.fields.size(); ++i)
        text += whole_outline(payload.fields[i]);
    if (!result->uncovered_commands.empty())
        text += fmt::format("Not covered: {}\n", fmt::join(result->uncovered_commands, ", "));
    return with_names(std::move(text));
}

} // namespace test
