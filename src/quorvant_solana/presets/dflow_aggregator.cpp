/*
 * Replaces the general layout of a swap with sections for its terms, its route and its accounts,
 * followed by the raw data. dflow_aggregator works on the decoded JSON arguments and returns
 * before it changes anything if "params" lacks the actions or the quoted amount, so the earlier
 * layout remains. The actions are filtered once, and both the one-line route and the detailed
 * steps come from that list. The list holds pointers into the swap value, which must therefore
 * outlive it.
 */
#include "base/hex.h"
#include "quorvant/canonical_json.h"
#include "quorvant/field_builders.h"
#include "quorvant_solana/arg_rendering.h"
#include "quorvant_solana/presets.h"
#include "quorvant_solana/presets/layouts.h"

#include <algorithm>

#include <fmt/format.h>
#include <fmt/ranges.h>
#include <nlohmann/json.hpp>

namespace quorvant_solana::presets
{
namespace
{

using namespace quorvant::field_builders;
using base::json::Value;
using quorvant::AnnotatedPayloadField;

// A step with this name lists its exchanges under "candidate_actions", so route_summary reads them
// from there and not from the step's own name.
constexpr std::string_view dynamic_route = "DFlowDynamicRouteV1";

// The rows follow the order of this table. An argument that is absent or not a number gets no row.
constexpr struct {
    const char* argument;
    std::string_view label;
    std::string_view unit;
} economics[] = {
    {"quoted_out_amount", "Quoted Out Amount", "base units"},
    {"slippage_bps", "Slippage", "bps"},
    {"platform_fee_bps", "Platform Fee", "bps"},
    {"positive_slippage_fee_limit_pct", "Positive Slippage Fee Limit", "%"},
};

void append_economics(Rows& rows, const Value& swap)
{
    // A zero is shown as well, since only the presence and the type count. dump writes an integer
    // with all its digits.
    for (const auto& [argument, label, unit] : economics)
        if (const auto value = swap.find(argument); value != swap.end() && value->is_number())
            rows.push_back(*create_number_field(label, value->dump(), unit));
}

// A variant of an enumeration is an object with one member: its name and a list with what it holds.
bool is_variant(const Value& value)
{
    return value.is_object() && value.size() == 1;
}

// The first thing that a variant holds, or null.
const Value& content(const Value& variant)
{
    // The null is static so that a reference to it stays valid after the return. Callers can use
    // it like an empty object: contains gives false and items gives nothing. The variant itself
    // must have passed is_variant, because its first member is read unchecked.
    static const Value nothing;
    const auto& list = *variant.begin();
    return list.is_array() && !list.empty() && list.front().is_object() ? list.front() : nothing;
}

std::vector<std::string> variant_names(const Value& list)
{
    std::vector<std::string> names;
    for (const auto& item : list)
        if (is_variant(item))
            names.push_back(charset_safe(item.begin().key()));
    return names;
}

// The steps of the route, without entries that don't have the form of a step.
std::vector<const Value*> actions_of(const Value& swap)
{
    std::vector<const Value*> actions;
    // On a const value the index operator requires that the key exists; dflow_aggregator has
    // checked for "actions" before the call.
    if (swap["actions"].is_array())
        for (const auto& action : swap["actions"])
            if (is_variant(action))
                actions.push_back(&action);
    return actions;
}

// The exchanges that the swap goes through, as in "via Whirlpools, SolFi".
std::optional<std::string> route_summary(const std::vector<const Value*>& actions)
{
    std::vector<std::string> exchanges;
    bool is_dynamic = false;
    for (const auto* action : actions) {
        const auto name = charset_safe(action->begin().key());
        // One dynamic step is enough to put "DFlow Dynamic Route" in front of the whole list,
        // whatever the other steps are.
        if (name == dynamic_route) {
            is_dynamic = true;
            const auto& options = content(*action);
            if (options.contains("candidate_actions"))
                std::ranges::move(variant_names(options["candidate_actions"]), std::back_inserter(exchanges));
        } else if (name.ends_with("Swap")) {
            // Cuts the four letters of "Swap", so "SolFiSwap" becomes "SolFi". Steps with other
            // endings add nothing to the summary.
            exchanges.push_back(name.substr(0, name.size() - 4));
        }
    }
    // Without exchanges there is no summary, and the caller leaves out the Route row.
    if (exchanges.empty())
        return std::nullopt;
    return fmt::format("{}via {}", is_dynamic ? "DFlow Dynamic Route " : "", fmt::join(exchanges, ", "));
}

bool has_no_options(const Value& candidate)
{
    // Both {"A": []} and {"A": [{}]} pass, since all_of holds for an empty list. An object with
    // any member in it fails.
    return is_variant(candidate) && candidate.begin()->is_array() &&
           std::ranges::all_of(*candidate.begin(),
                               [](const Value& options) { return options.is_object() && options.empty(); });
}

std::string action_field_value(const std::string& name, const Value& value)
{
    // Candidates without options are fully told by their names: [{"A": [{}]}, {"B": [{}]}] becomes
    // "A, B". If even one has options, the whole list is written as canonical JSON, so that none
    // of them is lost.
    if (name == "candidate_actions" && value.is_array() && std::ranges::all_of(value, has_no_options))
        return fmt::format("{}", fmt::join(variant_names(value), ", "));
    return format_arg_value(quorvant::canonicalize(value), "");
}

void append_action(Rows& rows, const Value& action)
{
    const auto name = charset_safe(action.begin().key());
    const auto& options = content(action);
    // A variant that holds no object still gets a row with its name. The loop below then does
    // nothing, because null has no items.
    if (options.is_null())
        rows.push_back(create_text_field(name, ""));
    for (const auto& [key, value] : options.items()) {
        // A single option is labelled with the step's name alone. With two options, "x" and "y",
        // step A gives the rows "A / x" and "A / y".
        const auto label =
            options.size() == 1 ? name : fmt::format("{} / {}", name, key == "candidate_actions" ? "candidates" : key);
        rows.push_back(create_text_field(label, action_field_value(key, value)));
    }
}

AnnotatedPayloadField nested_group(std::string_view label, Rows condensed, Rows expanded)
{
    return create_preview_layout_field(label, label,
                                       {std::string(label), {}, {{std::move(condensed)}}, {{std::move(expanded)}}});
}

// A group needs more than one row; a single one stands for itself.
void append_section(Rows& rows, std::string_view label, Rows condensed, Rows expanded)
{
    // With a single expanded row the condensed ones are dropped, and with none nothing is added at
    // all.
    if (expanded.size() > 1)
        rows.push_back(nested_group(label, std::move(condensed), std::move(expanded)));
    else
        std::ranges::move(expanded, std::back_inserter(rows));
}

// "user_token_authority" as "User Token Authority".
std::string humanize(std::string_view name)
{
    std::string text;
    bool starts_word = true;
    for (const char c : name) {
        // An underscore only notes that a word starts, so several in a row make one space and
        // those at either end make none: "__a_b" becomes "A B".
        if (c == '_') {
            starts_word = true;
            continue;
        }
        if (starts_word && !text.empty())
            text += ' ';
        text += starts_word && c >= 'a' && c <= 'z' ? static_cast<char>(c - 'a' + 'A') : c;
        starts_word = false;
    }
    return text;
}

AnnotatedPayloadField accounts_section(const Described& described)
{
    const auto& accounts = described.instruction->accounts;
    const auto named = described.idl->positions.size();
    Rows rows;
    std::vector<std::string> unresolved;
    // Named accounts come sorted by their names in the document, then the extra ones. Those
    // without an address are collected for one common row instead of a row each.
    for (const auto i : described.positions(true)) {
        const auto name = i < named ? humanize(described.account_name(i)) : described.account_name(i);
        if (accounts[i].address == nullptr)
            unresolved.push_back(fmt::format("{}: {}", name, accounts[i].text));
        else
            rows.push_back(described.account_field(i < named ? name : "Account", i));
    }
    // The summary must be made before the row for the unresolved accounts is added, or that row
    // would count as resolved. Five accounts, two of them without an address, give "3 resolved, 2
    // unresolved". An optional account that is left out has the program's address and counts as
    // resolved.
    auto summary =
        create_text_field("Accounts", fmt::format("{} resolved, {} unresolved", rows.size(), unresolved.size()));
    if (!unresolved.empty())
        rows.push_back(
            marked(quorvant::Completeness::Partial,
                   create_text_field("Unresolved (lookup table)", fmt::format("{}", fmt::join(unresolved, ", ")))));
    // This happens only when the instruction has no accounts, as unresolved ones have just added a
    // row.
    if (rows.empty())
        return summary;
    return nested_group("Accounts", {std::move(summary)}, std::move(rows));
}

} // namespace

void dflow_aggregator(const Described& described, Shown& shown)
{
    // This is a copy, and the pointers in actions lead into it, so it has to stay in scope until
    // the steps are written.
    const auto swap = (*described.args).value("params", Value());
    if (!swap.is_object() || !swap.contains("actions") || !swap.contains("quoted_out_amount"))
        return;
    const auto actions = actions_of(swap);
    const auto route = route_summary(actions);

    shown.condensed = {create_text_field("Program", described.program->name),
                       create_text_field("Instruction", described.idl->name)};
    if (route)
        shown.condensed.push_back(create_text_field("Route", *route));
    append_economics(shown.condensed, swap);

    // The discriminator is read unchecked, since describe found the instruction by it. These two
    // rows also make sure that the section below becomes a group.
    Rows details{create_text_field("Program ID", described.instruction->program.text),
                 create_text_field("Discriminator", base::hex(*described.idl->discriminator))};
    append_economics(details, swap);
    Rows steps;
    for (const auto* action : actions)
        append_action(steps, *action);

    Rows in_short;
    append_economics(in_short, swap);
    shown.expanded.clear();
    append_section(shown.expanded, "Swap Details", std::move(in_short), std::move(details));
    // With one row of steps this section is no group, so the expanded view shows that row without
    // the route summary.
    append_section(shown.expanded, "Route", route ? Rows{create_text_field("Route", *route)} : Rows(),
                   std::move(steps));
    shown.expanded.push_back(accounts_section(described));
    shown.expanded.push_back(create_raw_data_field(described.instruction->data));
}

} // namespace quorvant_solana::presets
