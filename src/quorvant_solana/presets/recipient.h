#pragma once

#include "quorvant_solana/presets/described.h"

namespace quorvant_solana::presets
{

// Whether an account is the wallet's associated token account for a mint, whose address is derived from both.
bool is_derived(const Account* account, const Account* wallet, const Account* mint);

// Whose account tokens are paid into, as far as its address tells.
enum class Ownership : std::uint8_t { Own, Other, Unverified };

Ownership ownership(const Described& described, const Account& recipient, const Account* wallet, const Account* mint);

quorvant::AnnotatedPayloadField create_recipient_field(const Account& recipient, Ownership ownership);

} // namespace quorvant_solana::presets
