#pragma once

#include "keldo_cli/failure.h"
#include "keldo_cli/hypercore/store/records.h"

#include <string>

// What binds a proposal to its action and its account.
namespace keldo_cli::hypercore::store
{

// The account that acts: the shared one, or the one that becomes shared.
const std::string& account_of(const Request& request);

// The name under which the exchange runs an action once. A conversion's also names who signs it.
Outcome<std::string> native_identity(const Request& request);

// The same if somebody else led, member or not. The exchange runs an action once for each leader, so that a payment
// created again under another one would be made twice.
Outcome<std::string> native_identity(const Request& request, const std::string& leader);

// Under this one an action is taken whoever leads and whoever has left the account, however its amount is spelled, and
// whenever it expires.
Outcome<std::string> lasting_identity(const Request& request);

// What a person confirms when submitting.
Outcome<std::string> commitment(const Request& request);

// Whether an account still is what a request takes it for.
bool matches_current(const Request& request, const Observation& observation);

Outcome<Proposal> render(const Snapshot& snapshot, const State& state);

} // namespace keldo_cli::hypercore::store
