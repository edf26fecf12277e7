/*
 * Handles this computer's own identity and the book of paired phones, with one `run` overload for
 * each command record. Home loads and stores; the functions here turn its answers into terminal
 * text. Where a change leaves old trust standing on a phone, a notice follows the report.
 */
#include "base/hex.h"
#include "base/text.h"
#include "keldo_cli/commands/run.h"
#include "keldo_cli/console.h"
#include "keldo_wire/entropy.h"

#include <fmt/format.h>

namespace keldo_cli::commands
{

using console::print;
using home::short_fingerprint;

namespace
{

constexpr std::string_view still_trusted =
    "Keldo still trusts the old identity of this computer: remove it there, too.\n";

} // namespace

Outcome<void> run(const Init& init, const Home& home)
{
    keldo_wire::entropy::OsEntropy entropy;
    // Asked before init_identity runs, so the answer describes the book as it stood under the old
    // identity. A book that can't be loaded counts as empty and doesn't stop the command.
    const bool had_phones = init.force && !home.load_peers().value_or(home::PeerBook()).peers().empty();
    const auto key = TRY(home.init_identity(init.force, entropy));
    // The result is held and returned last, so the notice goes out even when the report fails.
    const auto reported = report_done(
        fmt::format("created {}\nfingerprint: {}\n", home.identity_path().string(), base::hex(key.fingerprint())));
    if (had_phones)
        console::notice(still_trusted);
    return reported;
}

Outcome<void> run(const Identity&, const Home& home)
{
    const auto fingerprint = TRY(home.load_identity()).fingerprint();
    return print(fmt::format("fingerprint: {}\nshort:       {}\nconfig:      {}\n", base::hex(fingerprint),
                             short_fingerprint(fingerprint), home.directory().string()));
}

Outcome<void> run(const Peers&, const Home& home)
{
    const auto book = TRY(home.load_peers());
    if (book.peers().empty())
        return print("no pinned Keldo devices (run `keldo-cli pair`)\n");
    std::string lines;
    // Names are neutralized before they are printed. The suite is padded to four hex digits, so 1
    // prints as 0x0001.
    for (const auto& peer : book.peers())
        lines += fmt::format("{}  {}  suite {:#06x}  paired_at {}\n", base::neutralize(peer.name),
                             peer.fingerprint_hex(), peer.suite, peer.paired_at);
    return print(lines);
}

Outcome<void> run(const ForgetPeer& forget, const Home& home)
{
    const auto peer = TRY(home.forget_peer(forget.peer));
    const auto reported = report_done(
        fmt::format("forgot: {}  {}\n", base::neutralize(peer.name), short_fingerprint(peer.identity.fingerprint())));
    console::notice("That Keldo still trusts this computer: remove it there, too.\n");
    return reported;
}

} // namespace keldo_cli::commands
