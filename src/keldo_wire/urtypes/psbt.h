#pragma once

#include "base/bytes.h"
#include "keldo_wire/error.h"
#include "keldo_wire/qr.h"

namespace keldo_wire::urtypes
{

// Takes a Bitcoin transaction out of the record that arrived under one of the two PSBT types. It is not parsed here.
Result<base::Bytes> psbt_from_ur(qr::UrType type, base::ByteView body);

// The record of either type.
base::Bytes psbt_to_cbor(base::ByteView psbt);

} // namespace keldo_wire::urtypes
