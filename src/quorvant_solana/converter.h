#pragma once

#include "quorvant/varuvaro.h"
#include "quorvant_solana/transaction.h"

namespace quorvant_solana
{

// Shows a transaction: the network, what it moves, a field for each instruction, and the accounts that it names.
class SolanaQuorvantConverter
{
public:
    quorvant::Result<quorvant::ConversionResult> to_quorvant_payload(const SolanaTransactionWrapper& wrapper,
                                                                     const quorvant::QuorvantOptions& options) const;
};

static_assert(quorvant::varuvaro::QuorvantConverter<SolanaQuorvantConverter, SolanaTransactionWrapper>);

} // namespace quorvant_solana
