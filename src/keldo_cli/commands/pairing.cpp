/*
 * Pairs this computer with a phone over an invitation shown as a QR code. The run function first
 * does its local checks, then shows the invitation, waits for Enter, connects and hands the same
 * invitation to the coordinator. The coordinator calls back into StdinPrompt, which asks for the
 * words at the terminal and remembers how far the exchange got. After a failure that memory, with
 * the peer book loaded at the start, picks the advice to print; after a success the phone is
 * pinned and its name printed.
 */
#include "keldo_cli/bluetooth.h"
#include "keldo_cli/commands/run.h"
#include "keldo_cli/connect.h"
#include "keldo_cli/console.h"
#include "keldo_cli/coordinator.h"
#include "keldo_cli/pin.h"
#include "keldo_cli/play.h"
#include "keldo_cli/text.h"
#include "keldo_wire/entropy.h"
#include "keldo_wire/handshake/invite.h"
#include "keldo_wire/qr.h"

#include <algorithm>

#include <fmt/format.h>

namespace keldo_cli::commands
{
namespace
{

using console::notice;
using home::short_fingerprint;
using keldo_wire::handshake::PairingInvite;
using keldo_wire::handshake::SasCheck;
using keldo_wire::identity::PeerIdentity;

class StdinPrompt final : public coordinator::SasPrompt
{
public:
    // Returns a well-formed line, or nothing at the end of input, which the coordinator gets as
    // the person's refusal to answer. A malformed line is asked for again here and never reaches
    // the coordinator, so a typing slip such as a single word doesn't use up the one try.
    Result<std::optional<std::string>> ask(std::size_t first, std::size_t second) override
    {
        asked_ = true;
        notice(fmt::format("\nKeldo now shows six numbered words.\n"
                           "Type words {} and {}, separated by a space. One try: a wrong word\n"
                           "cancels pairing. If Keldo shows no words, press Ctrl-D to cancel.\n",
                           first, second));
        for (;;) {
            notice(fmt::format("words {} and {}: ", first, second));
            auto line = TRY(console::read_line());
            // Kept for `checked`, which must tell wrong words from no words: both arrive there as
            // a failure.
            answered_ = line.has_value();
            if (!line || SasCheck::is_well_formed(*line))
                return line;
            // A blank line only repeats the question, without the hint.
            if (!base::trim(*line).empty())
                notice("Type two of the words Keldo shows. Nothing was checked; try again.\n");
        }
    }

    Result<void> checked(const keldo_wire::Error* failure) override
    {
        // A null failure means that the words matched.
        matched_ = failure == nullptr;
        notice(matched_    ? "Words match. Now confirm the pairing on Keldo.\n"
               : answered_ ? "The words do not match. Pairing cancelled: cancel on Keldo too, and start again with a "
                             "new invitation.\n"
                           : "\nNo words were compared. Pairing cancelled: cancel on Keldo too.\n");
        return {};
    }

    void found(const PeerIdentity& phone) override { phone_ = phone; }

