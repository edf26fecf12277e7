#pragma once

#include "base/bytes.h"

#include <expected>
#include <string>

namespace keldo_cli::payload::pczt
{

// Whether a request can be compared with its answer: it holds the whole transaction.
std::expected<void, std::string> check_request(base::ByteView request);

// Whether a returned transaction is the one that was sent, with signatures added and nothing else changed, in whichever
// encoding. Transparent signatures are verified; for the shielded ones' curves there is no library.
std::expected<void, std::string> check_answer(base::ByteView request, base::ByteView answer);

} // namespace keldo_cli::payload::pczt
