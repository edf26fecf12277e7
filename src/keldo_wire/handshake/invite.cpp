/*
 * Builds an invitation around a fresh random secret. qr() copies that secret out for display until
 * take_secret() empties the optional, after which both refuse.
 */
#include "keldo_wire/handshake/invite.h"

#include <utility>

namespace keldo_wire::handshake
{

Result<PairingInvite> PairingInvite::make(const identity::PublicKey& key, std::string name, entropy::Entropy& entropy)
{
    if (name.size() > 64)
        return refuse(Kind::Malformed, "pairing name too long");
    return PairingInvite(std::move(name), identity::fingerprint(key), TRY(entropy::random<32>(entropy)));
}

Result<urtypes::KeldoPair> PairingInvite::qr() const
{
    if (!secret_)
        return refuse(Kind::PairingSecretUsed);
    return urtypes::KeldoPair{.name = name_, .fingerprint = fingerprint_, .psk = *secret_};
}

Result<base::Secret<32>> PairingInvite::take_secret()
{
    if (!secret_)
        return refuse(Kind::PairingSecretUsed);
    // The exchange leaves an empty optional behind. A plain move would leave it engaged, and the
    // invitation could still be shown.
    return *std::exchange(secret_, std::nullopt);
}

} // namespace keldo_wire::handshake
