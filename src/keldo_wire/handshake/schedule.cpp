/*
 * Holds the computations in which both roles must agree to the byte. Received messages are taken
 * apart by Reader, whose reads advance and so must follow the order of the fields, with end()
 * last. Schedule condenses the shared secrets into one key, from which confirm_tag() and session()
 * derive theirs under separate labels, bound to a transcript hash.
 */
#include "keldo_wire/handshake/schedule.h"

#include <algorithm>

namespace keldo_wire::handshake
{
namespace
{

Schedule::Key secret_hmac(base::ByteView key, base::Pieces input)
{
    auto digest = base::hmac_sha256(key, input);
    const Schedule::Key secret(digest);
    // The plain digest is the key itself, so it is wiped as soon as the Secret holds a copy.
    base::wipe(digest);
    return secret;
}

} // namespace

Result<void> check_suites(const std::vector<Suite>& suites)
{
    if (suites.empty() || suites.size() > max_suites)
        return refuse(Kind::Malformed, "suite list length");
    for (auto suite = suites.begin(); suite != suites.end(); ++suite)
        if (std::find(suites.begin(), suite, *suite) != suite)
            return refuse(Kind::Malformed, "duplicate suite");
    return {};
}

void Transcript::absorb(base::ByteView message)
{
    // The length goes first, so that the same bytes split differently, such as "ab", "c" and "a",
    // "bc", give different hashes.
    hash_.update(base::big_endian(static_cast<std::uint32_t>(message.size()))).update(message);
}

// This is HKDF-Extract, with the salt as the HMAC key. The secrets have fixed sizes and a fixed
// order, which both ends must share. The label is added only along with the invitation's secret.
Schedule::Schedule(const base::Digest& salt, const Key& ephemeral, const Key& initiator, const Key& responder,
                   const Key* pre_shared)
    : pseudo_random_key_(pre_shared ? secret_hmac(salt, {ephemeral, initiator, responder, *pre_shared,
                                                         base::bytes_of("keldo/wire/v1/pairing-psk")})
                                    : secret_hmac(salt, {ephemeral, initiator, responder}))
{
}

Schedule::Key Schedule::key(std::string_view label, base::ByteView context) const
{
    // One block of HKDF-Expand.
    return secret_hmac(pseudo_random_key_, {base::bytes_of(label), context, base::ByteArray<1>{1}});
}

// The role is that of the tag's sender, so the receiver passes the other side's role to recompute
// it. Separate labels keep a tag from passing for the other role's when sent back.
base::Digest confirm_tag(const Schedule& schedule, Role role, const base::Digest& transcript)
{
    const bool initiator = role == Role::Initiator;
    const auto key = schedule.key(initiator ? "keldo/wire/v1/confirm/i2r" : "keldo/wire/v1/confirm/r2i");
    const std::string_view label = initiator ? "keldo/wire/v1/confirm-tag/i2r" : "keldo/wire/v1/confirm-tag/r2i";
    return base::hmac_sha256(key, {base::bytes_of(label), transcript});
}

session::Session session(const Schedule& schedule, const base::Digest& transcript, Role own_role,
                         identity::PeerIdentity peer)
{
    const auto to_responder = schedule.key("keldo/wire/v1/traffic/i2r", transcript);
    const auto to_initiator = schedule.key("keldo/wire/v1/traffic/r2i", transcript);
    // Keys are named by direction, and the key for this side's outgoing traffic goes first.
    // Swapping them for one role would leave the two ends with mismatched keys.
    if (own_role == Role::Initiator)
        return {to_responder, to_initiator, transcript, std::move(peer)};
    return {to_initiator, to_responder, transcript, std::move(peer)};
}

Result<base::ByteView> Reader::bytes(std::size_t count)
{
    const auto taken = rest_.take(count);
    if (!taken)
        return refuse(Kind::Malformed, "truncated");
    return *taken;
}

Result<void> Reader::head(MessageType type)
{
    const auto received_version = TRY(bytes(1))[0];
    // Checked before the type, so that a peer with another version gets the version refusal, not
    // an unexpected message.
    if (received_version != version)
        return refuse_version(received_version);
    if (TRY(bytes(1))[0] != static_cast<std::uint8_t>(type))
        return refuse(Kind::UnexpectedMessage);
    return {};
}

Result<Suite> Reader::suite()
{
    return base::read_big_endian<Suite>(TRY(bytes(sizeof(Suite))));
}

Result<std::vector<Suite>> Reader::suites()
{
    std::vector<Suite> suites(TRY(bytes(1))[0]);
    for (auto& next : suites)
        next = TRY(suite());
    TRY(check_suites(suites));
    return suites;
}

Result<void> Reader::end() const
{
    if (!rest_.done())
        return refuse(Kind::Malformed, "trailing bytes");
    return {};
}

} // namespace keldo_wire::handshake
