#pragma once

#include "base/json.h"
#include "keldo_cli/failure.h"
#include "keldo_cli/home.h"
#include "keldo_cli/scan.h"

// Accounts of several signers on the HyperCore exchange.
namespace keldo_cli::hypercore
{

// Where the codes of a phone's answer come together, which may take several operations.
scan::Slot answer_slot();

// Runs one operation and returns its result.
Outcome<base::json::Value> dispatch(const Home& home, base::json::Value&& operation, scan::Slot& answers);

} // namespace keldo_cli::hypercore
