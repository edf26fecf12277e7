#pragma once

#include "keldo_cli/failure.h"
#include "keldo_cli/hypercore/store/records.h"

#include <string>

// What binds a proposal to its action and its account.
namespace keldo_cli::hypercore::store
{

// The account that acts: the shared one, or the one that becomes shared.
const std::string& account_of(const Request& request);

// Identifies an action in the way in which the exchange tells actions apart: it runs each of them once. For a
// conversion, the signer is part of that.
Outcome<std::string> native_identity(const Request& request);

// The identity that the action would have under this leader, who needn't be a member. The exchange runs an action once
// for each leader, so a payment that is created again under another leader would be made twice.
Outcome<std::string> native_identity(const Request& request, const std::string& leader);

// The identity under which an action is reserved for its proposal. It stays the same whoever leads and whoever has left
// the account, however the amount is written, and whenever the action expires.
Outcome<std::string> lasting_identity(const Request& request);

// What a person confirms when submitting.
Outcome<std::string> commitment(const Request& request);

// Whether an account still is what a request takes it for.
bool matches_current(const Request& request, const Observation& observation);

Outcome<Proposal> render(const Snapshot& snapshot, const State& state);

} // namespace keldo_cli::hypercore::store
