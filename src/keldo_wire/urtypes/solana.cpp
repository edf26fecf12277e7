/*
 * Translates Solana sign requests and signatures between CBOR maps with small integer keys and
 * structs. Reading stops at the first field that fails, so a caller gets a complete struct or an
 * error. The key numbers in to_cbor have to match those in from_cbor.
 */
#include "keldo_wire/urtypes/solana.h"

namespace keldo_wire::urtypes
{

Result<SolSignRequest> SolSignRequest::from_cbor(base::ByteView body)
{
    auto fields = TRY(Fields::read(body, keys(1, 6)));
    SolSignRequest request;
    request.request_id = TRY(fields.optional(1, urtypes::request_id));
    request.sign_data = TRY(fields.required(2, bytes));
    request.derivation_path = TRY(fields.required(3, KeyPath::from_value));
    request.address = TRY(fields.optional(4, bytes));
    request.origin = TRY(fields.optional(5, text));
    // Message is the upper bound, so 1 and 2 pass and 3 is refused.
    request.sign_type = TRY(fields.required(6, from_one_to(SolSignType::Message, "unknown sol sign type")));
    return request;
}

base::Bytes SolSignRequest::to_cbor() const
{
    return Writer()
        .put(1, uuid_value(request_id))
        .put(2, sign_data)
        .put(3, derivation_path.to_value())
        .put(4, address)
        .put(5, origin)
        .put(6, static_cast<std::uint64_t>(sign_type))
        .encode();
}

Result<SolSignature> SolSignature::from_cbor(base::ByteView body)
{
    auto fields = TRY(Fields::read(body, keys(1, 2)));
    SolSignature answer;
    answer.request_id = TRY(fields.optional(1, urtypes::request_id));
    // An Ed25519 signature has 64 bytes, exactly what the array holds.
    answer.signature = TRY(fields.required(2, exactly<64>("sol signature length")));
    return answer;
}

} // namespace keldo_wire::urtypes
