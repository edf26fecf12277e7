#pragma once

#include "trenvik/message.h"

namespace trenvik
{

// The transaction that a Squads multisig keeps for its vault, as a message of version 0 without a block's hash. The
// bytes must end with it.
Result<Message> read_vault_message(base::ByteView bytes);

} // namespace trenvik
