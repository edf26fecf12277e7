#include "keldo_cli/commands/run.h"

namespace keldo_cli::commands
{
namespace
{

std::unexpected<Failure> no_inbox()
{
    return not_built("the proposal inbox");
}

} // namespace

Outcome<void> run(const Propose&, const Home&)
{
    return no_inbox();
}

Outcome<void> run(const ProposalCmd::List&, const Home&)
{
    return no_inbox();
}

Outcome<void> run(const ProposalCmd::Show&, const Home&)
{
    return no_inbox();
}

Outcome<void> run(const ProposalCmd::Reject&, const Home&)
{
    return no_inbox();
}

Outcome<void> run(const ProposalCmd::Archive&, const Home&)
{
    return no_inbox();
}

Outcome<void> run(const ProposalCmd::Sign&, const Home&)
{
    return no_inbox();
}

} // namespace keldo_cli::commands
