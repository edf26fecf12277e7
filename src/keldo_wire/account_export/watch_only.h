#pragma once

#include "keldo_wire/account_export.h"
#include "keldo_wire/account_export/kind.h"

namespace keldo_wire::account_export
{

// Whether the watch-only body, which the export must have, describes the very account and key of the export.
Result<void> check_watch_only(const AccountExport& account, const AccountKind& kind);

} // namespace keldo_wire::account_export
