#pragma once

#include "base/descriptor.h"
#include "keldo_cli/failure.h"
#include "keldo_cli/folder.h"
#include "keldo_cli/hypercore/store/observations.h"
#include "keldo_cli/hypercore/store/records.h"

#include <chrono>
#include <string>
#include <string_view>

namespace keldo_cli::hypercore::store
{

// A proposal that no other process touches for as long as this lives. Everything that its files claim was checked anew
// when it was opened.
class Held
{
public:
    static Outcome<Held> open(const Folder& root, const std::string& id, std::chrono::milliseconds patience = {});

    Snapshot snapshot;
    State state;

    // Refuses, in the words given, if the proposal's status is beyond `last`.
    Outcome<void> expect_at_most(Status last, std::string_view refusal) const;

    // Asks the exchange who signs for the account now. A change makes the proposal stale, which `refresh` refuses.
    Outcome<Observation> observe(NetworkClient& client);
    Outcome<void> expect_current() const;
    Outcome<void> refresh(NetworkClient& client);

    // The request that went to a phone under this number, if there is one.
    const Request* find(std::string_view request_id) const;

    // Refuses a state that leaves less than `room` for what is still to come.
    Outcome<void> save(std::size_t room = 0) const;
    Outcome<Proposal> view() const;

private:
    Held(base::Descriptor store, base::Descriptor proposal, Folder folder, const Folder& root)
        : store_lock_(std::move(store)), lock_(std::move(proposal)), folder_(std::move(folder)), observations_(root)
    {
    }
    Outcome<void> load(const Folder& root, const std::string& id);

    base::Descriptor store_lock_;
    base::Descriptor lock_; // closed first
    Folder folder_;
    Observations observations_;
};

} // namespace keldo_cli::hypercore::store
