#pragma once

#include "keldo_cli/coordinator.h"

namespace keldo_cli::coordinator
{

// The same as `exchange`, for an answer of a type that is known.
Result<base::Bytes> receive_body(const StaticKey& key, const Pinned& phone, UrMessage request,
                                 keldo_wire::qr::UrType answer, Transport& link, Entropy& entropy);

// Asks a pinned phone to share what its owner chooses there, as in `receive<ExportRequest>(...)`.
template<class Request>
Result<typename Request::Answer> receive(const StaticKey& key, const Pinned& phone, Transport& link, Entropy& entropy)
{
    using Answer = typename Request::Answer;
    return TRY(Answer::from_cbor(
        TRY(receive_body(key, phone, {Request::ur_type, Request::to_cbor()}, Answer::ur_type, link, entropy))));
}

} // namespace keldo_cli::coordinator
