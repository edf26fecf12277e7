#pragma once

#include "base/bytes.h"
#include "base/secret.h"
#include "keldo_wire/entropy.h"
#include "keldo_wire/handshake/sas.h"
#include "keldo_wire/handshake/schedule.h"
#include "keldo_wire/identity.h"
#include "keldo_wire/session.h"

// The phone's side of the key exchange: read M1, send M2, read M3, send M4.
namespace phone
{

struct Answered {
    base::Bytes m4;
    keldo_wire::session::Session session;
    keldo_wire::handshake::Sas sas;
};

class Responder
{
public:
    static keldo_wire::Result<Responder> read_m1(const keldo_wire::identity::StaticKey& key, base::ByteView m1);

    bool wants_pairing() const { return wants_pairing_; }
    const keldo_wire::identity::PeerIdentity& initiator() const { return initiator_; }

    keldo_wire::Result<base::Bytes> write_m2(keldo_wire::entropy::Entropy& entropy);

    // The secret is that of the invitation, in a new pairing.
    keldo_wire::Result<Answered> read_m3(base::ByteView m3, const base::Secret<32>* pre_shared);

private:
    Responder(keldo_wire::identity::StaticKey key, keldo_wire::identity::PeerIdentity initiator)
        : key_(std::move(key)), initiator_(std::move(initiator))
    {
    }

    keldo_wire::identity::StaticKey key_;
    keldo_wire::identity::PeerIdentity initiator_;
    bool wants_pairing_ = false;
    base::Bytes ephemeral_;
    base::Bytes commitment_;
    base::Secret<32> ephemeral_secret_, static_secret_, nonce_;
    keldo_wire::handshake::Transcript transcript_;
    base::Digest transcript_after_m2_{};
};

} // namespace phone
