/*
 * Accepts a P-256 public key only in its compressed form and only when OpenSSL can decode it to a
 * point.
 */
#include "keldo_keys/p256_derive.h"

#include <memory>

#include <openssl/ec.h>
#include <openssl/err.h>
#include <openssl/obj_mac.h>

namespace keldo_keys::p256_derive
{

std::optional<PublicKey> parse_p256_public_key(base::ByteView bytes)
{
    const auto key = base::exact<33>(bytes);
    if (!key || (key->front() != 2 && key->front() != 3))
        return std::nullopt;

    const std::unique_ptr<EC_GROUP, decltype(&EC_GROUP_free)> curve(EC_GROUP_new_by_curve_name(NID_X9_62_prime256v1),
                                                                    EC_GROUP_free);
    const std::unique_ptr<EC_POINT, decltype(&EC_POINT_free)> point(EC_POINT_new(curve.get()), EC_POINT_free);
    // Many x values have no point on the curve, so the right length and first byte aren't enough.
    if (EC_POINT_oct2point(curve.get(), point.get(), key->data(), key->size(), nullptr) != 1) {
        // OpenSSL queues an error for the failed decoding, which a later caller could take for its
        // own.
        ERR_clear_error();
        return std::nullopt;
    }
    return key;
}

} // namespace keldo_keys::p256_derive
