#include "keldo_cli/home.h"

#include "base/hex.h"
#include "base/json_record.h"
#include "keldo_cli/text.h"

#include <algorithm>
#include <cstdlib>
#include <iterator>

#include <fmt/format.h>
#include <unistd.h>

namespace keldo_cli::home
{
namespace
{

constexpr std::size_t max_peer_book = 16 << 20;
constexpr std::uint32_t peer_book_version = 1;

// How long to wait for another process that holds the peer book, once a phone has finished pairing.
constexpr std::chrono::seconds pairing_patience{5};

std::unexpected<Error> refuse(std::string text)
{
    return std::unexpected<Error>(error::Config{std::move(text)});
}

constexpr FolderRules rules = {
    .denied = writable_by_others,
    .link = "{path} is a symbolic link; use the real directory",
    .no_directory = "{path} is not a directory",
    .directory_mode = "{path} has mode {mode:03o}; it must not be writable by group or others (chmod 700)",
    .file_link = "{path} is a symbolic link; refusing to follow it",
    .no_file = "{path} is not a regular file",
    .file_mode = "{path} has mode {mode:03o}; it must not be accessible to group or others (chmod 600)",
    .too_large = "{path} is too large",
    .missing = "{path} not found (run `keldo-cli init` first)",
    .existing = "{path} already exists",
};

constexpr FolderRules lock_rules = [] {
    auto changed = rules;
    changed.no_file = "peer book lock must be a regular file";
    return changed;
}();

std::unexpected<Error> bad_book(std::string_view reason)
{
    return refuse(fmt::format("peers.json: {}", reason));
}

namespace json = base::json;

struct StoredPeer {
    std::string name;
    std::string fingerprint; // follows from the key, and is checked against it
    std::uint16_t suite = 0;
    std::string ek;
    std::uint64_t paired_at = 0;

    static const json::Record record;
};

constexpr json::Field stored_peer_fields[] = {
    json::field<&StoredPeer::name>("name"),           json::field<&StoredPeer::fingerprint>("fingerprint"),
    json::field<&StoredPeer::suite>("suite"),         json::field<&StoredPeer::ek>("ek"),
    json::field<&StoredPeer::paired_at>("paired_at"),
};
const json::Record StoredPeer::record{"StoredPeer", stored_peer_fields, true};

struct PeersFile {
    std::uint32_t version = peer_book_version;
    std::vector<StoredPeer> peers;

