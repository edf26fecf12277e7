/*
 * Plays the phone's part towards a desktop, over a link or through codes. scan() collects the
 * parts of a code until a message is complete, which is either an invitation to keep or a request
 * to answer with codes. talk() runs one conversation: handshake, then the confirmation of a
 * pairing or one request, then the close. After its steps it calls reach(), where a test can make
 * it vanish or fall silent, and the other kinds of misbehaviour are applied just before the bytes
 * go out. A failure anywhere comes back as Trouble and is said by talk().
 */
#include "tests/phone/phone.h"

#include "base/hex.h"
#include "keldo_wire/cbor.h"
#include "keldo_wire/entropy.h"
#include "keldo_wire/qr.h"
#include "tests/phone/sign.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

namespace phone
{

using namespace keldo_wire;

namespace
{

// The exact text that a desktop must send after the handshake before the phone counts as paired
// with it.
constexpr std::string_view confirmation = "keldo/pair-confirmed/v1";

// For the places where a message is due: a close there is orderly for the session but an error for
// the conversation.
Outcome<session::Message> receive_data(Link& link, session::Session& session)
{
    auto incoming = TRY(session.receive(TRY(link.receive())));
    if (std::holds_alternative<session::Closed>(incoming))
        return trouble("the desktop closed the session");
    return std::get<session::Message>(std::move(incoming));
}

cbor::Value refusal(const urtypes::RequestId& id, const Refusal& refused)
{
    // The id ties the refusal to its request. The reason is cut to 256 bytes.
    return cbor::Map{{cbor::Unsigned{1}, cbor::Unsigned{1}},
                     {cbor::Unsigned{2}, cbor::Text("keldo-refusal")},
                     {cbor::Unsigned{4}, base::copy(id)},
                     {cbor::Unsigned{5}, cbor::Unsigned{refused.code}},
                     {cbor::Unsigned{6}, refused.reason.substr(0, 256)}};
}

} // namespace

Outcome<void> Phone::scan(std::string_view code)
{
    auto progress = scanned_.receive(code);
    // A bad part throws away what was collected, so that the next code starts afresh. The error
    // itself is still in progress and is returned below.
    if (!progress)
        scanned_ = {};
    if (!TRY(std::move(progress)).complete)
        return {};
    const auto message = scanned_.into_message();
    // Any type other than an invitation is taken for a request.
    return message->type == qr::UrType::KeldoPair ? accept_invitation(message->body) : show_answer(*message);
}

// The misbehaviour options have no effect here; they concern the link alone. A request that can't
// be answered gives an error and no refusal code.
Outcome<void> Phone::show_answer(const qr::UrMessage& request) const
{
    const auto answered = TRY(answer(request.type, request.body, choice));
    say_(fmt::format("answered: {}: {}", request.type.as_str(), answered.done));
    const auto& [type, body] = answered.message;
    for (const auto& part : TRY(qr::encode_parts(type, body)))
        say_("code: " + part);
    say_("shown: " + std::string(type.as_str()));
    return {};
}

Outcome<void> Phone::accept_invitation(base::ByteView record)
{
    auto fields = TRY(urtypes::Fields::read(record, urtypes::keys(1, 4)));
    if (TRY(fields.required(1, urtypes::unsigned_integer)) != 1)
        return trouble("an invitation of another version");
    const auto fingerprint = TRY(fields.required(2, urtypes::exactly<32>("fingerprint must be 32 bytes")));
    auto name = TRY(fields.required(3, urtypes::text));
    const auto secret = TRY(fields.required(4, urtypes::exactly<32>("secret must be 32 bytes")));
    // Stored only when all the fields have been read, so a faulty invitation leaves the earlier
    // one in place. A good one replaces it.
    invitation_ = Invitation{fingerprint, std::move(name), base::Secret<32>(secret)};
    return {};
}

void Phone::talk(base::Descriptor socket)
{
    // The link lives as long as this call, so a conversation that returns early also gives up its
    // socket.
    Link link(std::move(socket));
    const auto outcome = converse(link);
    if (!outcome)
        say_("ended: " + outcome.error().text);
}

// Both kinds return an error, so that the TRY of the caller leaves the conversation. To fall
// silent, the phone first reads on until the desktop gives up, which keeps the link open
// meanwhile.
Outcome<void> Phone::reach(Step step, Link& link) const
{
    if (misbehaviour_.vanish == step)
        return trouble("vanished, as it was told to");
    if (misbehaviour_.hang != step)
        return {};
    link.wait_for_the_end();
    return trouble("fell silent, as it was told to");
}

Outcome<void> Phone::send(Link& link, base::ByteView message) const
{
    return link.send(message, misbehaviour_.in_pieces);
}

Outcome<void> Phone::converse(Link& link)
{
    TRY(reach(Step::Connect, link));
    auto responder = TRY(Responder::read_m1(key_, TRY(link.receive())));
    TRY(reach(Step::M1, link));
    const auto desktop = responder.initiator().fingerprint();
    const bool pairing = responder.wants_pairing();
    // Checked before m2 is written, so a desktop that the phone doesn't know gets no answer. An
    // invitation counts only for the desktop whose fingerprint it names.
    if (pairing && (!invitation_ || invitation_->fingerprint != desktop))
        return trouble("a pairing without an invitation from this desktop");
    if (!pairing && !paired.contains(desktop))
        return trouble("not paired with this desktop");

    entropy::OsEntropy entropy;
    TRY(send(link, TRY(responder.write_m2(entropy))));
    const auto m3 = TRY(link.receive());
    TRY(reach(Step::M3, link));
    // The secret of the invitation takes part only in a pairing; a known desktop gets a null
    // pointer.
    auto [m4, session, sas] = TRY(responder.read_m3(m3, pairing ? &invitation_->secret : nullptr));
    if (misbehaviour_.wrong_tag)
        m4.back() ^= 1;
    TRY(send(link, m4));
    if (!pairing) {
        // Until here the decoder keeps its small limit, so only a paired desktop that has finished
        // the handshake can make the phone hold a large message.
        link.accept_large_messages();
        return answer_request(link, session);
    }
    say_(fmt::format("words: {}", fmt::join(sas.words(), " ")));
    return finish_pairing(link, session);
}

Outcome<void> Phone::finish_pairing(Link& link, Session& session)
{
    const auto message = TRY(receive_data(link, session));
    TRY(reach(Step::Request, link));
    if (base::text_of(message.plaintext()) != confirmation)
        return trouble("something else where the pairing should be confirmed");
    // Happens only after the confirmation, so a pairing that breaks off earlier leaves the
    // invitation for another try. The entry must be made before the line is said, because saying
    // it saves the list.
    paired[invitation_->fingerprint] = invitation_->name;
    say_(fmt::format("paired: {} {}", base::hex(invitation_->fingerprint), invitation_->name));
    // Last, since the lines above still read from it. An invitation serves for one pairing.
    invitation_.reset();
    return close(link, session);
}

base::Bytes Phone::reply_to(const envelope::Payload& request) const
{
    auto id = request.request_id;
    // Changed before anything is built, so a refusal carries the wrong id as well.
    if (misbehaviour_.other_request)
        id[0] ^= 1;
    const auto refuse = [&](const Refusal& refused) {
        say_(fmt::format("refused: {}: {}", request.ur_type.as_str(), refused.reason));
        return cbor::encode(refusal(id, refused));
    };
    if (misbehaviour_.refuse)
        return refuse(*misbehaviour_.refuse);
    auto answered = answer(request.ur_type, request.body, choice);
    // A request that the phone can't handle is refused with the reason, and the conversation goes
    // on to its proper close.
    if (!answered)
        return refuse({2, answered.error().text});
    say_(fmt::format("answered: {}: {}", request.ur_type.as_str(), answered->done));
    // Only the type is replaced; the body stays that of the real answer.
    const auto type = misbehaviour_.other_type ? qr::UrType(qr::UrType::Bytes) : answered->message.type;
    return envelope::Payload{type, std::move(answered->message.body), id}.encode();
}

Outcome<void> Phone::answer_request(Link& link, Session& session)
{
    const auto message = TRY(receive_data(link, session));
    TRY(reach(Step::Request, link));
    const auto request = TRY(envelope::decode_any(message.plaintext()));
    const auto* const payload = std::get_if<envelope::Payload>(&request);
    // An envelope may also hold a refusal, which makes no sense from the side that asks.
    if (payload == nullptr)
        return trouble("a refusal where a request was due");
    if (misbehaviour_.close_at_once)
        return close(link, session);

    auto frame = TRY(session.seal(reply_to(*payload)));
    // The last byte belongs to the frame's tag, so the desktop can't authenticate it.
    if (misbehaviour_.wrong_frame)
        frame.back() ^= 1;
    TRY(send(link, frame));
    TRY(reach(Step::Answer, link));
    return close(link, session);
}

// With more_data another data frame takes the place of the close. With no_close nothing is sent,
// and that still counts as success, so no "ended" line is printed.
Outcome<void> Phone::close(Link& link, Session& session)
{
    if (misbehaviour_.more_data)
        return send(link, TRY(session.seal(base::bytes_of("more"))));
    if (misbehaviour_.no_close)
        return {};
    TRY(send(link, TRY(session.seal_typed(session::FrameType::Close, {}))));
    // The desktop ends the link first. If the phone dropped the socket with input still unread,
    // TCP could reset the connection and the desktop might lose the last frames.
    link.wait_for_the_end();
    return {};
}

} // namespace phone
