#pragma once

#include "base/bytes.h"
#include "quorvant/errors.h"
#include "quorvant/payload.h"

#include <string_view>
#include <vector>

namespace quorvant_near::actions
{

using Fields = std::vector<quorvant::SignablePayloadField>;

// The arguments of the calls that move tokens. None for every other call, and for arguments that aren't theirs.
quorvant::Result<Fields> decode_known_method_args(std::string_view receiver_id, std::string_view method_name,
                                                  base::ByteView args);

} // namespace quorvant_near::actions
