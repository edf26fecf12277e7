/*
 * Holds the decoded forms of a Solana sign request and of its answer.
 */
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

// The values are the wire numbers, cast directly by to_cbor. Message must stay the highest, since
// from_cbor uses it as its limit.
enum class SolSignType : std::uint8_t { Transaction = 1, Message = 2 };

// Asks the phone to sign a Solana transaction message, or an off-chain message.
struct SolSignRequest {
    std::optional<RequestId> request_id;
    base::Bytes sign_data;
    KeyPath derivation_path;
    std::optional<base::Bytes> address;
    std::optional<std::string> origin;
    // Matters only for requests built in code, because from_cbor requires the field.
    SolSignType sign_type = SolSignType::Transaction;

    static Result<SolSignRequest> from_cbor(base::ByteView body);
    base::Bytes to_cbor() const;
};

struct SolSignature {
    std::optional<RequestId> request_id;
    base::ByteArray<64> signature;

    static Result<SolSignature> from_cbor(base::ByteView body);
};

} // namespace keldo_wire::urtypes
