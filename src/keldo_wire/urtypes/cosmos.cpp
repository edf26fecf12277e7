/*
 * Reads Cosmos signing requests and the answers to them from CBOR maps, and writes the requests. A
 * reader first refuses a body with a key outside its range, then takes the fields one by one, and
 * the first refusal ends it. The writer uses the same keys in rising order.
 */
#include "keldo_wire/urtypes/cosmos.h"

namespace keldo_wire::urtypes
{

Result<CosmosSignRequest> CosmosSignRequest::from_cbor(base::ByteView body)
{
    auto fields = TRY(Fields::read(body, keys(1, 6)));
    CosmosSignRequest request;
    request.request_id = TRY(fields.optional(1, urtypes::request_id));
    request.sign_data = TRY(fields.required(2, bytes));
    // 4 is Message, the last kind, so 0 and 5 are refused.
    request.data_type = TRY(fields.required(3, from_one_to(CosmosDataType{4}, "unknown cosmos data type")));
    request.derivation_paths = TRY(fields.required(4, as_paths));
    // An empty list passes here, while an empty list of paths is refused above.
    request.addresses = TRY(fields.optional(5, list_of(text)));
    request.origin = TRY(fields.optional(6, text));
    return request;
}

base::Bytes CosmosSignRequest::to_cbor() const
{
    return Writer()
        .put(1, uuid_value(request_id))
        .put(2, sign_data)
        .put(3, static_cast<std::uint64_t>(data_type))
        .put(4, paths_value(derivation_paths))
        .put(5, addresses)
        .put(6, origin)
        .encode();
}

Result<CosmosSignature> CosmosSignature::from_cbor(base::ByteView body)
{
    auto fields = TRY(Fields::read(body, keys(1, 3)));
    CosmosSignature answer;
    answer.request_id = TRY(fields.optional(1, urtypes::request_id));
    answer.signature = TRY(fields.required(2, exactly<64>("cosmos signature length")));
    answer.public_key = TRY(fields.required(3, bytes));
    return answer;
}

} // namespace keldo_wire::urtypes
