#pragma once

#include "quorvant/varuvaro.h"
#include "quorvant_sui/transaction.h"

namespace quorvant_sui
{

// Shows a transaction: its network, a card for each object that it sends away, one for each call that is known, and its
// gas. A command that is known but can't be shown, or not proven, has a row that says why. Not covered are calls that
// nobody knows (those of the framework among them) and publications.
class SuiQuorvantConverter
{
public:
    quorvant::Result<quorvant::ConversionResult> to_quorvant_payload(const SuiTransactionWrapper& wrapper,
                                                                     const quorvant::QuorvantOptions& options) const;
};

static_assert(quorvant::varuvaro::QuorvantConverter<SuiQuorvantConverter, SuiTransactionWrapper>);

} // namespace quorvant_sui
