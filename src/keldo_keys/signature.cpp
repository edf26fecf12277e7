#include "keldo_keys/signature.h"

#include "base/result.h"
#include "keldo_keys/p256_derive.h"

#include <algorithm>
#include <memory>

#include <openssl/core_names.h>
#include <openssl/ecdsa.h>
#include <openssl/err.h>
#include <openssl/evp.h>
#include <openssl/param_build.h>
#include <sodium.h>

namespace keldo_keys
{
namespace
{

using base::ByteArray;
using base::ByteView;

constexpr std::unexpected bad_key(std::string_view("invalid public key"));
constexpr std::unexpected bad_signature(std::string_view("invalid signature"));
constexpr std::unexpected not_signed(std::string_view("signature does not verify"));
constexpr std::unexpected high_s(std::string_view("noncanonical high-S signature"));

// A point that eight additions take to zero would accept signatures that nobody made.
bool is_weak(const ByteArray<32>& point)
{
    constexpr ByteArray<32> zero = {1};
    auto multiple = point;
    for (int doubled = 0; doubled < 3; ++doubled)
        crypto_core_ed25519_add(multiple.data(), multiple.data(), multiple.data());
    return multiple == zero;
}

Checked<void> check_ed25519_key(ByteView bytes)
{
    const auto key = base::exact<32>(bytes);
    if (!key)
        return std::unexpected(std::string_view("could not convert slice to array"));
    ByteArray<32> sum;
    if (crypto_core_ed25519_add(sum.data(), key->data(), key->data()) != 0)
        return bad_key;
    if (is_weak(*key))
        return std::unexpected(std::string_view("weak signer key"));
    return {};
}

Checked<void> verify_ed25519(ByteView key, ByteView message, ByteView signature)
{
    TRY(check_ed25519_key(key));
    if (signature.size() != 64)
        return bad_signature;
    if (crypto_sign_verify_detached(signature.data(), message.data(), message.size(), key.data()) != 0)
        return not_signed;
    return {};
}

Checked<void> verify_secp256k1(ByteView key, ByteView message, ByteView signature)
{
    const auto compact = base::exact<64>(signature);
    if (!compact || !base::secp256k1::has_valid_scalars(*compact))
        return bad_signature;
    if (!base::secp256k1::is_low_s(*compact))
        return high_s;
    if (!base::secp256k1::parse_public_key(key))
        return bad_key;
    if (!base::secp256k1::verify(*compact, base::sha256(message), key))
        return not_signed;
    return {};
}

template<class T, void (*Free)(T*)>
struct Freed {
    void operator()(T* object) const { Free(object); }
};
template<class T, void (*Free)(T*)>
using Owned = std::unique_ptr<T, Freed<T, Free>>;

using Number = Owned<BIGNUM, BN_free>;
using Pair = Owned<ECDSA_SIG, ECDSA_SIG_free>;
using Key = Owned<EVP_PKEY, EVP_PKEY_free>;
using Context = Owned<EVP_PKEY_CTX, EVP_PKEY_CTX_free>;

// The form in which the library takes a signature.
base::Bytes der(const ByteArray<64>& signature)
{
    Number r(BN_bin2bn(signature.data(), 32, nullptr));
    Number s(BN_bin2bn(signature.data() + 32, 32, nullptr));
    const Pair pair(ECDSA_SIG_new());
    ECDSA_SIG_set0(pair.get(), r.release(), s.release());
    base::Bytes out(72);
    auto* end = out.data();
    out.resize(static_cast<std::size_t>(i2d_ECDSA_SIG(pair.get(), &end)));
    return out;
}

Key p256_key(p256_derive::PublicKey point)
{
    char group[] = "P-256";
    OSSL_PARAM parameters[] = {
        OSSL_PARAM_construct_utf8_string(OSSL_PKEY_PARAM_GROUP_NAME, group, 0),
        OSSL_PARAM_construct_octet_string(OSSL_PKEY_PARAM_PUB_KEY, point.data(), point.size()),
        OSSL_PARAM_construct_end(),
    };
    const Context context(EVP_PKEY_CTX_new_from_name(nullptr, "EC", nullptr));
    EVP_PKEY* key = nullptr;
    EVP_PKEY_fromdata_init(context.get());
    EVP_PKEY_fromdata(context.get(), &key, EVP_PKEY_PUBLIC_KEY, parameters);
    return Key(key);
}

Checked<void> verify_p256(ByteView key, ByteView message, ByteView signature)
{
    constexpr ByteArray<32> half_order = {0x7f, 0xff, 0xff, 0xff, 0x80, 0x00, 0x00, 0x00, 0x7f, 0xff, 0xff,
                                          0xff, 0xff, 0xff, 0xff, 0xff, 0xde, 0x73, 0x7d, 0x56, 0xd3, 0x8b,
                                          0xcf, 0x42, 0x79, 0xdc, 0xe5, 0x61, 0x7e, 0x31, 0x92, 0xa8};
    const auto compact = base::exact<64>(signature);
    if (!compact)
        return bad_signature;
    if (std::ranges::lexicographical_compare(half_order, ByteView(*compact).last(32)))
        return high_s;
    const auto point = p256_derive::parse_p256_public_key(key);
    if (!point)
        return std::unexpected(std::string_view("invalid P-256 key"));
    const auto parsed = p256_key(*point);
    const Context context(EVP_PKEY_CTX_new(parsed.get(), nullptr));
    const auto digest = base::sha256(message);
    const auto encoded = der(*compact);
    const bool verified =
        EVP_PKEY_verify_init(context.get()) == 1 &&
        EVP_PKEY_verify(context.get(), encoded.data(), encoded.size(), digest.data(), digest.size()) == 1;
    ERR_clear_error();
    if (!verified)
        return not_signed;
    return {};
}

} // namespace

Checked<void> check_key(Scheme scheme, ByteView key)
{
    if (scheme == Scheme::Ed25519)
        return check_ed25519_key(key);
    const bool valid = scheme == Scheme::Secp256k1 ? base::secp256k1::parse_public_key(key).has_value()
                                                   : p256_derive::parse_p256_public_key(key).has_value();
    if (!valid)
        return bad_key;
    return {};
}

Checked<void> verify(Scheme scheme, ByteView key, ByteView message, ByteView signature)
{
    switch (scheme) {
    case Scheme::Ed25519:
        return verify_ed25519(key, message, signature);
    case Scheme::Secp256k1:
        return verify_secp256k1(key, message, signature);
    default:
        return verify_p256(key, message, signature);
    }
}

Checked<Recovered> recover(const base::Digest& digest, ByteView signature, std::uint8_t recovery_base)
{
    if (signature.size() != 65)
        return std::unexpected(std::string_view("Ethereum signature length mismatch"));
    const int recovery_id = signature[64] - recovery_base;
    if (recovery_id != 0 && recovery_id != 1)
        return std::unexpected(std::string_view("Ethereum recovery value mismatch"));
    const auto compact = base::to_array<64>(signature);
    if (!base::secp256k1::has_valid_scalars(compact))
        return bad_signature;
    if (!base::secp256k1::is_low_s(compact))
        return high_s;
    const auto key = base::secp256k1::recover({compact, recovery_id}, digest);
    if (!key)
        return not_signed;
    return Recovered{*key, recovery_id};
}

} // namespace keldo_keys
