#pragma once

#include "keldo_cli/failure.h"
#include "keldo_cli/hypercore/store/held.h"

namespace keldo_cli::hypercore::store
{

// Posts the action of a proposal that is ready. The attempt is stored first, so that no later run can post it again;
// only when nothing has left this machine is the proposal ready once more. A lost answer is an outcome, not a failure.
Outcome<void> submit(Held& proposal, NetworkClient& client);

// Adds to a submission what the exchange knows of the account and the orders now. It proves no outcome, and changes
// none.
Outcome<void> reconcile(Held& proposal, const Observation& observation, NetworkClient& client);

} // namespace keldo_cli::hypercore::store
