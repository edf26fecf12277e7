#pragma once

#include "base/bytes.h"

#include <expected>
#include <functional>
#include <string_view>

namespace keldo_cli::payload::psbt
{

// Tells whether a returned transaction is the one that was sent, with valid signatures added and nothing else changed.
// An added signature covers what its input declares, and its key is one that can spend the input.
using CheckAnswer = std::function<std::expected<void, std::string_view>(base::ByteView answer)>;

// Reads the transaction that is sent, once for all that may come back.
std::expected<CheckAnswer, std::string_view> read_request(base::Bytes request);

} // namespace keldo_cli::payload::psbt
