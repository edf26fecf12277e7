// Feeds: keldo_wire
#include "keldo_wire/bytewords.h"
#include "keldo_wire/cbor.h"
#include "keldo_wire/qr.h"

#include <cstdlib>

#include <fmt/format.h>

using namespace keldo_wire;

namespace
{

void receive(qr::UrDecoder& decoder, std::string_view part)
{
    const auto progress = decoder.receive(part);
    if (progress && !progress->complete && progress->received >= progress->expected)
        std::abort();
}

// The text of a part with this body, so that the input needn't guess checksums.
std::string part_of(base::ByteView body)
{
    const auto value = cbor::decode(body);
    const auto* const fields = value ? value->as<cbor::Array>() : nullptr;
    const auto number = [&](std::size_t i) {
        const auto* const field = fields && i < fields->size() ? (*fields)[i].as<cbor::Unsigned>() : nullptr;
        return field ? field->value : 1;
    };
    return fmt::format("ur:bytes/{}-{}/{}", number(0), number(1), bytewords::encode(body));
}

} // namespace

// Reads the input as a text, and as bodies of parts with their lengths before them.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size)
{
    const base::ByteView input(data, size);
    qr::UrDecoder texts;
    receive(texts, base::text_of(input));

    qr::UrDecoder parts;
    base::Cursor cursor(input);
    while (const auto length = cursor.take_little_endian<std::uint8_t>()) {
        if (const auto body = cursor.take(*length))
            receive(parts, part_of(*body));
    }
    if (const auto message = parts.into_message(); message && message->body.empty())
        std::abort();
    return 0;
}
