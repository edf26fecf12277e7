#pragma once

#include "base/bytes.h"
#include "keldo_wire/entropy.h"
#include "keldo_wire/error.h"
#include "keldo_wire/qr.h"
#include "keldo_wire/urtypes/fields.h"

#include <cstddef>
#include <cstdint>
#include <string>
#include <variant>

// What one session frame carries: a record with its type and the identifier that ties an answer to its request.
namespace keldo_wire::envelope
{

constexpr std::size_t max_body = 0x400400;
constexpr std::size_t max_encoded = max_body + 64;

using urtypes::RequestId;

struct Payload {
    qr::UrType ur_type;
    base::Bytes body;
    RequestId request_id;

    // Makes the payload of a request from its record, with a random identifier.
    static Result<Payload> request(qr::UrType type, base::Bytes body, entropy::Entropy& entropy);
    base::Bytes encode() const;
};

// How the phone refuses a request. The reason is the phone's own text: neutralise it before it is shown.
struct Refusal {
    RequestId request_id;
    std::uint64_t code;
    std::string reason;
};

struct Reply : std::variant<Payload, Refusal> {
    using variant::variant;

    // Accepts only a reply to the request of this identifier.
    static Result<Reply> decode(base::ByteView input, const RequestId& expected);
    const RequestId& request_id() const;
};

Result<Reply> decode_any(base::ByteView input);

} // namespace keldo_wire::envelope
