/*
 * Turns the exchange's reply to an action into a verdict, and finds the identifiers by which its
 * orders can be asked for later. Both start from a table row chosen by the action's type, which
 * says what reply to expect and where the action keeps its entries. A reply that doesn't fit gives
 * an uncertain verdict rather than a rejection, because the action may still have taken effect.
 * Results and entries are paired by position alone, so their counts matter throughout.
 */
#include "keldo_cli/hypercore/store/reply.h"

#include <algorithm>
#include <map>
#include <string>

#include <nlohmann/json.hpp>

namespace keldo_cli::hypercore::store
{
namespace
{

using base::json::Value;

// What the exchange answers to an action. Where the action is a list, each of its entries has an answer of its own: a
// text, or an object with one member.
struct Answer {
    std::string_view action;
    // The type that the reply must carry, which can differ from the action's own: batchModify is
    // answered as "order".
    std::string_view type;
    // The member of the action that holds its entries. Left empty, it switches off the check of
    // each result and the search for orders.
    std::string_view list = {};
    std::span<const std::string_view> texts = {};
    std::span<const std::string_view> order_ids = {}; // where an entry may name its order, the best place first
};

constexpr std::string_view order_texts[] = {"waitingForFill", "waitingForTrigger"};
constexpr std::string_view cancel_texts[] = {"success"};
constexpr std::string_view order_id[] = {"/c"};
// For a changed order the name inside the new order comes before the old number.
constexpr std::string_view modified_ids[] = {"/order/c", "/oid"};
constexpr std::string_view cancelled_id[] = {"/o"};
constexpr std::string_view cancelled_name[] = {"/cloid"};

constexpr Answer answers[] = {
    {"order", "order", "orders", order_texts, order_id},
    {"batchModify", "order", "modifies", order_texts, modified_ids},
    {"cancel", "cancel", "cancels", cancel_texts, cancelled_id},
    {"cancelByCloid", "cancel", "cancels", cancel_texts, cancelled_name},
};
// Also taken for an action without a type, since none of the rows matches it.
constexpr Answer every_other{"", "default"};

constexpr std::string_view placed_ids[] = {"/resting/oid", "/filled/oid"};

// Gives null for a missing path, where at alone would throw. A pointer that isn't empty must begin
// with a slash, or json_pointer throws.
const Value* find(const Value& value, std::string_view pointer)
{
    const Value::json_pointer path{std::string(pointer)};
    return value.contains(path) ? &value.at(path) : nullptr;
}

bool is_text(const Value* value)
{
    return value != nullptr && value->is_string();
}

bool is_text(const Value& value, std::string_view pointer, std::string_view expected)
{
    const auto* const found = find(value, pointer);
    return is_text(found) && *found == expected;
}

const Answer& answer_to(const Value& action)
{
    const auto* const answer =
        std::ranges::find_if(answers, [&](const Answer& row) { return is_text(action, "/type", row.action); });
    return answer == std::end(answers) ? every_other : *answer;
}

bool is_error(const Value& result)
{
    return is_text(find(result, "/error"));
}

bool is_filled(const Value& result)
{
    return find(result, "/filled") != nullptr;
}

bool is_resting(const Value& result)
{
    return find(result, "/resting") != nullptr;
}

bool is_well_formed(const Value& result, const Answer& answer)
{
    // A bare text counts only if the row lists it: "success" fits a cancel but not an order.
    if (result.is_string())
        return std::ranges::find(answer.texts, result.get_ref<const std::string&>()) != answer.texts.end();
    // Exactly one member means that a result can't be both an error and a filled order, so judge
    // can count the kinds separately.
    if (!result.is_object() || result.size() != 1)
        return false;
    const auto is_number = [&](std::string_view pointer) {
        const auto* const found = find(result, pointer);
        return found != nullptr && found->is_number_unsigned();
    };
    return is_error(result) || is_number("/resting/oid") ||
           (is_number("/filled/oid") && is_text(find(result, "/filled/totalSz")) &&
            is_text(find(result, "/filled/avgPx")));
}

// One answer for each entry, or a single error for an action that was refused whole.
bool answers_each(const Value& results, std::size_t entries, const Answer& answer)
{
    // An empty list must fail here, because all_of holds for it and an action with no entries
    // would match its count.
    if (!results.is_array() || results.empty())
        return false;
    // Three orders need three results, or one result that is an error; two results, or a single
    // one that reports success, are refused.
    const bool refused_whole = results.size() == 1 && is_error(results[0]);
    return (results.size() == entries || refused_whole) &&
           std::ranges::all_of(results, [&](const Value& result) { return is_well_formed(result, answer); });
}

// The order of the tests decides mixed replies. One error beside two resting orders is a partial
// failure, one filled beside one resting is "resting", and texts such as "waitingForFill" alone
// end as "accepted".
Verdict judge(const Value& results)
{
    const auto errors = std::ranges::count_if(results, is_error);
    // Without the first condition an empty list would count as rejected, since 0 equals 0.
    if (errors > 0 && errors == std::ssize(results))
        return {Status::Rejected, "rejected", results};
    if (errors > 0)
        return {Status::Submitted, "partial_failure", results};
    if (!results.empty() && std::ranges::all_of(results, is_filled))
        return {Status::Submitted, "filled", results};
    if (std::ranges::any_of(results, is_resting))
        return {Status::Submitted, "resting", results};
    return {Status::Submitted, "accepted", results};
}

Verdict unknown(std::string_view error = {})
{
    return {Status::Uncertain, "unknown", Value::array(), error};
}

} // namespace

Verdict classify_exchange(const Value& reply, const Value& action)
{
    if (is_text(reply, "/status", "err"))
        return {Status::Rejected, "rejected", Value::array()};
    if (!is_text(reply, "/status", "ok"))
        return unknown();
    const auto& answer = answer_to(action);
    if (!is_text(reply, "/response/type", answer.type))
        return unknown("unexpected action response type");
    const auto* const found = find(reply, "/response/data/statuses");
    // A missing list becomes an empty one. An action with entries is then refused below as
    // uncertain, while any other is judged as accepted.
    const auto results = found != nullptr && found->is_array() ? *found : Value::array();
    // The test for an empty name must come first, because looking up such a member in the action
    // would throw.
    if (!answer.list.empty() && !answers_each(results, action.at(answer.list).size(), answer))
        return unknown("invalid per-action result shape or count");
    return judge(results);
}

Orders orders_of(const Value& action, const Value& results)
{
    const auto& answer = answer_to(action);
    const auto entries = answer.list.empty() ? Value::array() : action.at(answer.list);
    const auto first = [](const Value& value, std::span<const std::string_view> pointers) -> const Value* {
        // A null identifier is passed over like a missing one, so the next place gets its turn.
        for (const auto pointer : pointers)
            if (const auto* const id = find(value, pointer); id != nullptr && !id->is_null())
                return id;
        return nullptr;
    };
    // Keying by the JSON text drops repetitions and sorts as text, so 10 comes before 9. The
    // number 5 and the text "5" stay apart, because the text keeps its quotes.
    std::map<std::string, Value> ids; // by their text
    auto nameless = Value::array();
    for (std::size_t i = 0; i < entries.size(); ++i) {
        // Results are used only if there is one for each entry. With a single refusal for three
        // orders, or no results at all, position says nothing and the names in the action serve
        // instead. An error result has no identifier and falls back in the same way.
        const auto* id = results.size() == entries.size() ? first(results[i], placed_ids) : nullptr;
        if (id == nullptr)
            id = first(entries[i], answer.order_ids);
        if (id != nullptr)
            ids.emplace(id->dump(), *id);
        else
            nameless.push_back(entries[i]);
    }
    auto in_order = Value::array();
    for (auto& [text, id] : ids)
        in_order.push_back(std::move(id));
    return {std::move(in_order), std::move(nameless)};
}

} // namespace keldo_cli::hypercore::store
