#pragma once

#include "base/bytes.h"
#include "quorvant/payload.h"

#include <optional>
#include <string_view>

// The contract that turns NEAR into a token and back.
namespace quorvant_near::presets::wrap
{

// The amount that a call unwraps. Nothing for every other call.
std::optional<quorvant::SignablePayloadField> decode_args(std::string_view receiver_id, std::string_view method_name,
                                                          base::ByteView args);

// "Wrap" or "Unwrap".
std::optional<std::string_view> label(std::string_view receiver_id, std::string_view method_name, base::ByteView args);

} // namespace quorvant_near::presets::wrap
