#include "keldo_cli/commands/run.h"

namespace keldo_cli::commands
{

Outcome<void> run(const Receive&, const Home&)
{
    return not_built("receiving an account");
}

Outcome<void> run(const SyncAddresses&, const Home&)
{
    return not_built("syncing addresses");
}

} // namespace keldo_cli::commands
