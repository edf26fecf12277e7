#pragma once

#include "base/json_record.h"
#include "quorvant_intents/account.h"
#include "quorvant_intents/intent.h"
#include "quorvant_intents/message.h"
#include "quorvant_intents/timestamp.h"

// Readers for values that have a form of their own in the JSON of the intents. Only sources should include this, as
// with base/json_record.h.
namespace quorvant_intents
{

base::json::Result<void> read_json(base::json::Value&& value, AccountId& out);
base::json::Result<void> read_json(base::json::Value&& value, Timestamp& out);
base::json::Result<void> read_json(base::json::Value&& value, Nonce& out);
base::json::Result<void> read_json(base::json::Value&& value, Intent& out);

} // namespace quorvant_intents
