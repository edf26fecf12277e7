#pragma once

#include "quorvant/metadata_signing.h"
#include "quorvant/varuvaro.h"
#include "quorvant_near/transaction.h"

#include <optional>

namespace quorvant_near
{

class NearQuorvantConverter
{
public:
    // Keys that may sign token metadata, in place of those that the environment names. If given, only metadata that
    // they have signed is used.
    std::optional<quorvant::SignerAllowlist> token_signers = {};

    // The network where the request's metadata names none.
    quorvant_intents::SettlementNetwork network = quorvant_intents::SettlementNetwork::Mainnet;

    quorvant::Result<quorvant::ConversionResult> to_quorvant_payload(const NearTransaction& transaction,
                                                                     const quorvant::QuorvantOptions& options) const;
};

} // namespace quorvant_near
