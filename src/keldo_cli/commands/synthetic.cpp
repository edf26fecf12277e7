#include "keldo_cli/synthetic.h"

#include "keldo_cli/commands/run.h"
#include "keldo_cli/console.h"
#include "keldo_cli/text.h"

namespace keldo_cli::commands
{
namespace
{

Outcome<void> print(std::string_view json)
{
    return console::print(text::escape_json(json) + '\n');
}

Outcome<synthetic::AccountExport> load(const SyntheticAccountArgs& account, const Home& home)
{
    return synthetic::load_account(home, account.account_id, account.account_file);
}

} // namespace

Outcome<void> run(const SyntheticCmd::List&, const Home&)
{
    return print(synthetic::list());
}

Outcome<void> run(const SyntheticCmd::Generate& generate, const Home& home)
{
    const auto account = TRY(load(generate.account, home));
    return print(TRY(synthetic::write_bundle(TRY(synthetic::generate(generate.scenario, account)), generate.out)));
}

Outcome<void> run(const SyntheticCmd::Create& create, const Home& home)
{
    return print(TRY(synthetic::create(home, create.scenario, TRY(load(create.account, home)))));
}

Outcome<void> run(const SyntheticCmd::Verify& verify, const Home& home)
{
    return print(TRY(synthetic::verify(home, verify.proposal)));
}

} // namespace keldo_cli::commands
