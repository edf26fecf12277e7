/*
 * Stores a freshly paired phone as a named peer in the home directory. `pin` first tries the name
 * that was asked for or already known, and if the home refuses it, falls back on names that need
 * no choice. The failure of the first try travels back beside the peer, so a caller can tell a
 * phone stored under another name from one that wasn't stored at all.
 */
#include "keldo_cli/pin.h"

#include "keldo_cli/clock.h"

#include <algorithm>

#include <fmt/format.h>
#include <unistd.h>

namespace keldo_cli
{
namespace
{

std::string label_of(const home::Peer& peer, std::size_t digits)
{
    return "keldo-" + peer.fingerprint_hex().substr(0, digits);
}

std::string present_name(const Home& home, const home::Peer& peer)
{
    // A peer book that can't be read counts as empty here, so the name then comes from the
    // fingerprint.
    const auto book = home.load_peers().value_or(home::PeerBook());
    const auto known = std::ranges::find(book.peers(), peer.identity, &home::Peer::identity);
    return known == book.peers().end() ? label_of(peer, 8) : known->name;
}

// Pins a phone under its old name or the beginning of its fingerprint, or else under the whole fingerprint, which no
// other phone will have for a name.
Outcome<void> pin_without_choice(const Home& home, const home::StaticKey& key, home::Peer& peer)
{
    Outcome<void> pinned;
    // The peer belongs to the caller, who finds in it the name that was stored.
    for (const auto& name : {present_name(home, peer), label_of(peer, 64)}) {
        peer.name = name;
        pinned = home.pin_peer(peer, &key);
        if (pinned)
            return {};
    }
    return during("Keldo finished pairing, but this coordinator can't remember it; pair again once this is mended",
                  std::move(pinned));
}

} // namespace

Outcome<void> check_pinnable(const Home& home)
{
    const auto& folder = home.directory();
    // Creating a file in a folder takes both the right to write and the right to search it.
    if (::access(folder.c_str(), W_OK | X_OK) == 0)
        return {};
    return std::unexpected(Failure(error::Io::last()).in(fmt::format("writing to {}", folder.string())));
}

Outcome<PinnedPhone> pin(const Home& home, const home::StaticKey& key, const keldo_wire::handshake::Pinned& phone,
                         const std::optional<std::string>& name)
{
    home::Peer peer{"", phone.peer, phone.suite, now()};
    peer.name = name ? *name : present_name(home, peer);
    auto named = home.pin_peer(peer, &key);
    if (!named)
        TRY(pin_without_choice(home, key, peer));
    return PinnedPhone{std::move(peer), std::move(named)};
}

} // namespace keldo_cli
