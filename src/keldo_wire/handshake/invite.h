#pragma once

#include "base/secret.h"
#include "keldo_wire/entropy.h"
#include "keldo_wire/error.h"
#include "keldo_wire/identity.h"
#include "keldo_wire/urtypes/pair.h"

#include <optional>
#include <string>

namespace keldo_wire::handshake
{

// What the phone scans before a new pairing. Its secret serves one handshake.
class PairingInvite
{
public:
    static Result<PairingInvite> make(const identity::PublicKey& key, std::string name, entropy::Entropy& entropy);

    // The record to show, as often as needed until the secret is taken.
    Result<urtypes::KeldoPair> qr() const;

    // Takes the secret out: from then on the invitation can be neither shown nor used.
    Result<base::Secret<32>> take_secret();

private:
    PairingInvite(std::string name, const identity::Fingerprint& fingerprint, const base::Secret<32>& secret)
        : name_(std::move(name)), fingerprint_(fingerprint), secret_(secret)
    {
    }

    std::string name_;
    identity::Fingerprint fingerprint_;
    std::optional<base::Secret<32>> secret_;
};

} // namespace keldo_wire::handshake
