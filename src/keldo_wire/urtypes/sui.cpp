/*
 * Translates Sui sign requests and signatures between CBOR maps and structs. A request carries a
 * list of key paths and, optionally, a list of addresses beside it. An answer may bring its public
 * key, which is checked for its encoding but not compared with the request.
 */
#include "keldo_wire/urtypes/sui.h"

#include "keldo_keys/p256_derive.h"

namespace keldo_wire::urtypes
{
namespace
{

constexpr std::size_t ed25519_key_size = 32;

Result<base::Bytes> sui_public_key(cbor::Value&& value)
{
    auto key = TRY(bytes(std::move(value)));
    // The length decides first: 32 bytes are taken as Ed25519 without a look at their content, and
    // any other length has to parse as a P-256 key.
    if (key.size() != ed25519_key_size && !keldo_keys::p256_derive::parse_p256_public_key(key))
        return refuse(Kind::Cbor, "sui public key encoding");
    return key;
}

} // namespace

Result<SuiSignRequest> SuiSignRequest::from_cbor(base::ByteView body)
{
    auto fields = TRY(Fields::read(body, keys(1, 5)));
    SuiSignRequest request;
    request.request_id = TRY(fields.optional(1, urtypes::request_id));
    request.sign_data = TRY(fields.required(2, bytes));
    request.derivation_paths = TRY(fields.required(3, as_paths));
    request.addresses = TRY(fields.optional(4, list_of(bytes)));
    request.origin = TRY(fields.optional(5, text));
    return request;
}

base::Bytes SuiSignRequest::to_cbor() const
{
    return Writer()
        .put(1, uuid_value(request_id))
        .put(2, sign_data)
        .put(3, paths_value(derivation_paths))
        .put(4, addresses)
        .put(5, origin)
        .encode();
}

Result<SuiSignature> SuiSignature::from_cbor(base::ByteView body)
{
    auto fields = TRY(Fields::read(body, keys(1, 3)));
    SuiSignature answer;
    answer.request_id = TRY(fields.optional(1, urtypes::request_id));
    // Ed25519 and P-256 signatures both have 64 bytes, so this length doesn't tell the curves
    // apart.
    answer.signature = TRY(fields.required(2, exactly<64>("sui signature length")));
    answer.public_key = TRY(fields.optional(3, sui_public_key));
    return answer;
}

} // namespace keldo_wire::urtypes
