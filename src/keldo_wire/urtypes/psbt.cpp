/*
 * Moves a PSBT between raw bytes and its CBOR record. Reading decodes the body, strips a tag if
 * there is one, and checks only that the content starts with the magic. Writing puts out a plain
 * byte string with no tag, a form that reading accepts under both types.
 */
#include "keldo_wire/urtypes/psbt.h"

#include "keldo_wire/cbor.h"
#include "keldo_wire/urtypes/fields.h"

#include <optional>
#include <string_view>

namespace keldo_wire::urtypes
{
namespace
{

constexpr std::string_view magic = "psbt\xff";

// The tag that may stand around the transaction under each type.
std::optional<std::uint64_t> psbt_tag(qr::UrType type)
{
    if (type == qr::UrType::CryptoPsbt)
        return 310;
    if (type == qr::UrType::Psbt)
        return 40310;
    return std::nullopt;
}

} // namespace

Result<base::Bytes> psbt_from_ur(qr::UrType type, base::ByteView body)
{
    const auto expected_tag = psbt_tag(type);
    if (!expected_tag)
        return refuse(Kind::Cbor, "not a PSBT UR type");
    auto value = TRY(cbor::decode(body));
    auto* const tag = value.as<cbor::Tag>();
    // A missing tag passes; a wrong one doesn't, such as 310 under Psbt, which expects 40310.
    if (tag != nullptr && tag->number() != *expected_tag)
        return refuse(Kind::Cbor, "PSBT tag does not match the UR type");
    auto psbt = TRY(bytes(std::move(tag != nullptr ? tag->inner() : value)));
    if (!base::text_of(psbt).starts_with(magic))
        return refuse(Kind::Cbor, "missing PSBT magic");
    return psbt;
}

base::Bytes psbt_to_cbor(base::ByteView psbt)
{
    base::Bytes body;
    cbor::put_bytes(body, psbt);
    return body;
}

} // namespace keldo_wire::urtypes
