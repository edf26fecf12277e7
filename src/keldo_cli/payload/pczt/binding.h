#pragma once

#include "base/bytes.h"
#include "keldo_cli/payload/answer.h"

#include <expected>
#include <string>

namespace keldo_cli::payload::pczt
{

// Reads the transaction that is sent, once for all that may come back. An answer has to be that transaction with
// signatures added, in whichever encoding; what only describes it may have come or gone. The new transparent signatures
// are verified, unless both documents lack the same part of the transaction. Shielded signatures aren't, because no
// library has their curves.
std::expected<CheckDocument, std::string> read_request(base::ByteView request);

} // namespace keldo_cli::payload::pczt
