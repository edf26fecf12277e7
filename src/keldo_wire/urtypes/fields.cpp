/*
 * Opens a record's CBOR map and supplies the readers for single values that the record types
 * share. The keys are all checked before a field is read, so an unexpected key is reported ahead
 * of a missing one. Request ids travel as a tagged 16-byte string in both directions.
 */
#include "keldo_wire/urtypes/fields.h"

#include <algorithm>

namespace keldo_wire::urtypes
{
namespace
{

constexpr std::uint64_t uuid_tag = 37;

} // namespace

Result<Fields> Fields::read(base::ByteView body, Keys allowed)
{
    return of(TRY(cbor::decode(body)), allowed);
}

Result<Fields> Fields::of(cbor::Value&& value, Keys allowed, const MapRefusals& refusals)
{
    auto entries = TRY(cbor::take<cbor::Map>(value, refusals.kind));
    for (const auto& entry : entries) {
        // A key that isn't an unsigned integer gives null here and is refused like a number out of
        // range.
        const auto* const key = entry.key.as<cbor::Unsigned>();
        if (key == nullptr || !allowed.contains(key->value))
            return refuse(Kind::Cbor, refusals.key);
    }
    return Fields(std::move(entries), refusals.missing);
}

// Gives a pointer into the entries so that a reader can move the content out; a key is therefore
// to be read only once.
cbor::Value* Fields::find(std::uint64_t key)
{
    const auto entry = std::ranges::find(entries_, cbor::Value(cbor::Unsigned{key}), &cbor::Entry::key);
    return entry == entries_.end() ? nullptr : &entry->value;
}

Result<std::uint64_t> unsigned_integer(cbor::Value&& value)
{
    return TRY(cbor::take<cbor::Unsigned>(value, "expected unsigned integer")).value;
}

Result<base::Bytes> bytes(cbor::Value&& value)
{
    return cbor::take<cbor::Bytes>(value, "expected byte string");
}

Result<std::string> text(cbor::Value&& value)
{
    return cbor::take<cbor::Text>(value, "expected text");
}

Result<cbor::Array> array(cbor::Value&& value)
{
    return cbor::take<cbor::Array>(value, "expected array");
}

Result<RequestId> request_id(cbor::Value&& value)
{
    return tagged(uuid_tag, "expected tag 37 UUID", exactly<16>("UUID must be 16 bytes"))(std::move(value));
}

cbor::Value uuid_value(const RequestId& id)
{
    return cbor::Tag(uuid_tag, base::copy(id));
}

std::optional<cbor::Value> uuid_value(const std::optional<RequestId>& id)
{
    // No id stays no value, so Writer leaves the entry out.
    return id ? std::optional(uuid_value(*id)) : std::nullopt;
}

} // namespace keldo_wire::urtypes