    static const json::Record record;
};

constexpr json::Field peers_file_fields[] = {
    json::field<&PeersFile::version>("version"),
    json::field<&PeersFile::peers>("peers"),
};
const json::Record PeersFile::record{"PeersFile", peers_file_fields, true};

Result<Peer> from_stored(const StoredPeer& stored)
{
    const auto key = base::unhex(stored.ek);
    if (!key)
        return bad_book("bad key hex");
    const auto identity = TRY(PeerIdentity::from_bytes(*key));
    Peer peer{stored.name, identity, stored.suite, stored.paired_at};
    if (base::unhex(stored.fingerprint) != base::copy(peer.identity.fingerprint()))
        return bad_book(fmt::format("fingerprint of {} does not match its key", text::neutralize_label(stored.name)));
    return peer;
}

StoredPeer to_stored(const Peer& peer)
{
    return {peer.name, peer.fingerprint_hex(), peer.suite, base::hex(peer.identity.bytes()), peer.paired_at};
}

// A fingerprint as people type it: in groups, in either case.
std::string without_spaces(std::string_view query)
{
    std::string out;
    for (const char c : query)
        if (c != ' ')
            out += c >= 'A' && c <= 'Z' ? static_cast<char>(c - 'A' + 'a') : c;
    return out;
}

} // namespace

std::string Peer::fingerprint_hex() const
{
    return base::hex(identity.fingerprint());
}

std::string short_fingerprint(const Fingerprint& fingerprint)
{
    std::string out;
    for (std::size_t i = 0; i < 16; i += 2)
        out += (i == 0 ? "" : " ") + base::hex(base::ByteView(fingerprint).subspan(i, 2));
    return out;
}

Result<Peer> PeerBook::find(std::string_view query) const
{
    const auto digits = without_spaces(query);
    const bool all_digits = base::is_lowercase_hex(digits);
    const auto starts_with_digits = [&](const Peer& peer) { return peer.fingerprint_hex().starts_with(digits); };
    if (all_digits && digits.size() == 64) {
        const auto found = std::ranges::find_if(peers_, starts_with_digits);
        if (found == peers_.end())
            return refuse(fmt::format("no pinned Keldo with fingerprint {}", query));
        return *found;
    }
    if (const auto named = std::ranges::find(peers_, query, &Peer::name); named != peers_.end())
        return *named;
    if (all_digits && digits.size() >= 8 && std::ranges::count_if(peers_, starts_with_digits) == 1)
        return *std::ranges::find_if(peers_, starts_with_digits);
    return refuse(fmt::format("no pinned Keldo named {} (see `keldo-cli peers`)", query));
}

Result<void> PeerBook::pin(Peer peer)
{
    const auto named = std::ranges::find(peers_, peer.name, &Peer::name);
    if (named != peers_.end() && named->identity != peer.identity)
        return refuse(fmt::format("the name {} is already used by another Keldo", peer.name));
    std::erase_if(peers_, [&](const Peer& other) { return other.identity == peer.identity; });
    peers_.push_back(std::move(peer));
    return {};
}

Result<Peer> PeerBook::remove(std::string_view query)
{
    auto peer = TRY(find(query));
    std::erase_if(peers_, [&](const Peer& other) { return other.identity == peer.identity; });
    return peer;
}

Home::Home(Path directory) : folder_(std::move(directory), rules) {}

Result<Path> default_dir()
{
    const char* const chosen = std::getenv("KELDO_CLI_HOME");
    if (chosen != nullptr && *chosen != '\0')
        return chosen;
    const char* const user = std::getenv("HOME");
    if (user == nullptr || *user == '\0')
        return refuse("no config directory: set KELDO_CLI_HOME or HOME");
    return Path(user) / "Library/Application Support/keldo-cli";
}

Outcome<StaticKey> Home::init_identity(bool force, Entropy& entropy) const
{
    if (!force && ::access(identity_path().c_str(), F_OK) == 0)
        return refuse(fmt::format("identity already exists at {} (use --force to replace it; every pairing is lost)",
                                  identity_path().string()));
    const auto key = TRY(StaticKey::generate(entropy));
    TRY(ensure_dir());
    if (!force) {
        TRY(folder_.write("identity.key", key.seed(), Existing::Keep));
        return key;
    }
    const auto lock = TRY(lock_peers());
    TRY(folder_.write("identity.key", key.seed(), Existing::Replace));
    TRY(remove_peers());
    return key;
}

Outcome<StaticKey> Home::load_identity() const
{
    const auto file = TRY(folder_.open("identity.key"));
    base::Secret<33> content;
    const auto size = files::read_into(file, content.span());
    if (!size)
        return std::unexpected(Failure(size.error().io).in(identity_path().string()));
    if (*size != 32)
        return refuse(fmt::format("identity.key is {} than 32 bytes", *size < 32 ? "shorter" : "longer"));
    return StaticKey::from_seed(keldo_wire::identity::Seed(content.view().first<32>()));
}

Outcome<Pairing> Home::load_pairing(std::string_view phone) const
{
    auto key = TRY(load_identity());
    const auto book = TRY(load_peers());
    auto peer = TRY(book.find(phone));
    return Pairing{std::move(key), std::move(peer)};
}

Outcome<PeerBook> Home::load_peers() const
{
    if (!TRY(folder_.has("peers.json")))
        return PeerBook();
    const auto content = TRY(folder_.read("peers.json", max_peer_book));
    const auto stored = json::from_text<PeersFile>(base::text_of(content));
    if (!stored)
        return bad_book(stored.error());
    if (stored->version != peer_book_version)
        return bad_book("unsupported version");
    std::vector<Peer> peers;
    for (const auto& peer : stored->peers)
        peers.push_back(TRY(from_stored(peer)));
    return PeerBook(std::move(peers));
}

Outcome<void> Home::write_peers(const std::vector<Peer>& peers) const
{
    PeersFile file;
    std::ranges::transform(peers, std::back_inserter(file.peers), to_stored);
    return folder_.write("peers.json", base::bytes_of(json::write(file).dump(2)), Existing::Replace);
}

Outcome<void> Home::remove_peers() const
{
    return folder_.remove("peers.json");
}

Outcome<base::Descriptor> Home::lock_peers(std::chrono::milliseconds patience) const
{
    TRY(ensure_dir());
    auto lock = Folder(directory(), lock_rules)
                    .make_lock("peers.lock", "peer book is busy in another process; retry pairing", patience);
    if (!lock)
        return refuse(lock.error().line());
    folder_.sweep("peers.json");
    return lock;
}

Outcome<void> Home::pin_peer(Peer peer, const StaticKey* paired_with) const
{
    const auto lock = TRY(lock_peers(pairing_patience));
    if (paired_with != nullptr && TRY(load_identity()).fingerprint() != paired_with->fingerprint())
        return refuse("this coordinator's identity was replaced during the pairing; pair again");
    auto book = TRY(load_peers());
    TRY(book.pin(std::move(peer)));
    return write_peers(book.peers());
}

Outcome<Peer> Home::forget_peer(std::string_view query) const
{
    const auto lock = TRY(lock_peers());
    auto book = TRY(load_peers());
    auto forgotten = TRY(book.remove(query));
    TRY(write_peers(book.peers()));
    return forgotten;
}

} // namespace keldo_cli::home
