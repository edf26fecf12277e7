#pragma once

#include "quorvant/metadata_signing.h"
#include "quorvant/varuvaro.h"
#include "quorvant_ethereum/registry.h"
#include "quorvant_ethereum/transaction.h"

#include <optional>

namespace quorvant_ethereum
{

// Shows a transaction: its network, recipient, value and fees, then what its input data calls.
class EthereumQuorvantConverter
{
public:
    // With signers, only the ABIs that one of them signed are used. A registry other than the built-in one must outlive
    // the converter.
    static EthereumQuorvantConverter with_policy(std::optional<quorvant::SignerAllowlist> signers,
                                                 const ContractRegistry* registry = nullptr);

    quorvant::Result<quorvant::ConversionResult> to_quorvant_payload(const EthereumTransactionWrapper& wrapper,
                                                                     const quorvant::QuorvantOptions& options) const;

private:
    std::optional<quorvant::SignerAllowlist> signers_;
    const ContractRegistry* registry_ = nullptr;
};

static_assert(quorvant::varuvaro::QuorvantConverter<EthereumQuorvantConverter, EthereumTransactionWrapper>);

quorvant::Result<quorvant::SignablePayload> transaction_to_quorvant(const EthereumTransactionWrapper& wrapper,
                                                                    const quorvant::QuorvantOptions& options);

} // namespace quorvant_ethereum
