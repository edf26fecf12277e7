#pragma once

#include "base/json.h"
#include "keldo_cli/failure.h"
#include "keldo_wire/account_export.h"

// Accounts in the one form in which extensions see them.
namespace keldo_cli::native_host
{

using keldo_wire::account_export::AccountExport;

// Refuses accounts that can't sign for web sites.
Outcome<base::json::Value> public_account(const AccountExport& account);

// The same under the identifier of the catalog; null for an account that is refused.
base::json::Value sync_browser_account(const AccountExport& account);

} // namespace keldo_cli::native_host
