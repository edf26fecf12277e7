#pragma once

#include "quorvant_solana/presets/rows.h"

#include <expected>
#include <string>

namespace quorvant_solana::presets::swig
{

// What a passkey signed beside the instruction: its own data, and the page that asked for it. An error is the reason.
std::expected<Rows, std::string> decode_webauthn_payload(base::ByteView payload);

} // namespace quorvant_solana::presets::swig
