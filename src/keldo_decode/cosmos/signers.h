#pragma once

#include "keldo_decode/cosmos/proto.h"
#include "keldo_decode/error.h"
#include "keldo_decode/review/flow.h"

#include <span>
#include <string_view>

// Who signs a document in protocol buffers, with which keys, and how.
namespace keldo_decode::cosmos
{

extern const proto::Table signer_info;

void show_signer(const proto::Record& signer, std::string_view prefix, review::Rows& rows);

// An account has to be among a document's signers once, and sign there in direct mode.
Result<void> check_signer(std::span<const base::ByteView> signers, const review::AccountRef& account);

} // namespace keldo_decode::cosmos
