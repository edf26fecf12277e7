#pragma once

#include "base/bytes.h"
#include "base/descriptor.h"
#include "keldo_cli/error.h"
#include "keldo_cli/files.h"
#include "keldo_cli/folder.h"
#include "keldo_wire/entropy.h"
#include "keldo_wire/handshake.h"
#include "keldo_wire/identity.h"

#include <chrono>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

// The configuration directory: this coordinator's identity and the phones it is paired with.
namespace keldo_cli::home
{

using files::Existing;
using files::Path;
using keldo_wire::entropy::Entropy;
using keldo_wire::identity::Fingerprint;
using keldo_wire::identity::PeerIdentity;
using keldo_wire::identity::StaticKey;

// A pinned phone.
struct Peer {
    std::string name;
    PeerIdentity identity;
    std::uint16_t suite = 0;     // of the handshake; every later session must have the same
    std::uint64_t paired_at = 0; // seconds since 1970

    std::string fingerprint_hex() const;
    keldo_wire::handshake::Pinned pin() const { return {suite, identity}; }
};

// Eight groups of four digits: enough for people to compare, and for `PeerBook::find`.
std::string short_fingerprint(const Fingerprint& fingerprint);

// The pinned phones in the order of their pairing. No two have the same name or the same identity.
class PeerBook
{
public:
    PeerBook() = default;
    explicit PeerBook(std::vector<Peer> peers) : peers_(std::move(peers)) {}

    const std::vector<Peer>& peers() const { return peers_; }

    // Finds by full fingerprint, by name, or by the first 8 and more digits of a fingerprint that only one phone has.
    Result<Peer> find(std::string_view query) const;

    // Adds a phone at the end; the same phone under another name is renamed. Another phone's name is refused.
    Result<void> pin(Peer peer);
    Result<Peer> remove(std::string_view query);

private:
    std::vector<Peer> peers_;
};

// What it takes to talk to a phone.
struct Pairing {
    StaticKey key;
    Peer phone;
};

// The directory itself, which is created by the first write. It holds no open files.
class Home
{
public:
    explicit Home(Path directory);

    const Path& directory() const { return folder_.path(); }
    Path identity_path() const { return directory() / "identity.key"; }

    // These make sure that others can't change what is in the directory. The stores in its subfolders call them,
    // because they check only their own folders. The second one creates the directory when it is missing.
    Outcome<void> check_dir() const { return folder_.check(); }
    Outcome<void> ensure_dir() const { return folder_.create(); }

    // With `force`, a new identity replaces the old one, and the phones that were paired with that are forgotten.
    Outcome<StaticKey> init_identity(bool force, Entropy& entropy) const;
    Outcome<StaticKey> load_identity() const;

    // The identity together with the phone that a command names.
    Outcome<Pairing> load_pairing(std::string_view phone) const;

    Outcome<PeerBook> load_peers() const;
    // Given the key that the phone was paired with, refuses if this desktop has got a new identity since.
    Outcome<void> pin_peer(Peer peer, const StaticKey* paired_with = nullptr) const;
    Outcome<Peer> forget_peer(std::string_view query) const;

private:
    Outcome<base::Descriptor> lock_peers(std::chrono::milliseconds patience = {}) const;
    Outcome<void> write_peers(const std::vector<Peer>& peers) const;
    Outcome<void> remove_peers() const;

    Folder folder_;
};

// Where the configuration is when the command line names no directory.
Result<Path> default_dir();

} // namespace keldo_cli::home

namespace keldo_cli
{

using home::Home;

} // namespace keldo_cli
