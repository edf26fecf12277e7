#pragma once

#include "keldo_cli/cli.h"
#include "keldo_cli/failure.h"
#include "keldo_cli/transport.h"

#include <memory>

namespace keldo_cli
{

// Refuses options that name no link, before anything is asked of the user or the phone.
Outcome<void> check_link(const Link& link);

// Opens the link that a command's options name.
Outcome<std::unique_ptr<transport::Transport>> connect(const Link& link);

} // namespace keldo_cli
