#pragma once

#include "base/bytes.h"
#include "base/hash.h"
#include "keldo_wire/entropy.h"
#include "keldo_wire/error.h"
#include "keldo_wire/x_wing.h"

#include <memory>

namespace keldo_wire::identity
{

using x_wing::Ciphertext;
using x_wing::PublicKey;
using x_wing::Seed;
using x_wing::SharedSecret;

// The hash by which a public key is shown and looked up.
using Fingerprint = base::Digest;
Fingerprint fingerprint(const PublicKey& key);

// The long-term key pair of this side. Only its seed is ever stored. Copies share one key, which is wiped with the last
// of them.
class StaticKey
{
public:
    static StaticKey from_seed(const Seed& seed);
    static Result<StaticKey> generate(entropy::Entropy& entropy);

    const Seed& seed() const { return key_->seed(); }
    const PublicKey& public_key() const { return key_->public_key(); }
    Fingerprint fingerprint() const { return identity::fingerprint(public_key()); }
    const x_wing::DecapsulationKey& decapsulation_key() const { return *key_; }

private:
    explicit StaticKey(std::shared_ptr<const x_wing::DecapsulationKey> key) : key_(std::move(key)) {}

    std::shared_ptr<const x_wing::DecapsulationKey> key_;
};

// The public key of the other side, known to be valid. Copies share the bytes.
class PeerIdentity
{
public:
    static Result<PeerIdentity> from_bytes(base::ByteView bytes);

    const PublicKey& bytes() const { return *key_; }
    Fingerprint fingerprint() const { return identity::fingerprint(*key_); }
    bool operator==(const PeerIdentity& other) const { return *key_ == *other.key_; }

private:
    explicit PeerIdentity(std::shared_ptr<const PublicKey> key) : key_(std::move(key)) {}

    std::shared_ptr<const PublicKey> key_;
};

using x_wing::Encapsulation;
Result<Encapsulation> encapsulate(base::ByteView public_key, const base::Secret<64>& randomness);
Result<SharedSecret> decapsulate(const x_wing::DecapsulationKey& key, base::ByteView ciphertext);

} // namespace keldo_wire::identity
