#pragma once

#include "base/bytes.h"
#include "keldo_wire/error.h"
#include "keldo_wire/urtypes/fields.h"
#include "keldo_wire/urtypes/key_path.h"

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace keldo_wire::urtypes
{

// This program makes no requests with the last two types, but carries those that the user brings.
enum class CosmosDataType : std::uint8_t {
    Amino = 1,   // a legacy JSON sign document
    Direct = 2,  // a protobuf SignDoc
    Textual = 3, // a document as people read it
    Message = 4, // no transaction
};

// Asks the phone to sign a sign document of any Cosmos chain.
struct CosmosSignRequest {
    std::optional<RequestId> request_id;
    base::Bytes sign_data;
    CosmosDataType data_type = CosmosDataType::Direct;
    std::vector<KeyPath> derivation_paths;
    std::optional<std::vector<std::string>> addresses;
    std::optional<std::string> origin;

    static Result<CosmosSignRequest> from_cbor(base::ByteView body);
    base::Bytes to_cbor() const;
};

// The public key is what the phone reports, of any length and form.
struct CosmosSignature {
    std::optional<RequestId> request_id;
    base::ByteArray<64> signature;
    base::Bytes public_key;

    static Result<CosmosSignature> from_cbor(base::ByteView body);
};

} // namespace keldo_wire::urtypes
