#pragma once

#include "quorvant/chain_metadata.h"
#include "quorvant_solana/idl_registry.h"
#include "trenvik/message.h"

#include <optional>

namespace quorvant_solana
{

// The same transaction for machines: its accounts, instructions and transfers as borsh. Nothing for a message that the
// chain would refuse.
std::optional<base::Bytes> build_intermediate_output(const trenvik::Message& message, const IdlRegistry& idls,
                                                     const quorvant::SolanaMetadata* metadata);

} // namespace quorvant_solana
