/*
 * Carries HyperCore JSON in a CBOR map with two entries: the version under key 1 and the text
 * under key 2. Requests are validated and serialised on the way out; on the way in, decode()
 * extracts the text and from_json() builds the record. Size limits hold in both directions.
 */
#include "keldo_wire/hypercore.h"

#include "keldo_wire/urtypes/fields.h"

#include <string>

namespace keldo_wire::hypercore
{
namespace
{

constexpr std::uint64_t version = 1;
constexpr std::size_t max_json = 262'144;
// The CBOR around the longest text takes 9 bytes: one for the map, three for the keys and the
// version, five for the text's header. 16 leaves room for that.
constexpr std::size_t max_payload = max_json + 16;

Result<base::Bytes> encode(std::string&& json)
{
    if (json.size() > max_json)
        return refuse(Kind::TooLarge, "HyperCore JSON");
    return urtypes::Writer().put(1, version).put(2, std::move(json)).encode();
}

Result<std::string> decode(base::ByteView payload)
{
    // Refused before decoding, so that an oversized payload costs no parsing.
    if (payload.size() > max_payload)
        return refuse(Kind::TooLarge, "HyperCore CBOR");
    auto value = TRY(cbor::decode(payload));
    auto entries = TRY(cbor::take<cbor::Map>(value, "HyperCore payload must be a map"));
    if (entries.size() != 2)
        return refuse(Kind::Cbor, "HyperCore payload requires exactly two fields");

    const cbor::Entry right_version = {cbor::Unsigned{1}, cbor::Unsigned{version}};
    const cbor::Value json_key = cbor::Unsigned{2};
    std::string json;
    for (auto& entry : entries) {
        auto* const text = entry.value.as<cbor::Text>();
        // The entries may come in either order. A text that is too long falls through to the
        // version comparison, fails it and is refused.
        if (entry.key == json_key && text != nullptr && text->size() <= max_json)
            json = std::move(*text);
        else if (entry != right_version)
            return refuse(Kind::Cbor, "invalid HyperCore payload field or version");
    }
    return json;
}

template<class Record>
Result<Record> read(base::ByteView payload, std::string_view refusal)
{
    auto record = Record::from_json(TRY(decode(payload)));
    if (!record)
        return refuse(Kind::Malformed, refusal);
    return *std::move(record);
}

} // namespace

Result<base::Bytes> request_to_cbor(const keldo_hypercore::Request& request)
{
    if (!request.validate())
        return refuse(Kind::Malformed, "HyperCore request");
    return encode(request.to_json());
}

Result<keldo_hypercore::Request> request_from_cbor(base::ByteView payload)
{
    return read<keldo_hypercore::Request>(payload, "HyperCore request");
}

Result<keldo_hypercore::SignedResponse> response_from_cbor(base::ByteView payload)
{
    return read<keldo_hypercore::SignedResponse>(payload, "HyperCore response");
}

} // namespace keldo_wire::hypercore
