#pragma once

#include "base/bytes.h"
#include "keldo_wire/error.h"
#include "keldo_wire/urtypes/fields.h"
#include "keldo_wire/urtypes/key_path.h"

#include <optional>
#include <string>
#include <variant>
#include <vector>

namespace keldo_wire::urtypes
{

// One transaction, or a list of several that is never empty.
struct NearSignData : std::variant<base::Bytes, std::vector<base::Bytes>> {
    using Single = base::Bytes;
    using List = std::vector<base::Bytes>;
    using variant::variant;
};

// Asks the phone to sign NEAR transactions.
struct NearSignRequest {
    std::optional<RequestId> request_id;
    NearSignData sign_data;
    KeyPath derivation_path;
    std::optional<std::string> account;
    std::optional<std::string> origin;

    static Result<NearSignRequest> from_cbor(base::ByteView body);
    base::Bytes to_cbor() const;
};

// At least one signature, each of 64 bytes (Ed25519), or of 3310 that begin with 2 (ML-DSA-65).
struct NearSignature {
    std::optional<RequestId> request_id;
    std::vector<base::Bytes> signatures;

    static Result<NearSignature> from_cbor(base::ByteView body);
};

// Asks the phone to sign a NEP-413 message, the form that NEAR Intents use.
struct NearNep413Request {
    RequestId request_id;
    std::string message;
    base::ByteArray<32> nonce;
    std::string recipient;
    std::optional<std::string> callback_url;
    KeyPath derivation_path;
    std::string account;
    std::optional<std::string> origin;

    static Result<NearNep413Request> from_cbor(base::ByteView body);
    base::Bytes to_cbor() const;
};

struct NearNep413Signature {
    RequestId request_id;
    base::ByteArray<64> signature;
    base::ByteArray<32> public_key;

    static Result<NearNep413Signature> from_cbor(base::ByteView body);
};

} // namespace keldo_wire::urtypes
