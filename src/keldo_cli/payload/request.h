#pragma once

#include "base/bytes.h"
#include "keldo_cli/error.h"
#include "keldo_wire/entropy.h"
#include "keldo_wire/qr.h"
#include "keldo_wire/urtypes/fields.h"
#include "keldo_wire/urtypes/key_path.h"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

// Turns what a person, an agent or the browser hands over into a request that the phone can sign.
namespace keldo_cli::payload
{

using keldo_wire::entropy::Entropy;
using keldo_wire::qr::UrMessage;
using keldo_wire::qr::UrType;
using keldo_wire::urtypes::KeyPath;
using keldo_wire::urtypes::RequestId;

struct RequestOptions {
    std::optional<std::uint64_t> chain_id = {}; // EIP-1559 transactions need it
    std::optional<std::string> key_path = {};   // m/44'/60'/0'/0/0 without it
    std::optional<std::uint32_t> source_fingerprint = {};
    bool prepared = false; // the payload is the record of a request of type `ur_type`
    std::optional<UrType> ur_type = {};
};

// Accepts a PSBT, a PCZT or an EIP-1559 transaction, as bytes or text, the JSON of a HyperCore request, or a prepared
// record.
Result<UrMessage> build_request(base::Bytes payload, const RequestOptions& options, Entropy& entropy);

// The bytes that a hex or base64 text means; everything else comes back as it is.
base::Bytes decode_input(base::Bytes payload);

Result<KeyPath> parse_path(std::string_view path, std::optional<std::uint32_t> source_fingerprint);

// Reads a request's record as its type demands; types that ask for no signature are refused.
Result<void> validate_request(UrType type, base::ByteView body);

} // namespace keldo_cli::payload
