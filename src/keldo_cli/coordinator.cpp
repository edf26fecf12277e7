/*
 * Holds the computer's side of a conversation with a phone: a handshake of four messages, then
 * sealed frames, then the phone's close. The calls that take a key all run handshake, which gives
 * a Session for a pinned phone and a PendingPairing for a new one. Requests go through ask, which
 * sends one, takes one reply and needs the close before it hands the reply on.
 */
#include "keldo_cli/coordinator.h"

#include "keldo_cli/console.h"
#include "keldo_cli/payload/response.h"
#include "keldo_wire/envelope.h"

#include <variant>

namespace keldo_cli::coordinator
{
namespace
{

using keldo_wire::envelope::Payload;
using keldo_wire::envelope::Refusal;
using keldo_wire::envelope::Reply;
using keldo_wire::handshake::Established;
using keldo_wire::handshake::Initiator;
using keldo_wire::handshake::InitiatorPin;
using keldo_wire::handshake::PendingPairing;
using keldo_wire::handshake::SasCheck;
using keldo_wire::session::Message;

constexpr std::string_view pair_confirmed = "keldo/pair-confirmed/v1";

// Ends the link in good order and returns the error that ended the conversation.
std::unexpected<Error> finish_with(Transport& link, Error error)
{
    (void)link.finish();
    return std::unexpected(std::move(error));
}

// No message means that the link has ended, which is an error while the handshake is incomplete.
// PeerHungUp keeps only a view of `missing`, so it must be a constant text.
Result<base::Bytes> recv_handshake(Transport& link, std::string_view missing)
{
    auto message = TRY(link.recv());
    if (!message)
        return std::unexpected(error::PeerHungUp{missing});
    return *std::move(message);
}

// Each reading step consumes the state before it. Callers take the kind of result that goes with
// their pin out with std::get, which throws on the other kind.
Result<Established> handshake(const StaticKey& key, InitiatorPin pin, Transport& link, Entropy& entropy)
{
    auto await_m2 = TRY(Initiator::start(key, std::move(pin), entropy));
    TRY(link.send(await_m2.m1()));
    const auto m2 = TRY(recv_handshake(link, "before M2 (rate limited, or not expecting this coordinator)"));
    auto await_m4 = TRY(std::move(await_m2).read_m2(m2, entropy));
    TRY(link.send(await_m4.m3()));
    const auto m4 = TRY(recv_handshake(link, "before M4 (it could not authenticate this coordinator)"));
    auto established = TRY(std::move(await_m4).read_m4(m4));
    if (std::holds_alternative<Session>(established))
        link.mark_established();
    return established;
}

// Takes the next frame as the close unless it holds a Message. A link that ends without that frame
// counts as truncated, so a cut connection can't pass for a close.
Result<void> require_peer_close(Session& session, Transport& link)
{
    auto frame = TRY(link.recv());
    if (!frame)
        return finish_with(link, keldo_wire::Error{keldo_wire::Kind::Truncated});
    const auto incoming = TRY(session.receive(*std::move(frame)));
    if (std::holds_alternative<Message>(incoming))
        return finish_with(link, error::Protocol{"Keldo sent more data where its close was expected"});
    (void)link.finish();
    return {};
}

Result<void> send_request(const Payload& request, Session& session, Transport& link)
{
    const auto frame = TRY(session.seal(request.encode()));
    return link.send(frame);
}

Result<Reply> receive_reply(const keldo_wire::envelope::RequestId& request, Session& session, Transport& link)
{
    auto frame = TRY(link.recv());
    if (!frame)
        return std::unexpected(keldo_wire::Error{keldo_wire::Kind::Truncated});
    const auto incoming = TRY(session.receive(*std::move(frame)));
    const auto* const message = std::get_if<Message>(&incoming);
    if (message == nullptr)
        return finish_with(link, error::Protocol{"Keldo closed without a response or refusal"});
    // A refusal decodes as a Reply too and is no error yet; ask turns it into one.
    auto reply = Reply::decode(message->plaintext(), request);
    if (!reply)
        return finish_with(link, reply.error());
    return *std::move(reply);
}

Result<UrMessage> ask(const Payload& request, Session& session, Transport& link)
{
    TRY(send_request(request, session, link));
    auto reply = TRY(receive_reply(request.request_id, session, link));
    // The close comes before the look at the reply, so a refusal also counts only after it, and a
    // link cut behind an answer gives an error instead of that answer.
    TRY(require_peer_close(session, link));
    if (auto* const refusal = std::get_if<Refusal>(&reply))
        return std::unexpected(error::Refused{refusal->code, std::move(refusal->reason)});
    auto& response = std::get<Payload>(reply);
    return UrMessage{response.ur_type, std::move(response.body)};
}

} // namespace

Result<Pinned> pair(const StaticKey& key, PairingInvite& invite, Transport& link, SasPrompt& prompt, Entropy& entropy)
{
    // Taken before the handshake, so a handshake that fails has already used up the invitation.
    const auto secret = TRY(invite.take_secret());
    auto established = TRY(handshake(key, keldo_wire::handshake::NewPairing{secret}, link, entropy));
    auto& pending = std::get<PendingPairing>(established);

    // The check counts positions from 0 and the prompt from 1, so position 0 is asked for as word
    // 1 and position 5 as word 6.
    const auto check = TRY(SasCheck::make(pending.sas(), entropy));
    const auto typed = prompt.ask(check.first_position() + 1, check.second_position() + 1);
    // Only a failed prompt ends here; a missing answer goes on to confirm_typed.
    if (!typed)
        return finish_with(link, typed.error());
    auto confirmed = std::move(pending).confirm_typed(check, *typed);
    if (confirmed)
        prompt.found(confirmed->peer);
    // The prompt hears of a mismatch before the link ends. Its own failure is looked at second, so
    // the mismatch is reported when both occur.
    const auto told = prompt.checked(confirmed ? nullptr : &confirmed.error());
    if (!confirmed)
        return finish_with(link, confirmed.error());
    if (!told)
        return finish_with(link, told.error());

    // Sending isn't checked here: if this doesn't arrive, the phone doesn't close the session, which is checked next.
    const auto confirmation = TRY(confirmed->session.seal(base::bytes_of(pair_confirmed)));
    (void)link.send(confirmation);
    TRY(require_peer_close(confirmed->session, link));
    return Pinned{confirmed->suite, confirmed->peer};
}

Result<Session> reach(const StaticKey& key, const Pinned& phone, Transport& link, Entropy& entropy)
{
    auto established = handshake(key, phone, link, entropy);
    if (!established && established.error().as<error::PeerHungUp>() != nullptr)
        console::notice("If Keldo no longer lists this computer, run `keldo-cli pair` again.\n");
    return std::get<Session>(TRY(std::move(established)));
}

Result<UrMessage> exchange(const StaticKey& key, const Pinned& phone, UrMessage request, Transport& link,
                           Entropy& entropy)
{
    auto session = TRY(reach(key, phone, link, entropy));
    return exchange(session, std::move(request), link, entropy);
}

Result<UrMessage> exchange(Session& session, UrMessage request, Transport& link, Entropy& entropy)
{
    return ask(TRY(Payload::request(request.type, std::move(request.body), entropy)), session, link);
}

Result<payload::Answer> sign(const StaticKey& key, const Pinned& phone, payload::Request request, Transport& link,
                             Entropy& entropy)
{
    // Checked before reach, so a bad request fails without a handshake. The overload that takes a
    // Session leaves this check to its caller.
    TRY(payload::check_request(request));
    auto session = TRY(reach(key, phone, link, entropy));
    return sign(session, std::move(request), link, entropy);
}

Result<payload::Answer> sign(Session& session, payload::Request request, Transport& link, Entropy& entropy)
{
    // The request is still needed after release, because check_response compares the answer with
    // it.
    auto response = TRY(exchange(session, request.release(), link, entropy));
    return payload::check_response(request, std::move(response));
}

} // namespace keldo_cli::coordinator
