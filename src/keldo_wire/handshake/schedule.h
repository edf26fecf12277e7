#pragma once

#include "base/bytes.h"
#include "base/hash.h"
#include "base/secret.h"
#include "keldo_wire/error.h"
#include "keldo_wire/identity.h"
#include "keldo_wire/session.h"

#include <cstdint>
#include <string_view>
#include <vector>

// What both ends of a handshake compute alike: the transcript, the keys, and how a message is taken apart.
namespace keldo_wire::handshake
{

inline constexpr std::uint8_t version = 1;
enum class MessageType : std::uint8_t { M1 = 1, M2 = 2, M3 = 3, M4 = 4 };

// X-Wing, HKDF-SHA256, HMAC-SHA256 and ChaCha20-Poly1305: the one suite there is.
using Suite = std::uint16_t;
inline constexpr Suite suite_1 = 1;
inline constexpr std::size_t max_suites = 8;

// Refuses a list that is empty, too long, or names a suite twice.
Result<void> check_suites(const std::vector<Suite>& suites);

// A running hash over every message so far, which binds each of them to the keys.
class Transcript
{
public:
    Transcript() { hash_.update(base::bytes_of("keldo/wire/v1/transcript")); }

    void absorb(base::ByteView message);
    base::Digest hash() const { return hash_.finish(); }

private:
    base::Sha256 hash_;
};

// The key material of one handshake, and the keys that come out of it.
class Schedule
{
public:
    using Key = base::Secret<32>;

    // `pre_shared` is the secret of the invitation in a new pairing, and null otherwise.
    Schedule(const base::Digest& salt, const Key& ephemeral, const Key& initiator, const Key& responder,
             const Key* pre_shared);

    Key key(std::string_view label, base::ByteView context = {}) const;

private:
    Key pseudo_random_key_;
};

enum class Role { Initiator, Responder };

// The tag by which a role proves that it has the keys of the transcript so far.
base::Digest confirm_tag(const Schedule& schedule, Role role, const base::Digest& transcript);

session::Session session(const Schedule& schedule, const base::Digest& transcript, Role own_role,
                         identity::PeerIdentity peer);

// Takes a received message apart.
class Reader
{
public:
    explicit Reader(base::ByteView message) : rest_(message) {}

    Result<void> head(MessageType type);
    Result<Suite> suite();
    Result<std::vector<Suite>> suites();
    Result<base::ByteView> bytes(std::size_t count);
    Result<void> end() const;

private:
    base::Cursor rest_;
};

} // namespace keldo_wire::handshake
