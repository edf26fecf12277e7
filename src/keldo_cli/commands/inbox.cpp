/*
 * Runs the proposal commands: a request is checked and stored, then listed, shown, rejected,
 * archived or signed by a phone. The Store keeps the proposals and their states; the functions
 * here prepare its input and print its results as JSON, while warnings go through `notice`. For
 * signing, `run` hands the Store two callbacks into a PhoneRoad, which must be prepared before it
 * can send.
 */
#include "base/json.h"
#include "base/text.h"
#include "keldo_cli/commands/run.h"
#include "keldo_cli/connect.h"
#include "keldo_cli/console.h"
#include "keldo_cli/coordinator.h"
#include "keldo_cli/payload/response.h"
#include "keldo_cli/proposals/store.h"
#include "keldo_cli/text.h"
#include "keldo_wire/entropy.h"

#include <algorithm>

#include <fmt/format.h>
#include <fmt/ranges.h>
#include <nlohmann/json.hpp>

namespace keldo_cli::commands
{
namespace
{

using console::notice;
using proposals::Proposal;
using proposals::Store;

// 4 << 20 is 4,194,304 bytes, the 4 MiB that the error message in the Propose command names;
// change both together.
constexpr std::size_t max_proposal = 4 << 20;

Outcome<void> report(const Proposal& proposal)
{
    return report_done(json_line(proposal.to_json()));
}

// Entries that other users could have changed aren't read. Often nothing but their permissions is wrong, as after
// restoring a backup.
void warn_about_permissions(const proposals::Listing& listing, const Home& home)
{
    const auto closed = std::ranges::count(listing.skipped, true, &proposals::Skipped::is_closed);
    if (closed > 0)
        notice(fmt::format("warning: {} entries have the wrong permissions; `chmod -R u+rwX,go= '{}'` mends them\n",
                           closed, (home.directory() / "proposals").string()));
}

// Names at most 20 entries but counts over the whole list: 25 malformed entries give 20 lines and
// then a total of 25. Closed entries are left out of that total, because warn_about_permissions
// counts them.
void warn_about(const proposals::Listing& listing, const Home& home)
{
    constexpr std::size_t max_named = 20;
    const auto& skipped = listing.skipped;
    for (std::size_t i = 0; i < std::min(skipped.size(), max_named); ++i)
        notice(fmt::format("warning: skipped unreadable inbox entry {}: {}\n", base::quote(skipped[i].name),
                           text::neutralize_message(skipped[i].reason)));
    if (const auto malformed = std::ranges::count(skipped, false, &proposals::Skipped::is_closed); malformed > 0)
        notice(fmt::format("warning: {} unreadable entries; `proposals archive --malformed` moves them aside\n",
                           malformed));
    warn_about_permissions(listing, home);
    if (listing.omitted > 0)
        notice(fmt::format("warning: {} older proposals not shown; `proposals archive --finished` or `proposals "
                           "archive <id>` makes room\n",
                           listing.omitted));
}

// Nobody can tell from here whether the phone signed. There is no warning while another process holds the lock and
// waits for the phone's answer, because it may still come.
void warn_if_uncertain(const Store& store, const std::string& id)
{
    // Taken before the status is read and held until the function returns. Without the lock, or
    // when the proposal can't be shown, nothing is said.
    const auto lock = store.lock(id);
    if (const auto proposal = store.show(id); lock && proposal && proposal->status == proposals::Status::Uncertain)
        notice("This proposal is \"uncertain\": Keldo had it, and no signature came back. Look at the chain before you "
               "propose it again.\n");
}

// Carries a proposal to a paired phone. `prepare` connects and has the phone prove who it is; only then does the
// proposal count as sent.
class PhoneRoad
{
public:
    PhoneRoad(const ProposalCmd::Sign& command, const Home& home) : command_(command), home_(home) {}

