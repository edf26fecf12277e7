#include "keldo_cli/commands/run.h"

namespace keldo_cli::commands
{

Outcome<void> run(const Pair&, const Home&)
{
    return not_built("pairing");
}

} // namespace keldo_cli::commands
