#include "base/log.h"
#include "base/text.h"
#include "keldo_cli/cli.h"
#include "keldo_cli/commands/run.h"
#include "keldo_cli/console.h"

#include <csignal>
#include <cstdlib>
#include <exception>

#include <fcntl.h>
#include <sys/prctl.h>

namespace
{

using namespace keldo_cli;

// A standard stream that is closed would lend its number to the next file that is opened, and output meant for a reader
// would end in that file.
void occupy_standard_streams()
{
    for (int stream = 0; stream <= 2; ++stream)
        if (::fcntl(stream, F_GETFD) == -1)
            (void)::open("/dev/null", O_RDONLY);
}

Outcome<void> run(const Cli& cli)
{
    if (cli.home && cli.home->empty())
        return refuse("--home names no directory");
    const Home home(cli.home ? *cli.home : TRY(home::default_dir()));
    return std::visit([&](const auto& command) { return commands::run(command, home); }, cli.command);
}

void show_event(base::log::Level, std::string_view message)
{
    console::notice("log: " + base::neutralize(message) + "\n");
}

int report(const Failure& failure)
{
    console::notice(failure.report());
    return 1;
}

int show(const Usage& usage)
{
    if (usage.status != 0) {
        console::notice(usage.text);
        return usage.status;
    }
    const auto printed = console::print_prose(usage.text);
    return printed ? 0 : report(printed.error());
}

} // namespace

int main(int count, char** arguments)
{
    occupy_standard_streams();
    // A crash must not leave the identity's key on the disk.
    ::prctl(PR_SET_DUMPABLE, 0);
    // Writing to a phone, a helper or a reader that has gone, or more than a file may hold, is an error like any other.
    std::signal(SIGPIPE, SIG_IGN);
    std::signal(SIGXFSZ, SIG_IGN);
    // The log tells what the visualisers passed over. It is for developers; users see only the command's own words.
    if (std::getenv("KELDO_LOG") != nullptr)
        base::log::set_sink(show_event);
    try {
        const auto cli = parse(std::span(arguments, static_cast<std::size_t>(count)).subspan(count > 0 ? 1 : 0));
        if (!cli)
            return show(cli.error());
        const auto outcome = run(*cli);
        return outcome ? 0 : report(outcome.error());
    } catch (const std::exception& exception) {
        return report(Failure(exception.what()));
    }
}
