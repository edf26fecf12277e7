#pragma once

#include "keldo_cli/failure.h"
#include "keldo_cli/files.h"
#include "keldo_cli/home.h"
#include "keldo_cli/payload/request.h"
#include "keldo_cli/synthetic/scenario.h"
#include "keldo_wire/account_export.h"

#include <optional>
#include <string>
#include <string_view>

// Harmless requests on test chains, to try a phone and this program end to end without money. Each is for an account
// that the user picks and that should hold nothing; nothing is ever broadcast.
namespace keldo_cli::synthetic
{

using keldo_wire::account_export::AccountExport;

// From the catalog, or from a receipt that `receive --out` has saved: exactly one of the two.
Outcome<AccountExport> load_account(const Home& home, const std::optional<std::string>& account_id,
                                    const std::optional<files::Path>& account_file);
Outcome<AccountExport> parse_account_receipt(base::ByteView bytes);

struct Generated {
    const Scenario* scenario;
    AccountExport account;
    payload::Request request;
};
Outcome<Generated> generate(std::string_view scenario_id, const AccountExport& account);

// These return what the command prints, as JSON without white space.

std::string list();

// Writes the request, and what to expect of it, into a new folder.
Outcome<std::string> write_bundle(const Generated& generated, const files::Path& out);

// Puts the request into the inbox.
Outcome<std::string> create(const Home& home, std::string_view scenario_id, const AccountExport& account);

// Checks the phone's answer to a proposal that `create` made.
Outcome<std::string> verify(const Home& home, std::string_view proposal_id);

} // namespace keldo_cli::synthetic
