/*
 * Wraps libsecp256k1 for keys, ECDSA, key recovery and Schnorr signatures. Keys that come as bytes
 * of either length pass through one parser, which fixes the accepted forms, and come out again
 * through one serializer. The functions share a single context and keep no other state; bad input
 * yields false or an empty optional.
 */
#include "base/secp256k1.h"

#include <secp256k1.h>
#include <secp256k1_extrakeys.h>
#include <secp256k1_recovery.h>
#include <secp256k1_schnorrsig.h>

namespace base::secp256k1
{
namespace
{

const secp256k1_context* context()
{
    // Made at the first call, which C++ guards against concurrent threads, and kept until the
    // program ends. It is only read afterwards, so threads can share it.
    static const secp256k1_context* const created = secp256k1_context_create(SECP256K1_CONTEXT_NONE);
    return created;
}

std::optional<secp256k1_pubkey> parse(ByteView bytes)
{
    secp256k1_pubkey key;
    // The hybrid form (06, 07) that the library also takes is no key in any format of ours.
    const bool known_form = (bytes.size() == 33) || (bytes.size() == 65 && bytes[0] == 4);
    if (!known_form || secp256k1_ec_pubkey_parse(context(), &key, bytes.data(), bytes.size()) != 1)
        return std::nullopt;
    return key;
}

template<std::size_t N>
ByteArray<N> serialize(const secp256k1_pubkey& key)
{
    ByteArray<N> out;
    // The library reads this as the room in the buffer and writes back the length used.
    std::size_t size = N;
    secp256k1_ec_pubkey_serialize(context(), out.data(), &size, &key,
                                  N == 33 ? SECP256K1_EC_COMPRESSED : SECP256K1_EC_UNCOMPRESSED);
    return out;
}

} // namespace

std::optional<UncompressedKey> parse_public_key(ByteView bytes)
{
    const auto key = parse(bytes);
    return key ? std::optional(serialize<65>(*key)) : std::nullopt;
}

std::optional<CompressedKey> compress(ByteView bytes)
{
    const auto key = parse(bytes);
    return key ? std::optional(serialize<33>(*key)) : std::nullopt;
}

std::optional<CompressedKey> add(ByteView key, const ByteArray<32>& scalar)
{
    auto sum = parse(key);
    // The library adds in place, so `sum` holds the input key until this call and the result after
    // it.
    if (!sum || secp256k1_ec_pubkey_tweak_add(context(), &*sum, scalar.data()) != 1)
        return std::nullopt;
    return serialize<33>(*sum);
}

std::optional<CompactSignature> parse_der_signature(ByteView der)
{
    secp256k1_ecdsa_signature parsed;
    // Numbers that are out of range don't fail this parse, but the library guarantees that such a
    // signature won't verify. A high s is kept as it is, so verify refuses it later.
    if (secp256k1_ecdsa_signature_parse_der(context(), &parsed, der.data(), der.size()) != 1)
        return std::nullopt;
    CompactSignature signature;
    secp256k1_ecdsa_signature_serialize_compact(context(), signature.data(), &parsed);
    return signature;
}

bool verify(const CompactSignature& signature, const Digest& digest, ByteView key)
{
    secp256k1_ecdsa_signature parsed;
    const auto point = parse(key);
    return point && secp256k1_ecdsa_signature_parse_compact(context(), &parsed, signature.data()) == 1 &&
           secp256k1_ecdsa_verify(context(), &parsed, digest.data(), &*point) == 1;
}

bool is_low_s(const CompactSignature& signature)
{
    secp256k1_ecdsa_signature parsed;
    // With no output given, normalize only reports whether it would have to change s: 0 means that
    // s is low already. Parsing fails first if r or s isn't below the group's order.
    return secp256k1_ecdsa_signature_parse_compact(context(), &parsed, signature.data()) == 1 &&
           secp256k1_ecdsa_signature_normalize(context(), nullptr, &parsed) == 0;
}

bool has_valid_scalars(const CompactSignature& signature)
{
    // r and s must be in the same range as secret keys.
    return secp256k1_ec_seckey_verify(context(), signature.data()) == 1 &&
           secp256k1_ec_seckey_verify(context(), signature.data() + 32) == 1;
}

std::optional<UncompressedKey> recover(const RecoverableSignature& signature, const Digest& digest)
{
    secp256k1_ecdsa_recoverable_signature parsed;
    secp256k1_pubkey key;
    // The range is checked before the library sees it, because an id outside 0 to 3 breaks the
    // library's contract and by default aborts the program.
    if (signature.recovery_id < 0 || signature.recovery_id > 3 ||
        secp256k1_ecdsa_recoverable_signature_parse_compact(context(), &parsed, signature.signature.data(),
                                                            signature.recovery_id) != 1 ||
        secp256k1_ecdsa_recover(context(), &key, &parsed, digest.data()) != 1)
        return std::nullopt;
    const auto recovered = serialize<65>(key);
    // Recovery itself accepts a high s. verify doesn't, so this step also holds recovered
    // signatures to the low form.
    if (!verify(signature.signature, digest, recovered))
        return std::nullopt;
    return recovered;
}

bool verify_schnorr(const CompactSignature& signature, const Digest& digest, const XOnlyKey& key)
{
    secp256k1_xonly_pubkey point;
    // An x that belongs to no point of the curve fails the parse. The signature goes in as raw
    // bytes, without the low s rule of ECDSA.
    return secp256k1_xonly_pubkey_parse(context(), &point, key.data()) == 1 &&
           secp256k1_schnorrsig_verify(context(), signature.data(), digest.data(), digest.size(), &point) == 1;
}

bool is_moved(const XOnlyKey& key, bool odd, const XOnlyKey& from, const Digest& scalar)
{
    secp256k1_xonly_pubkey point;
    // `from` has no sign, so the library takes its point with the even y before adding. The sum
    // must then match both the x in `key` and the parity in `odd`.
    return secp256k1_xonly_pubkey_parse(context(), &point, from.data()) == 1 &&
           secp256k1_xonly_pubkey_tweak_add_check(context(), key.data(), odd ? 1 : 0, &point, scalar.data()) == 1;
}

ByteArray<20> ethereum_address(const UncompressedKey& key)
{
    // The leading 04 is left out: the hash covers the 64 bytes of x and y, and the address is
    // bytes 12 to 31 of its 32.
    return to_array<20>(ByteView(keccak256(ByteView(key).subspan(1))).last(20));
}

} // namespace base::secp256k1
