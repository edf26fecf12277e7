#pragma once

#include "base/bytes.h"
#include "keldo_hypercore/request.h"
#include "keldo_wire/qr.h"
#include "keldo_wire/urtypes/fields.h"

#include <optional>
#include <variant>
#include <vector>

// What phones answer to signing requests.
namespace keldo_cli::payload
{

// A whole transaction that came back with its signatures.
struct Psbt {
    base::Bytes bytes;
};
struct Pczt {
    base::Bytes bytes;
};

struct Signatures {
    std::vector<base::Bytes> signatures;
    std::optional<keldo_wire::urtypes::RequestId> request_id;
    std::optional<base::Bytes> public_key;
};

using HyperCore = keldo_hypercore::SignedResponse;
using Response = std::variant<Psbt, Pczt, Signatures, HyperCore>;

// An answer as it came, with what has been read of it.
struct Answer {
    keldo_wire::qr::UrMessage message;
    Response content;
};

} // namespace keldo_cli::payload
