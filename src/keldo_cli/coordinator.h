#pragma once

#include "keldo_cli/error.h"
#include "keldo_cli/payload/request.h"
#include "keldo_cli/transport.h"
#include "keldo_wire/entropy.h"
#include "keldo_wire/handshake.h"
#include "keldo_wire/handshake/invite.h"
#include "keldo_wire/identity.h"
#include "keldo_wire/qr.h"
#include "keldo_wire/session.h"

#include <cstddef>
#include <optional>
#include <string>

// The coordinator's side of every conversation with a phone. Each call is one conversation on a fresh link: an answer
// counts only once the phone has closed the session behind it.
namespace keldo_cli::coordinator
{

using keldo_wire::entropy::Entropy;
using keldo_wire::handshake::PairingInvite;
using keldo_wire::handshake::Pinned;
using keldo_wire::identity::StaticKey;
using keldo_wire::qr::UrMessage;
using keldo_wire::session::Session;
using transport::Transport;

// Asks a person for two of the six words that a new phone shows.
class SasPrompt
{
public:
    virtual ~SasPrompt() = default;

    // The positions go from 1 to 6. No answer means that the phone shows no words, or that nobody is there to type.
    virtual Result<std::optional<std::string>> ask(std::size_t first, std::size_t second) = 0;

    // Tells which phone it is once the words matched.
    virtual void found(const keldo_wire::identity::PeerIdentity&) {}

    // Tells the outcome after every answer: nothing when the words matched, else why the pairing ends.
    virtual Result<void> checked(const keldo_wire::Error* failure) = 0;
};

// Pairs with the phone that has scanned the invitation, which is used up whatever happens. The caller pins the phone.
Result<Pinned> pair(const StaticKey& key, PairingInvite& invite, Transport& link, SasPrompt& prompt, Entropy& entropy);

// The first half of every conversation with a pinned phone: it is there and has proved who it is, but nothing was asked
// of it yet. The calls below take such a session, or begin with one of their own.
Result<Session> reach(const StaticKey& key, const Pinned& phone, Transport& link, Entropy& entropy);

// Sends one request to a pinned phone and brings back its answer, whose type and content the caller checks.
Result<UrMessage> exchange(const StaticKey& key, const Pinned& phone, UrMessage request, Transport& link,
                           Entropy& entropy);
Result<UrMessage> exchange(Session& session, UrMessage request, Transport& link, Entropy& entropy);

// The same for a signing request, whose answer is checked against it.
Result<payload::Answer> sign(const StaticKey& key, const Pinned& phone, payload::Request request, Transport& link,
                             Entropy& entropy);
Result<payload::Answer> sign(Session& session, payload::Request request, Transport& link, Entropy& entropy);

} // namespace keldo_cli::coordinator
