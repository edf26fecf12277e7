#pragma once

#include "base/bytes.h"
#include "keldo_cli/error.h"
#include "keldo_cli/payload/asked.h"
#include "keldo_cli/payload/signing_type.h"
#include "keldo_wire/entropy.h"
#include "keldo_wire/qr.h"
#include "keldo_wire/urtypes/fields.h"
#include "keldo_wire/urtypes/key_path.h"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <utility>

// Turns what a person, an agent or the browser hands over into a request that the phone can sign.
namespace keldo_cli::payload
{

using keldo_wire::entropy::Entropy;
using keldo_wire::qr::UrMessage;
using keldo_wire::urtypes::KeyPath;
using keldo_wire::urtypes::RequestId;

// A request whose record has been read, with what all answers to it are checked against.
class Request
{
public:
    const UrMessage& message() const { return message_; }
    const SigningType& type() const { return *type_; }
    const Asked& asked() const { return asked_; }

    // Gives the record away to be sent. Answers can be checked without it.
    UrMessage release() { return std::move(message_); }

private:
    friend Result<Request> validate_request(UrMessage message);
    Request(UrMessage message, const SigningType& type, Asked asked)
        : message_(std::move(message)), type_(&type), asked_(std::move(asked))
    {
    }

    UrMessage message_;
    const SigningType* type_;
    Asked asked_;
};

// The only way to a `Request`; types that ask for no signature are refused.
Result<Request> validate_request(UrMessage message);

struct RequestOptions {
    std::optional<std::uint64_t> chain_id = {}; // EIP-1559 transactions need it
    std::optional<std::string> key_path = {};   // m/44'/60'/0'/0/0 without it
    std::optional<std::uint32_t> source_fingerprint = {};
    bool prepared = false; // the payload is the record of a request of type `ur_type`
    std::optional<UrType> ur_type = {};
};

// Accepts a PSBT, a PCZT or an EIP-1559 transaction, as bytes or text, the JSON of a HyperCore request, or a prepared
// record.
Result<Request> build_request(base::Bytes payload, const RequestOptions& options, Entropy& entropy);

// The bytes that a hex or base64 text means; everything else comes back as it is.
base::Bytes decode_input(base::Bytes payload);

Result<KeyPath> parse_path(std::string_view path, std::optional<std::uint32_t> source_fingerprint);

} // namespace keldo_cli::payload
