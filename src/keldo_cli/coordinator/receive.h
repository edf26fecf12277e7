#pragma once

#include "keldo_cli/coordinator.h"
#include "keldo_wire/account_export.h"
#include "keldo_wire/account_sync.h"

// Asks a pinned phone to share what its owner chooses there. Each call is one `exchange`.
namespace keldo_cli::coordinator
{

using keldo_wire::account_export::AccountExport;
using keldo_wire::account_sync::SharedAddressSync;

Result<AccountExport> receive_account(const StaticKey& key, const Pinned& phone, Transport& link, Entropy& entropy);

Result<SharedAddressSync> receive_addresses(const StaticKey& key, const Pinned& phone, Transport& link,
                                            Entropy& entropy);

// The same with the names that the phone has for the accounts, if it is new enough to tell them.
Result<SharedAddressSync> receive_addresses_with_metadata(const StaticKey& key, const Pinned& phone, Transport& link,
                                                          Entropy& entropy);

} // namespace keldo_cli::coordinator
