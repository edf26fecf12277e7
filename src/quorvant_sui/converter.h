#pragma once

#include "quorvant/varuvaro.h"
#include "quorvant_sui/transaction.h"

namespace quorvant_sui
{

// Shows a transaction: its network, a card for each object that it sends away, one for each call that is known, and its
// gas. A known command that can't be shown or proven has a row that says why. Calls that aren't known (those of the
// framework among them) and publications have no rows; the result lists them as uncovered.
class SuiQuorvantConverter
{
public:
    quorvant::Result<quorvant::ConversionResult> to_quorvant_payload(const SuiTransactionWrapper& wrapper,
                                                                     const quorvant::QuorvantOptions& options) const;
};

static_assert(quorvant::varuvaro::QuorvantConverter<SuiQuorvantConverter, SuiTransactionWrapper>);

} // namespace quorvant_sui
