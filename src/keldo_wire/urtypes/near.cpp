/*
 * Reads NEAR signing requests and signatures from CBOR maps and writes the requests, both for
 * transactions and for NEP-413 messages. Transaction data may be one byte string or an array of
 * them, and which of the two came in is kept, so that it goes out in the same form. Some readers
 * take fields out of key order, which settles what refusal is reported; writing follows the key
 * order.
 */
#include "keldo_wire/urtypes/near.h"

#include "keldo_keys/signature.h"

namespace keldo_wire::urtypes
{
namespace
{

constexpr std::size_t ed25519_size = 64;
constexpr std::size_t tagged_ml_dsa_size = 1 + keldo_keys::ml_dsa_65_signature_size;
constexpr std::uint8_t ml_dsa_tag = 2;

Result<NearSignData> near_sign_data(cbor::Value&& value)
{
    if (value.as<cbor::Bytes>() != nullptr)
        return TRY(bytes(std::move(value)));
    // Checked before list_of so that a value of the wrong kind is refused in these words, not as
    // an expected array. An array of one item stays a list.
    if (value.as<cbor::Array>() == nullptr)
        return refuse(Kind::Cbor, "near sign data");
    auto list = TRY(list_of(bytes)(std::move(value)));
    if (list.empty())
        return refuse(Kind::Cbor, "empty near sign data");
    return list;
}

Result<base::Bytes> near_signature(cbor::Value&& value)
{
    auto signature = TRY(bytes(std::move(value)));
    // The length is compared first, so front is never called on an empty signature. A 3310-byte
    // signature that begins with 1 fits neither form and is refused.
    const bool ml_dsa = signature.size() == tagged_ml_dsa_size && signature.front() == ml_dsa_tag;
    if (signature.size() != ed25519_size && !ml_dsa)
        return refuse(Kind::Cbor, "near signature length or tag");
    return signature;
}

Result<std::vector<base::Bytes>> near_signatures(cbor::Value&& value)
{
    // One bad signature refuses the whole list.
    auto signatures = TRY(list_of(near_signature)(std::move(value)));
    if (signatures.empty())
        return refuse(Kind::Cbor, "no near signature");
    return signatures;
}

} // namespace

Result<NearSignRequest> NearSignRequest::from_cbor(base::ByteView body)
{
    auto fields = TRY(Fields::read(body, keys(1, 5)));
    NearSignRequest request;
    request.sign_data = TRY(fields.required(2, near_sign_data));
    request.request_id = TRY(fields.optional(1, urtypes::request_id));
    request.derivation_path = TRY(fields.required(3, KeyPath::from_value));
    request.account = TRY(fields.optional(4, text));
    request.origin = TRY(fields.optional(5, text));
    return request;
}

base::Bytes NearSignRequest::to_cbor() const
{
    Writer writer;
    writer.put(1, uuid_value(request_id));
    // The variant decides the form: a single item is put as a byte string, a list as an array,
    // both under key 2.
    std::visit([&](const auto& data) { writer.put(2, data); }, sign_data);
    return writer.put(3, derivation_path.to_value()).put(4, account).put(5, origin).encode();
}

Result<NearSignature> NearSignature::from_cbor(base::ByteView body)
{
    auto fields = TRY(Fields::read(body, keys(1, 2)));
    NearSignature answer;
    answer.signatures = TRY(fields.required(2, near_signatures));
    answer.request_id = TRY(fields.optional(1, urtypes::request_id));
    return answer;
}

Result<NearNep413Request> NearNep413Request::from_cbor(base::ByteView body)
{
    auto fields = TRY(Fields::read(body, keys(1, 8)));
    NearNep413Request request;
    // Read first, so a nonce of 31 bytes is reported even when the request id is missing.
    request.nonce = TRY(fields.required(3, exactly<32>("NEP-413 nonce must be 32 bytes")));
    request.request_id = TRY(fields.required(1, urtypes::request_id));
    // The limit counts bytes, not characters: 65536 pass and 65537 are refused.
    request.message = TRY(fields.required(2, bounded_text(65536, "NEP-413 message too long")));
    request.recipient = TRY(fields.required(4, bounded_text(64, "NEP-413 recipient too long")));
    request.callback_url = TRY(fields.optional(5, text));
    request.derivation_path = TRY(fields.required(6, KeyPath::from_value));
    request.account = TRY(fields.required(7, bounded_text(64, "NEAR account too long")));
    request.origin = TRY(fields.optional(8, text));
    return request;
}

base::Bytes NearNep413Request::to_cbor() const
{
    return Writer()
        .put(1, uuid_value(request_id))
        .put(2, message)
        .put(3, nonce)
        .put(4, recipient)
        .put(5, callback_url)
        .put(6, derivation_path.to_value())
        .put(7, account)
        .put(8, origin)
        .encode();
}

Result<NearNep413Signature> NearNep413Signature::from_cbor(base::ByteView body)
{
    auto fields = TRY(Fields::read(body, keys(1, 3)));
    NearNep413Signature answer;
    // Unlike in the answer to a transaction request, the id is required here.
    answer.request_id = TRY(fields.required(1, urtypes::request_id));
    answer.signature = TRY(fields.required(2, exactly<64>("NEP-413 signature must be 64 bytes")));
    answer.public_key = TRY(fields.required(3, exactly<32>("NEP-413 public key must be 32 bytes")));
    return answer;
}

} // namespace keldo_wire::urtypes
