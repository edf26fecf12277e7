#pragma once

#include "base/descriptor.h"
#include "keldo_wire/envelope.h"
#include "keldo_wire/identity.h"
#include "keldo_wire/qr.h"
#include "keldo_wire/urtypes/pair.h"
#include "tests/phone/accounts.h"
#include "tests/phone/link.h"
#include "tests/phone/responder.h"

#include <functional>
#include <map>
#include <optional>
#include <string>
#include <string_view>

// A phone for tests. It speaks the whole protocol, approves everything and signs with the keys of a published test
// mnemonic, so it must never hold money.
namespace phone
{

// What the phone has just done when it may vanish or fall silent.
enum class Step { Connect, M1, M3, Request, Answer };

struct Refusal {
    std::uint64_t code;
    std::string reason;
};

struct Misbehaviour {
    bool wrong_tag = false;           // M4 proves nothing
    bool wrong_frame = false;         // the answer's frame doesn't decrypt
    bool other_request = false;       // the answer is for another request
    bool other_type = false;          // the answer is a record of another type
    bool more_data = false;           // another data frame where the close is due
    bool close_at_once = false;       // a close where the answer is due
    bool no_close = false;            // the link ends without one
    bool in_pieces = false;           // messages arrive cut at unlikely places
    std::optional<Step> vanish, hang; // ends the link after that step, or leaves it open without another word
    std::optional<Refusal> refuse;    // the person says no to every request
};

class Phone
{
public:
    // Is told line by line what happens, in the words that the program test-phone prints.
    using Say = std::function<void(const std::string& line)>;

    Phone(keldo_wire::identity::StaticKey key, Say say, Misbehaviour misbehaviour = {})
        : key_(std::move(key)), say_(std::move(say)), misbehaviour_(std::move(misbehaviour))
    {
    }

    // Takes the text of a code: of an invitation, which the next new pairing uses up, or of a request, whose answer is
    // shown as codes in turn.
    Outcome<void> scan(std::string_view code);

    // The desktops that it is paired with, by fingerprint, with the names that they gave themselves.
    std::map<keldo_wire::identity::Fingerprint, std::string> paired;

    Choice choice;

    // One conversation, to its end.
    void talk(base::Descriptor socket);

private:
    struct Invitation {
        keldo_wire::identity::Fingerprint fingerprint;
        std::string name;
        base::Secret<32> secret;
    };
    using Session = keldo_wire::session::Session;

    Outcome<void> accept_invitation(base::ByteView record);
    Outcome<void> show_answer(const keldo_wire::qr::UrMessage& request) const;
    Outcome<void> converse(Link& link);
    Outcome<void> finish_pairing(Link& link, Session& session);
    Outcome<void> answer_request(Link& link, Session& session);
    Outcome<void> close(Link& link, Session& session);
    Outcome<void> reach(Step step, Link& link) const;
    Outcome<void> send(Link& link, base::ByteView message) const;
    base::Bytes reply_to(const keldo_wire::envelope::Payload& request) const;

    keldo_wire::identity::StaticKey key_;
    Say say_;
    Misbehaviour misbehaviour_;
    std::optional<Invitation> invitation_;
    keldo_wire::qr::UrDecoder scanned_;
};

} // namespace phone
