#pragma once

#include "quorvant_solana/presets/rows.h"

#include <cstdint>

// Who may act for a Swig wallet, and how they prove it.
namespace quorvant_solana::presets::swig
{

// The keys of an authority, as far as its type and size are known.
void append_authority(Rows& rows, std::uint16_t type, base::ByteView authority);

// What proves that the authority wants an instruction.
void append_authentication(Rows& rows, base::ByteView payload);

} // namespace quorvant_solana::presets::swig
