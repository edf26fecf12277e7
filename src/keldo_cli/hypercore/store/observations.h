#pragma once

#include "keldo_cli/failure.h"
#include "keldo_cli/folder.h"
#include "keldo_cli/hypercore/network.h"
#include "keldo_cli/hypercore/store/records.h"

#include <string>
#include <vector>

namespace keldo_cli::hypercore::store
{

using keldo_hypercore::AccountConfig;
using keldo_hypercore::Network;
using network::NetworkClient;

// What the exchange said about accounts, one file for each. Whoever asks it anew holds the store's lock.
class Observations
{
public:
    explicit Observations(const Folder& root) : latest_(root.within("observations")), imported_(root.within("accounts"))
    {
    }

    Outcome<void> create() const;
    void sweep() const;

    // Asks the exchange, and counts a new generation when the answer differs from the last one.
    Outcome<ObservationRecord> observe(Network network, const std::string& address, NetworkClient& client) const;
    Outcome<ObservationRecord> latest(Network network, const std::string& address) const;

    // The accounts that the user chose to keep.
    Outcome<void> import(const Observation& observation) const;
    Outcome<std::vector<Observation>> imported() const;

private:
    Folder latest_;
    Folder imported_;
};

} // namespace keldo_cli::hypercore::store
