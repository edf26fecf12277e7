#pragma once

#include "base/json_record.h"
#include "quorvant_intents/account.h"
#include "quorvant_intents/intent.h"
#include "quorvant_intents/message.h"
#include "quorvant_intents/timestamp.h"

#include <utility>

// How the values with forms of their own stand in the JSON of the intents. It belongs into sources, as
// base/json_record.h does.
namespace quorvant_intents
{

base::json::Result<void> read_json(base::json::Value&& value, AccountId& out);
base::json::Result<void> read_json(base::json::Value&& value, Timestamp& out);
base::json::Result<void> read_json(base::json::Value&& value, Nonce& out);
base::json::Result<void> read_json(base::json::Value&& value, Intent& out);

// Reads a text that `parse` takes or refuses with a reason.
auto read_text_as(base::json::Value&& value, auto&& parse)
    -> base::json::Result<typename decltype(parse(""))::value_type>
{
    auto parsed = parse(TRY(base::json::read_text(std::move(value))));
    if (!parsed)
        return base::json::refuse(std::move(parsed).error());
    return *std::move(parsed);
}

} // namespace quorvant_intents
