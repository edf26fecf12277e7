#pragma once

#include "base/bytes.h"
#include "keldo_wire/error.h"
#include "keldo_wire/urtypes/fields.h"
#include "keldo_wire/urtypes/key_path.h"

#include <optional>
#include <string>
#include <vector>

namespace keldo_wire::urtypes
{

// Asks the phone to sign Sui transaction data with the key of each path.
struct SuiSignRequest {
    std::optional<RequestId> request_id;
    base::Bytes sign_data;
    std::vector<KeyPath> derivation_paths;
    std::optional<std::vector<base::Bytes>> addresses;
    std::optional<std::string> origin;

    static Result<SuiSignRequest> from_cbor(base::ByteView body);
    base::Bytes to_cbor() const;
};

// The public key is an Ed25519 key of 32 bytes, or a compressed P-256 key of 33 whose point is on the curve.
struct SuiSignature {
    std::optional<RequestId> request_id;
    base::ByteArray<64> signature;
    std::optional<base::Bytes> public_key;

    static Result<SuiSignature> from_cbor(base::ByteView body);
};

} // namespace keldo_wire::urtypes
