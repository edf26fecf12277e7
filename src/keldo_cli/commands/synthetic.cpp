/*
 * Passes four subcommands on to the `synthetic` functions and prints their results as JSON lines.
 * Generating and creating first load the account that the arguments name, and stop there if that
 * fails.
 */
#include "keldo_cli/synthetic.h"

#include "keldo_cli/commands/run.h"

namespace keldo_cli::commands
{
namespace
{

Outcome<synthetic::AccountExport> load(const SyntheticAccountArgs& account, const Home& home)
{
    return synthetic::load_account(home, account.account_id, account.account_file);
}

} // namespace

Outcome<void> run(const SyntheticCmd::List&, const Home&)
{
    return print_json(synthetic::list());
}

Outcome<void> run(const SyntheticCmd::Generate& generate, const Home& home)
{
    const auto account = TRY(load(generate.account, home));
    // The bundle is written only after it was generated, and its result printed last.
    return print_json(TRY(synthetic::write_bundle(TRY(synthetic::generate(generate.scenario, account)), generate.out)));
}

Outcome<void> run(const SyntheticCmd::Create& create, const Home& home)
{
    // Unlike the others, this result goes to the error output if the standard one fails.
    return report_done(json_line(TRY(synthetic::create(home, create.scenario, TRY(load(create.account, home))))));
}

Outcome<void> run(const SyntheticCmd::Verify& verify, const Home& home)
{
    return print_json(TRY(synthetic::verify(home, verify.proposal)));
}

} // namespace keldo_cli::commands
