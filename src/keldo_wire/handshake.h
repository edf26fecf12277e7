#pragma once

#include "base/bytes.h"
#include "base/secret.h"
#include "keldo_wire/entropy.h"
#include "keldo_wire/error.h"
#include "keldo_wire/handshake/invite.h"
#include "keldo_wire/handshake/sas.h"
#include "keldo_wire/handshake/schedule.h"
#include "keldo_wire/identity.h"
#include "keldo_wire/session.h"

#include <memory>
#include <optional>
#include <string_view>
#include <variant>
#include <vector>

// The desktop's side of the key exchange with a phone: send M1, read M2, send M3, read M4. Each step consumes the state
// before it, with all its secrets, whether it succeeds or not.
namespace keldo_wire::handshake
{

// The phone isn't known yet; it has scanned the secret of an invitation.
struct NewPairing {
    base::Secret<32> secret;
};

// The phone must be the one that was paired.
struct Pinned {
    Suite suite;
    identity::PeerIdentity peer;
};

using InitiatorPin = std::variant<NewPairing, Pinned>;

struct ConfirmedPairing {
    session::Session session;
    identity::PeerIdentity peer;
    Suite suite;
};

// A finished exchange with a new phone. Nothing can be sent on its session before the words have been compared.
class PendingPairing
{
public:
    PendingPairing(Sas sas, Suite suite, session::Session session)
        : sas_(sas), suite_(suite), session_(std::move(session))
    {
    }

    const Sas& sas() const { return sas_; }
    Result<ConfirmedPairing> confirm_typed(const SasCheck& check, std::optional<std::string_view> typed) &&;

private:
    Sas sas_;
    Suite suite_;
    session::Session session_;
};

using Established = std::variant<session::Session, PendingPairing>;

class AwaitM4
{
public:
    const base::Bytes& m3() const { return state_->m3; }
    Result<Established> read_m4(base::ByteView m4) &&;

private:
    friend class AwaitM2;
    struct State {
        identity::PeerIdentity peer;
        Schedule schedule;
        Transcript transcript;
        Sas sas;
        Suite suite;
        bool new_pairing;
        base::Bytes m3;
    };
    explicit AwaitM4(State state) : state_(std::make_unique<State>(std::move(state))) {}

    std::unique_ptr<State> state_;
};

class AwaitM2
{
public:
    const base::Bytes& m1() const { return state_->m1; }
    Result<AwaitM4> read_m2(base::ByteView m2, entropy::Entropy& entropy) &&;

private:
    friend class Initiator;
    struct State {
        identity::StaticKey key;
        InitiatorPin pin;
        std::vector<Suite> offer;
        std::unique_ptr<const x_wing::DecapsulationKey> ephemeral;
        base::Secret<32> nonce;
        Transcript transcript;
        base::Bytes m1;
    };
    explicit AwaitM2(State state) : state_(std::make_unique<State>(std::move(state))) {}

    std::unique_ptr<State> state_;
};

class Initiator
{
public:
    static Result<AwaitM2> start(identity::StaticKey key, InitiatorPin pin, entropy::Entropy& entropy);

    // The offer is in the order of preference.
    static Result<AwaitM2> start_with(identity::StaticKey key, InitiatorPin pin, std::vector<Suite> offer,
                                      entropy::Entropy& entropy);
};

} // namespace keldo_wire::handshake
