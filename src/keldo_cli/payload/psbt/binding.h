#pragma once

#include "base/bytes.h"

#include <expected>
#include <string_view>

namespace keldo_cli::payload::psbt
{

// Whether a returned transaction is the one that was sent, with valid signatures added and nothing else changed. An
// added signature covers what its input declares, and its key is one that can spend the input.
std::expected<void, std::string_view> check_answer(base::ByteView request, base::ByteView answer);

} // namespace keldo_cli::payload::psbt
