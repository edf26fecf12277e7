#include "keldo_cli/commands/run.h"

namespace keldo_cli::commands
{
namespace
{

constexpr std::size_t max_proposal = 4 << 20;

std::unexpected<Failure> no_inbox()
{
    return not_built("the proposal inbox");
}

} // namespace

Outcome<void> run(const Propose& propose, const Home&)
{
    auto content = TRY(
        read_bounded(propose.request.payload, max_proposal, "proposal input must be a regular file of at most 4 MiB"));
    TRY(propose.request.build_bytes(std::move(content)));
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
