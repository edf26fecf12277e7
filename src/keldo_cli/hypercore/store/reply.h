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

// The orders that an action places, changes or cancels.
struct Orders {
    base::json::Boxed ids;      // by which the exchange knows them: without repetitions, in the order of their texts
    base::json::Boxed nameless; // those that it can't be asked for, as they stand in the action
};

// The results are those of a verdict. Where they don't name an order, the name in the action is taken.
Orders orders_of(const base::json::Value& action, const base::json::Value& results);

} // namespace keldo_cli::hypercore::store
