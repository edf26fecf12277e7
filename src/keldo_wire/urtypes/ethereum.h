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

enum class EthDataType : std::uint8_t {
    LegacyTransaction = 1,
    TypedData = 2,
    Reserved = 3, // carried, but nothing here makes or interprets it
    TypedTransaction = 4,
};

// Asks the phone to sign a transaction or typed data of any EVM chain.
struct EthSignRequest {
    std::optional<RequestId> request_id;
    base::Bytes sign_data;
    EthDataType data_type = EthDataType::LegacyTransaction;
    std::optional<std::uint64_t> chain_id;
    KeyPath derivation_path;
    std::optional<base::ByteArray<20>> address;
    std::optional<std::string> origin;

    static Result<EthSignRequest> from_cbor(base::ByteView body);
    base::Bytes to_cbor() const;
};

struct EthSignature {
    std::optional<RequestId> request_id;
    base::ByteArray<65> signature;
    std::optional<std::string> origin;

    static Result<EthSignature> from_cbor(base::ByteView body);
};

} // namespace keldo_wire::urtypes
