#pragma once

#include "quorvant/payload.h"
#include "quorvant_ethereum/abi/json_abi.h"

#include <expected>
#include <string>

namespace quorvant_ethereum::abi_decoder
{

// Shows a call by the names that its contract's ABI gives to the function and its arguments. The refusal is the reason.
std::expected<quorvant::SignablePayloadField, std::string> visualize(const abi::JsonAbi& contract,
                                                                     base::ByteView calldata);

} // namespace quorvant_ethereum::abi_decoder
