#pragma once

#include "base/bytes.h"
#include "keldo_hypercore/request.h"
#include "keldo_wire/qr.h"
#include "keldo_wire/urtypes/fields.h"

#include <cstdint>
#include <expected>
#include <functional>
#include <optional>
#include <string>
#include <variant>
#include <vector>

// What phones answer to signing requests.
namespace keldo_cli::payload
{

// How an answer came: in the session that its request opened, which vouches for the phone, or as codes that anybody may
// have shown.
enum class Arrival : std::uint8_t { Session, Codes };

// A whole transaction that came back with its signatures.
struct SignedDocument {
    base::Bytes bytes;
    bool is_verified = true; // whether its new signatures were verified, except shielded ones, which never are
};
struct Psbt : SignedDocument {
};
struct Pczt : SignedDocument {
};

struct Signatures {
    std::vector<base::Bytes> signatures;
    std::optional<keldo_wire::urtypes::RequestId> request_id;
    std::optional<base::Bytes> public_key;
};

using HyperCore = keldo_hypercore::SignedResponse;
using Response = std::variant<Psbt, Pczt, Signatures, HyperCore>;

// Compares a document that came back with the one that was sent. Tells whether its new signatures were verified, which
// takes the whole transaction, or why it is refused.
using CheckDocument = std::function<std::expected<bool, std::string>(base::ByteView answer, Arrival arrival)>;

// An answer as it came, with what has been read of it.
struct Answer {
    keldo_wire::qr::UrMessage message;
    Response content;
};

} // namespace keldo_cli::payload
