#pragma once

#include "base/json.h"
#include "keldo_cli/hypercore/store/records.h"

#include <string_view>

// What the exchange says about a submitted action, and how to ask after its orders.
namespace keldo_cli::hypercore::store
{

struct Verdict {
    Status status = Status::Uncertain;
    std::string_view outcome = "unknown";
    base::json::Boxed results; // a list with an answer for each order
    std::string_view error = {};
};

Verdict classify_exchange(const base::json::Value& reply, const base::json::Value& action);

// The numbers or names by which the exchange knows the orders that an action places, changes or cancels: one for each,
// without repetitions, in the order of their texts. The results are those of a verdict; without them the action's own
// names must do.
base::json::Value order_ids(const base::json::Value& action, const base::json::Value& results);

} // namespace keldo_cli::hypercore::store
