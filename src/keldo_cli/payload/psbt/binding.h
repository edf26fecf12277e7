#pragma once

#include "base/bytes.h"
#include "keldo_cli/payload/answer.h"

#include <expected>
#include <string_view>

namespace keldo_cli::payload::psbt
{

// Reads the transaction that is sent, once for all that may come back. An answer has to be that transaction with valid
// signatures added: each covers what its input declares, and its key is one that can spend the input. What only
// describes the transaction may have changed, unless the answer came as codes.
std::expected<CheckDocument, std::string_view> read_request(base::Bytes request);

} // namespace keldo_cli::payload::psbt
