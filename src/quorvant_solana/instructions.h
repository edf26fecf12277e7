#pragma once

#include "quorvant/errors.h"
#include "quorvant/payload.h"
#include "quorvant_solana/preset.h"
#include "trenvik/message.h"

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <vector>

namespace quorvant_solana
{

// Amounts of confidential transfers by the place of their instruction, which only the caller's wallet can decrypt.
using ConfidentialTransferHints = std::map<std::uint32_t, std::uint64_t>;

struct DecodedInstructions {
    std::vector<quorvant::SignablePayloadField> fields; // one for each instruction, in their order
    std::optional<TransactionSummary> summary;          // when one instruction says what the transaction does
    std::optional<quorvant::SignablePayloadField> priority_fee;
};

// The message must have an account.
DecodedInstructions decode_instructions(const trenvik::Message& message, const ConfidentialTransferHints& hints,
                                        const IdlRegistry* idls);

} // namespace quorvant_solana
