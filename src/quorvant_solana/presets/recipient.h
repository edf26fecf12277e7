#pragma once

#include "quorvant_solana/presets/described.h"

namespace quorvant_solana::presets
{

// Whose account tokens are paid into, as far as its address tells: the sender's own is derived from the sender's
// wallet.
enum class Ownership : std::uint8_t { Own, Other, Unverified };

Ownership ownership(const Described& described, const Account& recipient, const Account* wallet, const Account* mint);

quorvant::AnnotatedPayloadField create_recipient_field(const Account& recipient, Ownership ownership);

} // namespace quorvant_solana::presets
