#pragma once

#include "keldo_wire/account_export.h"
#include "tests/phone/link.h"

#include <vector>

namespace phone
{

using keldo_wire::account_export::AccountExport;

// What the person chooses to tell when the desktop asks for an account.
struct Choice {
    std::string chain = "bitcoin";
    bool watch_only = true;
};

Outcome<AccountExport> account(const Choice& choice);

// The first address of every chain.
std::vector<AccountExport> addresses();

} // namespace phone
