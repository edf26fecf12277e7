/*
 * Reads post-quantum signatures and public keys from CBOR maps. Both readers accept a single
 * scheme, and byte strings only of the lengths that ML-DSA-65 has. The scheme is read first, so an
 * unknown one is refused before the lengths are looked at.
 */
#include "keldo_wire/urtypes/post_quantum.h"

#include "keldo_keys/signature.h"

namespace keldo_wire::urtypes
{
namespace
{

constexpr std::string_view bad_length = "ML-DSA-65 length";

const auto scheme_number = from_one_to(PqScheme::MlDsa65, "unknown PQ scheme");

} // namespace

Result<PqSignature> PqSignature::from_cbor(base::ByteView body)
{
    auto fields = TRY(Fields::read(body, keys(1, 4)));
    PqSignature answer;
    answer.scheme = TRY(fields.required(2, scheme_number));
    answer.signature = TRY(fields.required(3, bytes));
    answer.public_key = TRY(fields.required(4, bytes));
    // Compared once both are read, so a missing public key is reported ahead of a signature of the
    // wrong length.
    if (answer.signature.size() != keldo_keys::ml_dsa_65_signature_size ||
        answer.public_key.size() != keldo_keys::ml_dsa_65_key_size)
        return refuse(Kind::Cbor, bad_length);
    answer.request_id = TRY(fields.optional(1, urtypes::request_id));
    return answer;
}

Result<PqPublicKey> PqPublicKey::from_cbor(base::ByteView body)
{
    auto fields = TRY(Fields::read(body, keys(1, 4)));
    PqPublicKey key;
    key.scheme = TRY(fields.required(1, scheme_number));
    key.public_key = TRY(fields.required(2, bytes));
    // A wrong length is refused before the path is read.
    if (key.public_key.size() != keldo_keys::ml_dsa_65_key_size)
        return refuse(Kind::Cbor, bad_length);
    key.path = TRY(fields.required(3, KeyPath::from_value));
    key.name = TRY(fields.optional(4, text));
    return key;
}

} // namespace keldo_wire::urtypes
