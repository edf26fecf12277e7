#pragma once

#include "keldo_cli/failure.h"
#include "keldo_cli/folder.h"
#include "keldo_cli/home.h"
#include "keldo_cli/hypercore/network.h"
#include "keldo_cli/hypercore/store/observations.h"
#include "keldo_cli/hypercore/store/records.h"

#include <cstddef>
#include <string>
#include <vector>

// Actions of accounts of several signers, from their proposal to what became of them. A signature that a person gave is
// stored before anything else is asked, and an action is posted at most once, whatever happens to this program.
namespace keldo_cli::hypercore::store
{

using keldo_hypercore::Role;

// A request that is ready for a phone, with the proposal that it belongs to.
struct Prepared {
    Proposal proposal;
    Request request;
};

struct Reconciled {
    Proposal proposal;
    Observation observation;
};

// The newest first. When there is too much, the oldest are left out of those that are done, refused, stale or too late
// for the exchange, and then of the uncertain ones.
struct Listing {
    std::vector<Proposal> proposals;
    std::size_t left_out = 0;
};

class Store
{
public:
    // The folder comes into being with the first operation that has something to store.
    explicit Store(const Home& home);

    Outcome<Observation> discover(Network network, const std::string& address, NetworkClient& client) const;
    Outcome<Observation> import_account(Network network, const AccountConfig& config, NetworkClient& client) const;
    Outcome<std::vector<Observation>> accounts() const;

    Outcome<Proposal> create(const Request& request, const std::string& title, NetworkClient& client) const;
    Outcome<Listing> list() const;
    Outcome<Proposal> show(const std::string& id) const;

    Outcome<Prepared> prepare(const std::string& id, const std::string& signer, const std::string& path, Role role,
                              NetworkClient& client) const;
    Outcome<Request> request(const std::string& id, const std::string& request_id) const;
    Outcome<Proposal> import_response(const std::string& id, const SignedResponse& response,
                                      NetworkClient& client) const;

    // The commitment is the one that the user has seen and confirmed.
    Outcome<Proposal> submit(const std::string& id, const std::string& commitment, bool confirmed,
                             NetworkClient& client) const;

    // Asks the exchange what it knows of the account and of the orders, which changes no outcome.
    Outcome<Reconciled> reconcile(const std::string& id, NetworkClient& client) const;

private:
    Outcome<base::Descriptor> create_and_lock() const;
    Outcome<bool> has_action(const Request& request) const;
    Outcome<void> add(const Snapshot& snapshot) const;

    Home home_;
    Folder root_;
    Folder proposals_;
    Folder identities_;
    Observations observations_;
};

} // namespace keldo_cli::hypercore::store
