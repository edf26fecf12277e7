#pragma once

#include "base/bytes.h"

#include <expected>
#include <functional>
#include <string>

namespace keldo_cli::payload::pczt
{

// Tells whether a returned transaction is the one that was sent, with signatures added and nothing else changed, in
// whichever encoding. Transparent signatures are verified; for the shielded ones' curves there is no library.
using CheckAnswer = std::function<std::expected<void, std::string>(base::ByteView answer)>;

// Reads the transaction that is sent, once for all that may come back. It has to be whole, or nothing could be compared
// with it.
std::expected<CheckAnswer, std::string> read_request(base::ByteView request);

} // namespace keldo_cli::payload::pczt
