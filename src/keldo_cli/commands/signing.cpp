#include "keldo_cli/commands/run.h"

namespace keldo_cli::commands
{

Outcome<void> run(const Sign&, const Home&)
{
    return not_built("signing");
}

Outcome<void> run(const QrCmd::Send&, const Home&)
{
    return not_built("sending by QR code");
}

Outcome<void> run(const QrCmd::Receive&, const Home&)
{
    return not_built("receiving by QR code");
}

} // namespace keldo_cli::commands