    // The pairing is loaded first, so a session that has none fails before a connection is opened.
    // The name is kept for the notice in `send`.
    Outcome<void> prepare()
    {
        auto [key, phone] = TRY(home_.load_pairing(command_.session));
        link_ = TRY(connect(command_.link));
        session_ = TRY(coordinator::reach(key, phone.pin(), *link_, entropy_));
        phone_name_ = std::move(phone.name);
        return {};
    }

    // Needs a successful `prepare` before it: session_ and link_ are empty until then, and both
    // are dereferenced here.
    Outcome<keldo_wire::qr::UrMessage> send(const payload::Request& request)
    {
        notice(fmt::format("Sending approved proposal to {}; review and approve on Keldo.\n",
                           text::neutralize_label(phone_name_)));
        return TRY(coordinator::exchange(*session_, request.message(), *link_, entropy_));
    }

private:
    const ProposalCmd::Sign& command_;
    const Home& home_;
    keldo_wire::entropy::OsEntropy entropy_;
    std::unique_ptr<transport::Transport> link_;
    std::optional<coordinator::Session> session_;
    std::string phone_name_;
};

} // namespace

Outcome<void> run(const Propose& propose, const Home& home)
{
    auto content = TRY(
        read_bounded(propose.request.payload, max_proposal, "proposal input must be a regular file of at most 4 MiB"));
    const auto request = TRY(build_request(propose.request, std::move(content)));
    TRY(payload::check_request(request)); // checked now, because the proposer can mend it, and the approver can't
    return report(TRY(Store(home).create(request, propose.title, propose.note)));
}

Outcome<void> run(const ProposalCmd::List&, const Home& home)
{
    const auto listing = TRY(Store(home).list_report());
    warn_about(listing, home);
    std::vector<std::string> items;
    for (const auto& proposal : listing.proposals)
        items.push_back(proposal.to_json());
    // Each item is already JSON text, so joining them with commas inside brackets makes an array;
    // no proposals gives [].
    return print_json(fmt::format("[{}]", fmt::join(items, ",")));
}

Outcome<void> run(const ProposalCmd::Show& show, const Home& home)
{
    return print_json(TRY(Store(home).show(show.id)).to_json());
}

Outcome<void> run(const ProposalCmd::Reject& reject, const Home& home)
{
    return report(TRY(Store(home).reject(reject.id)));
}

Outcome<void> run(const ProposalCmd::Archive& archive, const Home& home)
{
    const Store store(home);
    std::vector<std::string> archived, quarantined;
    if (archive.id) {
        TRY(store.archive(*archive.id));
        archived.push_back(*archive.id);
    }
    // This replaces the list instead of adding to it, which relies on the rule that an identifier
    // and the flags don't come together.
    if (archive.finished)
        archived = TRY(store.archive_finished());
    if (archive.malformed) {
        quarantined = TRY(store.quarantine_malformed());
        warn_about_permissions(TRY(store.list_report()), home);
    }
    // The nested braces become a JSON object because each pair starts with a string. Both keys
    // appear even when nothing was moved, with [] as their value.
    const base::json::Value result = {{"archived", archived}, {"quarantined", quarantined}};
    return report_done(json_line(result.dump()));
}

Outcome<void> run(const ProposalCmd::Sign& sign, const Home& home)
{
    PhoneRoad phone(sign, home);
    // Both callbacks refer to `phone` on this stack frame, so the road must not be used after
    // `run` returns.
    const proposals::Road road = {
        .prepare = [&](const payload::Request&) { return phone.prepare(); },
        .send = [&](const payload::Request& request) { return phone.send(request); },
    };
    const Store store(home);
    const auto answered = store.sign_with(sign.id, sign.expected_sha256, road);
    if (!answered) {
        warn_if_uncertain(store, sign.id);
        return std::unexpected(answered.error());
    }
    // The answered proposal is printed first, so it is shown even when `unrecorded` is set. That
    // problem then decides the result, ahead of a failed print.
    const auto reported = report(answered->proposal);
    return answered->unrecorded ? unrecorded(*answered->unrecorded) : reported;
}

} // namespace keldo_cli::commands
