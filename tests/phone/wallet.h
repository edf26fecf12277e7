#pragma once

#include "base/bytes.h"
#include "base/hash.h"
#include "base/secp256k1.h"
#include "base/secret.h"
#include "keldo_wire/urtypes/key_path.h"
#include "tests/phone/link.h"

#include <cstdint>
#include <string>

// The keys of the published mnemonic "abandon abandon ... about" without a passphrase, derived as every wallet derives
// them.
namespace phone::wallet
{

using keldo_wire::urtypes::KeyPath;

// A private key with its chain code. The public key is compressed; an Ed25519 key has 32 bytes behind a zero.
struct Key {
    base::Secret<32> secret;
    base::ByteArray<32> chain_code;
    base::ByteArray<33> public_key;

    base::ByteView ed25519() const { return base::ByteView(public_key).subspan(1); }
};

// The first four bytes of the master key's hash, by which a path tells whose it is.
std::uint32_t master_fingerprint();

// What Zcash uses for the same: a hash of the seed itself, in full (ZIP 32).
base::Digest seed_fingerprint();

// Refused if the path belongs to another seed, or if Ed25519 has no such key.
Outcome<Key> secp256k1_key(const KeyPath& path);
Outcome<Key> p256_key(const KeyPath& path);
Outcome<Key> ed25519_key(const KeyPath& path);

base::ByteArray<64> sign_ed25519(const Key& key, base::ByteView message);
base::ByteArray<64> sign_p256(const Key& key, const base::Digest& digest);

// In DER, with the number behind it that says what the signature covers.
base::Bytes sign_ecdsa(const Key& key, const base::Digest& digest, std::uint8_t sighash_type);

// Reads m/44'/60'/0'/0/0.
KeyPath path(std::string_view text);

// The raw address of an account, as a request may name it.
base::ByteArray<20> ethereum_address(const Key& key);
base::Digest sui_address(const Key& key, std::uint8_t scheme);
std::string cosmos_address(const Key& key, const std::string& prefix);

} // namespace phone::wallet
