/*
 * Turns a typed record into a CBOR map to send, and turns the bytes that come back into either a
 * payload or a refusal. Entries are found by position, so each parser first checks that the keys
 * are the expected ones in the expected order, and only then takes the values out. Reply::decode
 * adds the test that the reply belongs to the request; decode_any leaves that to its caller.
 * Payload::request and the payload parser both hold the body to 1 to max_body bytes.
 */
#include "keldo_wire/envelope.h"

#include "keldo_wire/cbor.h"

#include <algorithm>
#include <array>
#include <utility>

namespace keldo_wire::envelope
{
namespace
{

constexpr std::uint64_t version = 1;
constexpr std::string_view refusal_type = "keldo-refusal";
constexpr std::size_t max_reason = 256;

Result<void> check_body(const base::Bytes& body)
{
    if (body.empty())
        return refuse(Kind::Cbor, "envelope body is empty");
    if (body.size() > max_body)
        return refuse(Kind::TooLarge, "envelope body");
    return {};
}

bool has_key(const cbor::Entry& entry, std::uint64_t key)
{
    return entry.key == cbor::Value(cbor::Unsigned{key});
}

// Goes by the second entry alone: key 2 with the text of refusal_type. A map of fewer than two
// entries counts as a payload, whose key check then refuses it.
bool is_refusal(const cbor::Map& map)
{
    const auto* const type = map.size() < 2 ? nullptr : map[1].value.as<cbor::Text>();
    return type != nullptr && has_key(map[1], 2) && *type == refusal_type;
}

Result<void> check_version(cbor::Value& value)
{
    if (TRY(cbor::take<cbor::Unsigned>(value, "envelope version")).value != version)
        return refuse(Kind::Cbor, "unsupported envelope version");
    return {};
}

Result<base::Bytes> body(cbor::Value& value)
{
    auto content = TRY(cbor::take<cbor::Bytes>(value, "envelope body"));
    TRY(check_body(content));
    return content;
}

Result<std::string> reason(cbor::Value& value)
{
    auto text = TRY(cbor::take<cbor::Text>(value, "refusal reason"));
    if (text.size() > max_reason)
        return refuse(Kind::TooLarge, "refusal reason");
    return text;
}

Result<RequestId> request_id(cbor::Value& value)
{
    const auto id = base::exact<16>(TRY(cbor::take<cbor::Bytes>(value, "request id")));
    if (!id)
        return refuse(Kind::Cbor, "request id must be 16 bytes");
    return *id;
}

Result<Reply> payload(cbor::Map&& map)
{
    // The lengths are compared too, so a missing, extra or reordered key is refused here, and the
    // indices 0 to 3 below exist.
    if (!std::ranges::equal(map, std::array{1, 2, 3, 4}, has_key))
        return refuse(Kind::Cbor, "envelope must have exactly keys 1, 2, 3, 4");
    TRY(check_version(map[0].value));
    const auto type_name = TRY(cbor::take<cbor::Text>(map[1].value, "envelope type"));
    auto content = TRY(body(map[2].value));
    const auto type = TRY(qr::UrType::from_str(type_name));
    const auto id = TRY(request_id(map[3].value));
    return Payload{type, std::move(content), id};
}

Result<Reply> refusal(cbor::Map&& map)
{
    // A refusal has no key 3, so positions and keys part: index 2 holds key 4, index 3 key 5 and
    // index 4 key 6.
    if (!std::ranges::equal(map, std::array{1, 2, 4, 5, 6}, has_key))
        return refuse(Kind::Cbor, "refusal must have exactly keys 1, 2, 4, 5, 6");
    TRY(check_version(map[0].value));
    const auto code = TRY(cbor::take<cbor::Unsigned>(map[3].value, "refusal code")).value;
    auto text = TRY(reason(map[4].value));
    const auto id = TRY(request_id(map[2].value));
    return Refusal{id, code, std::move(text)};
}

} // namespace

Result<Payload> Payload::request(qr::UrType type, base::Bytes body, entropy::Entropy& entropy)
{
    TRY(check_body(body));
    RequestId id;
    TRY(entropy.fill(id));
    return Payload{type, std::move(body), id};
}

base::Bytes Payload::encode() const
{
    base::Bytes out;
    // Room for the body and 64 bytes for everything around it, so that a large body isn't copied
    // again while the buffer grows.
    out.reserve(body.size() + (max_encoded - max_body));
    const auto key = [&](std::uint64_t number) { cbor::put(out, cbor::Unsigned{number}); };
    cbor::head(out, 5, 4); // a map of four entries
    key(1);
    cbor::put(out, cbor::Unsigned{version});
    key(2);
    cbor::put(out, cbor::Text(ur_type.as_str()));
    key(3);
    cbor::put_bytes(out, body);
    key(4);
    cbor::put_bytes(out, request_id);
    return out;
}

const RequestId& Reply::request_id() const
{
    return std::visit([](const auto& reply) -> const RequestId& { return reply.request_id; }, *this);
}

Result<Reply> Reply::decode(base::ByteView input, const RequestId& expected)
{
    auto reply = TRY(decode_any(input));
    // Holds for payloads and refusals alike.
    if (reply.request_id() != expected)
        return refuse(Kind::RequestIdMismatch);
    return reply;
}

Result<Reply> decode_any(base::ByteView input)
{
    // Checked before decoding, so that oversized input is never parsed.
    if (input.size() > max_encoded)
        return refuse(Kind::TooLarge, "envelope");
    auto value = TRY(cbor::decode(input));
    auto map = TRY(cbor::take<cbor::Map>(value, "envelope must be a map"));
    const auto is_number = [](const cbor::Entry& entry) { return entry.key.as<cbor::Unsigned>() != nullptr; };
    if (!std::ranges::all_of(map, is_number))
        return refuse(Kind::Cbor, "envelope keys must be unsigned integers");
    return is_refusal(map) ? refusal(std::move(map)) : payload(std::move(map));
}

} // namespace keldo_wire::envelope
