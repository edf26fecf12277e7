#pragma once

#include "base/bytes.h"
#include "keldo_hypercore/request.h"
#include "keldo_wire/error.h"

// HyperCore requests and the phone's answers, as they travel: JSON documents within a small record.
namespace keldo_wire::hypercore
{

Result<base::Bytes> request_to_cbor(const keldo_hypercore::Request& request);

// What is read has been validated, but whether a response answers a request is `Request::verify_response`'s to say.
Result<keldo_hypercore::Request> request_from_cbor(base::ByteView payload);
Result<keldo_hypercore::SignedResponse> response_from_cbor(base::ByteView payload);

} // namespace keldo_wire::hypercore
