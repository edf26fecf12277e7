/*
 * Checks P-256 ECDSA signatures with OpenSSL. Verification refuses a high s before it calls
 * OpenSSL, then builds a key object from the raw point, rewrites the 64 signature bytes as DER,
 * the form EVP_PKEY_verify takes, and clears the error queue last. Nothing is kept between calls.
 */
#include "base/p256.h"

#include <algorithm>
#include <memory>

#include <openssl/core_names.h>
#include <openssl/ec.h>
#include <openssl/err.h>
#include <openssl/evp.h>
#include <openssl/param_build.h>

namespace base::p256
{
namespace
{

// Half of the group's order, rounded down.
constexpr ByteArray<32> highest_s{0x7f, 0xff, 0xff, 0xff, 0x80, 0x00, 0x00, 0x00, 0x7f, 0xff, 0xff,
                                  0xff, 0xff, 0xff, 0xff, 0xff, 0xde, 0x73, 0x7d, 0x56, 0xd3, 0x8b,
                                  0xcf, 0x42, 0x79, 0xdc, 0xe5, 0x61, 0x7e, 0x31, 0x92, 0xa8};

template<class T, void (*Free)(T*)>
struct Deleter {
    void operator()(T* object) const { Free(object); }
};
template<class T, void (*Free)(T*)>
using Owned = std::unique_ptr<T, Deleter<T, Free>>;

Owned<EVP_PKEY, EVP_PKEY_free> make_key(ByteView key)
{
    auto point = copy(key);
    char group[] = "prime256v1";
    OSSL_PARAM parameters[] = {
        OSSL_PARAM_construct_utf8_string(OSSL_PKEY_PARAM_GROUP_NAME, group, 0),
        OSSL_PARAM_construct_octet_string(OSSL_PKEY_PARAM_PUB_KEY, point.data(), point.size()),
        OSSL_PARAM_construct_end(),
    };
    const Owned<EVP_PKEY_CTX, EVP_PKEY_CTX_free> context(EVP_PKEY_CTX_new_from_name(nullptr, "EC", nullptr));
    EVP_PKEY* made = nullptr;
    // If OpenSSL refuses the bytes as a point, `made` stays null and the caller gets an empty
    // pointer, which verify tests before it makes a context.
    if (EVP_PKEY_fromdata_init(context.get()) == 1)
        EVP_PKEY_fromdata(context.get(), &made, EVP_PKEY_PUBLIC_KEY, parameters);
    return Owned<EVP_PKEY, EVP_PKEY_free>(made);
}

Bytes to_der(const CompactSignature& signature)
{
    const Owned<ECDSA_SIG, ECDSA_SIG_free> numbers(ECDSA_SIG_new());
    // The signature object takes over both numbers, so they need no owner of their own.
    ECDSA_SIG_set0(numbers.get(), BN_bin2bn(signature.data(), 32, nullptr),
                   BN_bin2bn(signature.data() + 32, 32, nullptr));
    Bytes der(static_cast<std::size_t>(i2d_ECDSA_SIG(numbers.get(), nullptr)));
    // i2d moves the pointer it is given past what it wrote, so it gets a copy.
    auto* end = der.data();
    i2d_ECDSA_SIG(numbers.get(), &end);
    return der;
}

} // namespace

bool verify(const CompactSignature& signature, const Digest& digest, ByteView key)
{
    if (!is_low_s(signature))
        return false;
    const auto public_key = make_key(key);
    const Owned<EVP_PKEY_CTX, EVP_PKEY_CTX_free> context(
        public_key ? EVP_PKEY_CTX_new_from_pkey(nullptr, public_key.get(), nullptr) : nullptr);
    const auto der = to_der(signature);
    const bool is_valid = context && EVP_PKEY_verify_init(context.get()) == 1 &&
                          EVP_PKEY_verify(context.get(), der.data(), der.size(), digest.data(), digest.size()) == 1;
    // A refusal leaves entries in the thread's error queue, where later code could take them for
    // its own.
    ERR_clear_error();
    return is_valid;
}

bool is_low_s(const CompactSignature& signature)
{
    // Both sides are 32 big-endian bytes, so byte order is number order. An s equal to the bound
    // passes; one that ends in a9 instead of a8 doesn't.
    return !std::ranges::lexicographical_compare(highest_s, ByteView(signature).last(32));
}

} // namespace base::p256
