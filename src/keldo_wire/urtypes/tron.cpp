/*
 * Reads Tron sign requests and signatures from CBOR maps into structs, giving up at the first
 * field that is missing or malformed.
 */
#include "keldo_wire/urtypes/tron.h"

namespace keldo_wire::urtypes
{

Result<TronSignRequest> TronSignRequest::from_cbor(base::ByteView body)
{
    auto fields = TRY(Fields::read(body, keys(1, 6)));
    TronSignRequest request;
    request.request_id = TRY(fields.optional(1, urtypes::request_id));
    request.sign_data = TRY(fields.required(2, bytes));
    // The limit is typed as a byte to suit data_type; 1 and 2 pass, 0 and 3 are refused.
    request.data_type = TRY(fields.required(3, from_one_to(std::uint8_t{2}, "unknown tron data type")));
    request.derivation_path = TRY(fields.required(4, KeyPath::from_value));
    request.address = TRY(fields.optional(5, bytes));
    request.origin = TRY(fields.optional(6, text));
    return request;
}

Result<TronSignature> TronSignature::from_cbor(base::ByteView body)
{
    auto fields = TRY(Fields::read(body, keys(1, 2)));
    TronSignature answer;
    answer.request_id = TRY(fields.optional(1, urtypes::request_id));
    // One byte more than the 64 of r and s, for the recovery value.
    answer.signature = TRY(fields.required(2, exactly<65>("tron signature length")));
    return answer;
}

} // namespace keldo_wire::urtypes
