#pragma once

#include "base/bytes.h"
#include "keldo_hypercore/request.h"
#include "keldo_wire/error.h"

// HyperCore requests and the phone's answers, as they travel: JSON documents within a small record.
namespace keldo_wire::hypercore
{

Result<base::Bytes> request_to_cbor(const keldo_hypercore::Request& request);

// Both validate what they read. Whether a response answers a request is checked by `Request::verify_response`.
Result<keldo_hypercore::Request> request_from_cbor(base::ByteView payload);
Result<keldo_hypercore::SignedResponse> response_from_cbor(base::ByteView payload);

} // namespace keldo_wire::hypercore
