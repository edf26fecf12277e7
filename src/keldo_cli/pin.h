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

// The key is the one that the phone was paired with. Without a name, or if another phone has that name, a known phone
// keeps its old name, and a new one is called by its fingerprint.
Outcome<PinnedPhone> pin(const Home& home, const home::StaticKey& key, const keldo_wire::handshake::Pinned& phone,
                         const std::optional<std::string>& name);

} // namespace keldo_cli
