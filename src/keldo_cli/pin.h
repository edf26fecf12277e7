#pragma once

#include "keldo_cli/failure.h"
#include "keldo_cli/home.h"

#include <optional>
#include <string>

// How a phone that has finished pairing is remembered, whoever asked for the pairing.
namespace keldo_cli
{

// Ask this first: once the phone has finished pairing, it is too late to find that it can't be remembered.
Outcome<void> check_pinnable(const Home& home);

struct PinnedPhone {
    home::Peer peer;
    Outcome<void> named; // whether it got the name that was meant for it, or why not
};

// The key is the one that the phone was paired with. A phone whose name is another one's already is called by its
// fingerprint, and one that is paired again without a name keeps the one that it has.
Outcome<PinnedPhone> pin(const Home& home, const home::StaticKey& key, const keldo_wire::handshake::Pinned& phone,
                         const std::optional<std::string>& name);

} // namespace keldo_cli
