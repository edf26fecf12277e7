#pragma once

#include "quorvant/payload.h"
#include "quorvant_ethereum/registry.h"

#include <optional>

namespace quorvant_ethereum::erc20
{

// Shows a call to the token at an address. For an unknown token, only calls that move or approve something are shown,
// and their number may be an amount or the id of a single token.
std::optional<quorvant::SignablePayloadField> visualize_tx_commands(const Tokens& tokens, base::ByteView calldata,
                                                                    const Address& token);

} // namespace quorvant_ethereum::erc20