    bool asked() const { return asked_; }
    bool matched() const { return matched_; }
    const std::optional<PeerIdentity>& phone() const { return phone_; }

private:
    std::optional<PeerIdentity> phone_;
    bool asked_ = false;
    bool answered_ = false;
    bool matched_ = false;
};

// Says what to do on both devices after a pairing that failed. An earlier pairing is found by the identity of the phone
// that answered, or by the name given on the command line if none did.
void advise_after(const Error& failure, const StdinPrompt& prompt, const home::PeerBook& book,
                  const std::optional<std::string>& name)
{
    // The book was loaded before this attempt, so a match is an older pairing. Without a phone and
    // without --name, `name` is empty and equals no peer's name, so nothing is found.
    const auto earlier = std::ranges::find_if(book.peers(), [&](const home::Peer& peer) {
        return prompt.phone() ? peer.identity == *prompt.phone() : peer.name == name;
    });
    const bool is_known = earlier != book.peers().end();
    if (is_known)
        notice(fmt::format("The earlier pairing with {} still holds.\n", text::neutralize_label(earlier->name)));
    // At most one of these three hints is printed. Matching words mean that Keldo may already list
    // this computer, hence the advice to remove it there; with an earlier pairing that advice is
    // left out, since the entry may belong to the pairing that still holds.
    if (prompt.matched() && !is_known)
        notice("This computer has not paired with Keldo. If Keldo lists this computer, remove it there; then run "
               "`keldo-cli pair` again.\n");
    else if (!prompt.matched() && failure.as<error::PeerHungUp>() != nullptr)
        notice("Keldo must have scanned the code before you press Enter: run `keldo-cli pair` again for a new "
               "one.\n");
    else if (!prompt.asked() && failure.as<error::Wire>() != nullptr)
        notice("What answered didn't prove that it had scanned this code. Run `keldo-cli pair` again, and let your "
               "Keldo scan the new one.\n");
}

// The phone with this name may be the one that is being paired again. Until it answers, only the person knows.
void check_name(const home::PeerBook& book, const std::string& name)
{
    // Only a warning: pairing the same phone again under its old name is allowed, so the command
    // goes on.
    if (std::ranges::find(book.peers(), name, &home::Peer::name) != book.peers().end())
        notice(fmt::format("{} is paired already. Go on if this is the same Keldo; for another one, press Ctrl-C and "
                           "choose another --name.\n",
                           text::neutralize_label(name)));
}

Outcome<void> show_invitation(const PairingInvite& invite, const Show& show)
{
    // The record fits in a single part, so `play` gets a source that returns the same string and a
    // limit of one frame.
    const auto record = TRY(invite.qr()).to_cbor();
    const auto part = TRY(keldo_wire::qr::encode_single(keldo_wire::qr::UrType::KeldoPair, record));
    return play([&]() -> Outcome<std::string> { return part; }, 1, show, 1);
}

} // namespace

Outcome<void> run(const Pair& pair, const Home& home)
{
    const auto key = TRY(home.load_identity());
    const auto book = TRY(home.load_peers());
    // The link, Bluetooth and the home directory are checked before the invitation appears, so a
    // problem found here doesn't cost the person a scan.
    TRY(check_link(pair.link));
    if (pair.link.ble)
        TRY(transport::BleCentral::check(pair.link.device));
    TRY(check_pinnable(home));

    keldo_wire::entropy::OsEntropy entropy;
    auto invite = TRY(PairingInvite::make(key.public_key(), pair.coordinator_name, entropy));
    TRY(show_invitation(invite, pair.show));
    notice(fmt::format("Scan this with Keldo. This coordinator's fingerprint: {}\n",
                       short_fingerprint(key.fingerprint())));
    if (pair.name)
        check_name(book, *pair.name);
    notice("Press Enter once Keldo has scanned it... ");
    // The end of input counts as Enter: the command still goes on to connect. Only a read that
    // fails stops it.
    if (!TRY(console::read_line()))
        notice("\n"); // Ctrl-D ends no line

    // Connecting waits until after the prompt because Keldo must have scanned the code before this
    // side calls.
    const auto link = TRY(connect(pair.link));
    StdinPrompt prompt;
    const auto phone = coordinator::pair(key, invite, *link, prompt, entropy);
    // No TRY here, because the advice has to be printed before the failure is returned.
    if (!phone) {
        advise_after(phone.error(), prompt, book, pair.name);
        return std::unexpected(Failure(phone.error()));
    }
    // `named` is a separate result: the phone can be pinned although giving it the chosen name
    // failed. The peer is therefore printed first, and the naming failure is returned last.
    auto [peer, named] = TRY(pin(home, key, *phone, pair.name));
    TRY(console::print(fmt::format("paired: {}  {}\n", text::neutralize_label(peer.name),
                                   short_fingerprint(peer.identity.fingerprint()))));
    return during("this Keldo is paired, but not under the name that you chose", std::move(named));
}

} // namespace keldo_cli::commands
