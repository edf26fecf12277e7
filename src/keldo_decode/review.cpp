/*
 * Reduces whatever a review has to sign to one digest, chosen by the fields that the variant's
 * alternative has.
 */
#include "keldo_decode/review.h"

namespace keldo_decode::review
{

base::Digest Review::digest() const
{
    return std::visit(
        [](const auto& signed_form) {
            // A ready digest is passed on as it is; Solana's message and Cosmos's sign bytes are
            // hashed here.
            if constexpr (requires { signed_form.hash; })
                return signed_form.hash;
            else if constexpr (requires { signed_form.intent_digest; })
                return signed_form.intent_digest;
            else if constexpr (requires { signed_form.message; })
                return base::sha256(signed_form.message);
            else
                return base::sha256(signed_form.sign_bytes);
        },
        sign);
}

} // namespace keldo_decode::review
