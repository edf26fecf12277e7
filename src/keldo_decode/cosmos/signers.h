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

// The place of an account among a document's signers. It has to sign there in direct mode, and nowhere else.
Result<std::size_t> find_signer(std::span<const base::ByteView> signers, const review::AccountRef& account);

} // namespace keldo_decode::cosmos
