#pragma once

#include "base/bytes.h"
#include "keldo_wire/error.h"
#include "keldo_wire/urtypes/fields.h"
#include "keldo_wire/urtypes/key_path.h"

#include <cstdint>
#include <optional>
#include <string>

namespace keldo_wire::urtypes
{

enum class PqScheme : std::uint8_t { MlDsa65 = 1 };

// A post-quantum signature with the key that made it; it may answer a Cosmos or a NEAR request.
struct PqSignature {
    std::optional<RequestId> request_id;
    PqScheme scheme = PqScheme::MlDsa65;
    base::Bytes signature;  // 3309 bytes
    base::Bytes public_key; // 1952 bytes

    static Result<PqSignature> from_cbor(base::ByteView body);
};

struct PqPublicKey {
    PqScheme scheme = PqScheme::MlDsa65;
    base::Bytes public_key; // 1952 bytes
    KeyPath path;
    std::optional<std::string> name;

    static Result<PqPublicKey> from_cbor(base::ByteView body);
};

} // namespace keldo_wire::urtypes
