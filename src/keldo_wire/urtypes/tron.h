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

// Asks the phone to sign Tron data. The user brings such a record ready made; it is only read here.
struct TronSignRequest {
    std::optional<RequestId> request_id;
    base::Bytes sign_data;
    std::uint8_t data_type = 1; // 1 or 2; it matters to the phone alone
    KeyPath derivation_path;
    std::optional<base::Bytes> address;
    std::optional<std::string> origin;

    static Result<TronSignRequest> from_cbor(base::ByteView body);
};

struct TronSignature {
    std::optional<RequestId> request_id;
    base::ByteArray<65> signature;

    static Result<TronSignature> from_cbor(base::ByteView body);
};

} // namespace keldo_wire::urtypes
