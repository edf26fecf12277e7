/*
 * Reads Ethereum signing requests and signatures from CBOR maps, and writes the requests. Fields
 * aren't read in the order of their keys, and that settles which refusal is reported when several
 * are wrong. Writing follows the key order.
 */
#include "keldo_wire/urtypes/ethereum.h"

namespace keldo_wire::urtypes
{

Result<EthSignRequest> EthSignRequest::from_cbor(base::ByteView body)
{
    auto fields = TRY(Fields::read(body, keys(1, 7)));
    EthSignRequest request;
    // Read before the rest, so a 19-byte address is reported even when the sign data is missing
    // too.
    request.address = TRY(fields.optional(6, exactly<20>("address must be 20 bytes")));
    request.request_id = TRY(fields.optional(1, urtypes::request_id));
    request.sign_data = TRY(fields.required(2, bytes));
    // A missing key 3 means a legacy transaction, but a present 0 or 5 is still refused.
    request.data_type = TRY(fields.optional(3, from_one_to(EthDataType::TypedTransaction, "unknown eth data type")))
                            .value_or(EthDataType::LegacyTransaction);
    request.chain_id = TRY(fields.optional(4, unsigned_integer));
    request.derivation_path = TRY(fields.required(5, KeyPath::from_value));
    request.origin = TRY(fields.optional(7, text));
    return request;
}

base::Bytes EthSignRequest::to_cbor() const
{
    // The data type is written even when it is the default, so a request read without key 3 gains
    // it here.
    return Writer()
        .put(1, uuid_value(request_id))
        .put(2, sign_data)
        .put(3, static_cast<std::uint64_t>(data_type))
        .put(4, chain_id)
        .put(5, derivation_path.to_value())
        .put(6, address)
        .put(7, origin)
        .encode();
}

Result<EthSignature> EthSignature::from_cbor(base::ByteView body)
{
    auto fields = TRY(Fields::read(body, keys(1, 3)));
    EthSignature answer;
    answer.signature = TRY(fields.required(2, exactly<65>("eth signature must be 65 bytes")));
    answer.request_id = TRY(fields.optional(1, urtypes::request_id));
    answer.origin = TRY(fields.optional(3, text));
    return answer;
}

} // namespace keldo_wire::urtypes
