/*
 * Receives accounts and shared addresses from a phone, over Bluetooth from a paired one or as
 * codes read by the camera or from a file. Both commands first check where the result will go,
 * then call `receive_by`, and let the presence of a phone in its answer decide how the source is
 * recorded. An account is checked against its address and printed or saved, while addresses are
 * merged into the account store.
 */
#include "base/text.h"
#include "keldo_cli/account_sync.h"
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

using keldo_wire::account_export::AccountExport;
using keldo_wire::account_export::ExportRequest;
using keldo_wire::account_sync::AddressSyncRequest;
using keldo_wire::account_sync::SharedAddressSync;

// A record together with its origin. An empty `phone` is what later marks the data as
// unauthenticated.
template<class Record>
struct Received {
    Record record;
    std::optional<home::Peer> phone; // none for codes: nobody knows whose they are
};

// Gets a record from the phone, either as codes that its owner shows, or over Bluetooth in answer to a request.
template<class Record, class Request>
Outcome<Received<Record>> receive_by(const ReceiveSource& source, std::string_view advice, const Home& home)
{
    const receive::Seconds limit(source.timeout);
    // The sources are tried in this order: camera, file, then Bluetooth. Only Bluetooth needs a
    // pairing, so --peer is demanded after the other two have returned.
    if (source.qr) {
        auto record = TRY(receive::from_camera<Record>(limit));
        return Received<Record>{std::move(record), std::nullopt};
    }
    if (source.frames) {
        auto record = TRY(during(fmt::format("reading {}", source.frames->string()),
                                 receive::from_file<Record>(*source.frames, limit)));
        return Received<Record>{std::move(record), std::nullopt};
    }
    if (!source.peer)
        return refuse("--ble requires --peer");
    auto [key, phone] = TRY(home.load_pairing(*source.peer));
    const auto link = TRY(transport::BleCentral::connect(source.device, std::chrono::seconds(source.timeout)));
    // The advice waits for the connection, so nobody is told to approve something on a phone that
    // wasn't reached.
    console::notice(advice);
    keldo_wire::entropy::OsEntropy entropy;
    auto record = TRY(coordinator::receive<Request>(key, phone.pin(), *link, entropy));
    return Received<Record>{std::move(record), std::move(phone)};
}

// Ethereum's addresses are the same in capitals and small letters.
Outcome<void> check_address(const AccountExport& account)
{
    // For Ethereum, an address that differs only in case passes here: 0xAB and 0xab both become
    // 0xab. A real difference, or another chain, goes on to `verify_receiving`, which decides.
    const auto address = TRY(account_sync::receiving_address(account));
    if (account.chain == "ethereum" && base::lowercase(address) == base::lowercase(account.value))
        return {};
    return account_sync::verify_receiving(account);
}

} // namespace

Outcome<void> run(const Receive& command, const Home& home)
{
    // Done before the phone is asked, so that an approval isn't spent on a file that exists
    // already.
    if (command.out)
        TRY(check_out(*command.out, files::Existing::Keep));
    const auto [account, phone] = TRY(receive_by<AccountExport, ExportRequest>(
        command.source, "Choose an account and approve sharing on the paired Keldo.\n", home));
    TRY(check_address(account));
    const auto json = TRY(receive::json(account, phone ? "bluetooth_paired" : "qr_unauthenticated"));
    // What the phone's owner approved is shown even if it can't be saved, on the error output if the standard one
    // fails.
    const auto saved =
        command.out ? save_out(*command.out, base::bytes_of(json), files::Existing::Keep) : Outcome<void>();
    // Printed even when it was saved. The error output is used only if printing failed and no file
    // holds the JSON. A failed save is returned ahead of a failed print; without --out, `saved`
    // counts as a success and the print result is returned.
    const auto printed = console::print(json);
    if (!printed && !(command.out && saved))
        console::notice(json);
    return saved ? printed : saved;
}

Outcome<void> run(const SyncAddresses& command, const Home& home)
{
    const account_sync::AccountStore store(home);
    // Checks the store before anybody approves anything on the phone.
    TRY(store.check());
    const auto [sync, phone] = TRY(receive_by<SharedAddressSync, AddressSyncRequest>(
        command.source, "Choose addresses and approve syncing on the paired Keldo.\n", home));
    // The store learns the phone's fingerprint for Bluetooth, and for codes only that they were
    // codes.
    const auto source = phone ? account_sync::ImportSource(account_sync::Bluetooth{phone->fingerprint_hex()})
                              : account_sync::ImportSource(account_sync::Qr());
    const auto receipt = TRY(store.merge_shared(sync, source));
    return report_done(json_line(receipt.to_json()));
}

} // namespace keldo_cli::commands
