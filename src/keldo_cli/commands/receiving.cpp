#include "keldo_cli/bluetooth.h"
#include "keldo_cli/commands/run.h"
#include "keldo_cli/console.h"
#include "keldo_cli/coordinator/receive.h"
#include "keldo_cli/receive.h"
#include "keldo_wire/entropy.h"

#include <fmt/format.h>

namespace keldo_cli::commands
{
namespace
{

// The ways in which one kind of record gets here.
template<class Record>
struct Ways {
    Result<Record> (*ask_phone)(const home::StaticKey&, const coordinator::Pinned&, transport::Transport&,
                                home::Entropy&);
    std::string_view advice; // while the phone waits for its owner
    Result<Record> (*from_file)(const Path& frames, receive::Seconds limit);
    Result<Record> (*from_camera)(receive::Seconds limit);
};

constexpr Ways<receive::AccountExport> account = {
    coordinator::receive_account,
    "Choose an account and approve sharing on the paired Keldo.\n",
    receive::from_file,
    receive::from_camera,
};

constexpr Ways<receive::SharedAddressSync> addresses = {
    coordinator::receive_addresses,
    "Choose addresses and approve syncing on the paired Keldo.\n",
    receive::addresses_from_file,
    receive::addresses_from_camera,
};

template<class Record>
Outcome<Record> ask_phone(const Ways<Record>& ways, const ReceiveSource& source, const Home& home)
{
    const auto key = TRY(home.load_identity());
    const auto book = TRY(home.load_peers());
    if (!source.peer)
        return std::unexpected(Failure("--ble requires --peer"));
    const auto phone = TRY(book.find(*source.peer));
    const auto link = TRY(transport::BleCentral::connect(source.device, std::chrono::seconds(source.timeout)));
    console::notice(ways.advice);
    keldo_wire::entropy::OsEntropy entropy;
    return TRY(ways.ask_phone(key, {phone.suite, phone.identity}, *link, entropy));
}

template<class Record>
Outcome<Record> receive_by(const Ways<Record>& ways, const ReceiveSource& source, const Home& home)
{
    const receive::Seconds limit(source.timeout);
    if (source.ble)
        return ask_phone(ways, source, home);
    if (source.frames)
        return during(fmt::format("reading {}", source.frames->string()), ways.from_file(*source.frames, limit));
    return TRY(ways.from_camera(limit));
}

} // namespace

Outcome<void> run(const Receive& command, const Home& home)
{
    if (command.out)
        TRY(check_out(*command.out, files::Existing::Keep));
    const auto received = TRY(receive_by(account, command.source, home));
    const auto json = TRY(receive::json(received, command.source.ble ? "bluetooth_paired" : "qr_unauthenticated"));
    // What the phone's owner approved is shown even if it can't be saved, and if need be where errors are.
    const auto saved =
        command.out ? save_out(*command.out, base::bytes_of(json), files::Existing::Keep) : Outcome<void>();
    const auto printed = console::print(json);
    if (!printed && !(command.out && saved))
        console::notice(json);
    return saved ? printed : saved;
}

Outcome<void> run(const SyncAddresses& command, const Home& home)
{
    const auto received = TRY(receive_by(addresses, command.source, home));
    return std::unexpected(
        Failure(fmt::format("received and checked {} addresses, but this build has no address catalog "
                            "yet to store them in; nothing was changed",
                            received.entries().size())));
}

} // namespace keldo_cli::commands
