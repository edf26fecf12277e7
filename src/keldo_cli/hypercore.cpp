/*
 * Runs one operation on the multi-signer accounts and returns its result as JSON. dispatch reads
 * the operation, sets up a Desk with its own store and HTTP client, and lets std::visit pick the
 * run overload for the operation's type. The handlers pass the values to the store and turn what
 * comes back into JSON, with view for proposals. A phone's answer that comes by frames, by a scan
 * or over Bluetooth goes through take_in, which hands the signature back if it can't be stored.
 * The scan slot belongs to the caller and keeps the frames of an unfinished answer between calls.
 */
#include "keldo_cli/hypercore.h"

#include "base/json_record.h"
#include "keldo_cli/bluetooth.h"
#include "keldo_cli/browser.h"
#include "keldo_cli/clock.h"
#include "keldo_cli/console.h"
#include "keldo_cli/coordinator.h"
#include "keldo_cli/hypercore/operation.h"
#include "keldo_cli/hypercore/store.h"
#include "keldo_cli/identifier.h"
#include "keldo_cli/receive.h"
#include "keldo_cli/text.h"
#include "keldo_wire/entropy.h"
#include "keldo_wire/hypercore.h"

#include <algorithm>

#include <fmt/format.h>

namespace keldo_cli::hypercore
{
namespace
{

namespace json = base::json;
using json::Value;
using keldo_hypercore::Request;
using keldo_hypercore::SignedResponse;
using keldo_wire::qr::UrType;

// Bounds the scan of ReceiveResponse and is also the limit given to the Bluetooth connection of
// BleSign.
constexpr std::chrono::seconds phone_limit{120};

// What operations work with.
struct Desk {
    const Home& home;
    store::Store store;
    network::HttpClient exchange;
    // A reference, because ScanResponse adds one frame per dispatch while the Desk lasts for a
    // single one.
    scan::Slot& answers;
};

// The exchange takes a nonce for some time only, and collecting signatures may take longer.
void warn_of_nonce(std::uint64_t nonce)
{
    // All in milliseconds like the nonce, so the seconds of now() are multiplied. With a life of
    // 48 hours, a nonce that is 43 hours old has 5 hours left, which is within `soon`, and the
    // notice says 300 minutes. One that is 41 hours old has 7 hours left and brings no notice.
    constexpr std::uint64_t hour = 3'600'000, ahead = 24 * hour, soon = 6 * hour;
    const auto time = now() * 1000;
    // This test has to come first: after it the nonce is at most a day ahead, so adding nonce_life
    // can't overflow even for a huge number in the request.
    if (nonce > time + ahead)
        console::notice("the exchange won't take this action yet: its nonce is more than a day ahead\n");
    else if (nonce + network::nonce_life <= time)
        console::notice("the exchange won't take this action any more: its nonce is older than two days\n");
    else if (nonce + network::nonce_life <= time + soon)
        console::notice(fmt::format("the exchange takes this action for {} minutes more, then its nonce is too old\n",
                                    (nonce + network::nonce_life - time) / 60'000));
}

Value view(const store::Proposal& proposal)
{
    // Relies on the order of the Status values: those up to Ready get the check. The notice goes
    // to the console and leaves the JSON as it is.
    if (proposal.status <= store::Status::Ready)
        warn_of_nonce(proposal.request.nonce);
    return json::write(proposal);
}

Outcome<Value> run(const Operation::Discover& asked, Desk& desk)
{
    return json::write(TRY(desk.store.discover(asked.network, asked.address, desk.exchange)));
}

Outcome<Value> run(const Operation::ImportAccount& asked, Desk& desk)
{
    return json::write(TRY(desk.store.import_account(asked.network, asked.config, desk.exchange)));
}

Outcome<Value> run(const Operation::Accounts&, Desk& desk)
{
    auto accounts = json::write(TRY(desk.store.accounts()));
    return Value{{"accounts", std::move(accounts)}};
}

Outcome<Value> run(const Operation::Create& asked, Desk& desk)
{
    const auto request = TRY(Request::from_json(asked.request_json));
    return view(TRY(desk.store.create(request, asked.title, desk.exchange)));
}

Outcome<Value> run(const Operation::List&, Desk& desk)
{
    const auto listing = TRY(desk.store.list());
    // The key "leftOut" is there only when the count isn't zero, so a reader must take its absence
    // as none.
    Value result{{"proposals", json::write(listing.proposals)}};
    if (listing.left_out > 0)
        result["leftOut"] = listing.left_out;
    return result;
}

Outcome<Value> run(const Operation::Show& asked, Desk& desk)
{
    return view(TRY(desk.store.show(asked.id)));
}

Outcome<Value> run(const Operation::Prepare& asked, Desk& desk)
{
    const auto [proposal, request] =
        TRY(desk.store.prepare(asked.id, asked.signer, asked.path, asked.role, desk.exchange));
    // The frames carry the same request as "requestJson", but in CBOR, split into QR parts.
    const auto body = TRY(keldo_wire::hypercore::request_to_cbor(request));
    return Value{
        {"proposal", view(proposal)},
        {"requestJson", request.to_json()},
        {"requestId", request.request_id},
        {"urType", UrType(UrType::KeldoHypercoreRequest).as_str()},
        {"frames", TRY(keldo_wire::qr::encode_parts(UrType::KeldoHypercoreRequest, body))},
    };
}

// The caller already has the response as JSON, so a failed import returns just the error, without
// the fallback of take_in.
Outcome<Value> run(const Operation::ImportResponse& asked, Desk& desk)
{
    const auto response = TRY(SignedResponse::from_json(asked.response_json));
    return view(TRY(desk.store.import_response(asked.id, response, desk.exchange)));
}

// An answer counts only if it decodes and also passes verify_response for this very request;
// either failure is returned as the error.
Outcome<SignedResponse> read_answer(const Request& request, base::ByteView body)
{
    auto response = TRY(keldo_wire::hypercore::response_from_cbor(body));
    TRY(request.verify_response(response));
    return response;
}

bool holds(const store::Proposal& proposal, const SignedResponse& response)
{
    return proposal.leader_response == response ||
           std::ranges::find(proposal.approvals, response) != proposal.approvals.end();
}

// A person has signed, so an answer that can't be stored is given out with the reason: it may still be imported later.
Outcome<Value> take_in(const std::string& id, const SignedResponse& response, Desk& desk)
{
    const auto proposal = desk.store.import_response(id, response, desk.exchange);
    if (proposal)
        return Value{{"proposal", view(*proposal)}};
    // The import can report an error although the store has the response. Then nothing needs to be
    // given out, and the plain error is returned. Otherwise the caller gets the response together
    // with the reason.
    if (const auto stored = desk.store.show(id); stored && holds(*stored, response))
        return std::unexpected(proposal.error());
    return Value{{"responseJson", response.to_json()}, {"unrecorded", proposal.error().line()}};
}

Outcome<Value> run(const Operation::ScanResponse& asked, Desk& desk)
{
    // Looked up before the frame is taken, so a wrong id or request_id fails without touching the
    // slot.
    const auto request = TRY(desk.store.request(asked.id, asked.request_id));
    const auto body = TRY(desk.answers.receive(asked.frame));
    // If the third frame completes an answer, the first two calls return "incomplete" here and the
    // third goes on.
    if (!body)
        return Value{{"status", "incomplete"}};
    // The phone may still have shown an older answer, so the scan goes on.
    const auto response = read_answer(request, *body);
    if (!response)
        return Value{{"status", "incomplete"}, {"error", response.error().message()}};
    Value result{{"status", "complete"}};
    // Adds either "proposal" or "responseJson" with "unrecorded", so "complete" says that the
    // answer was read, not that it was stored.
    result.update(TRY(take_in(asked.id, *response, desk)));
    return result;
}

Outcome<Value> run(const Operation::ReceiveResponse& asked, Desk& desk)
{
    const auto request = TRY(desk.store.request(asked.id, asked.request_id));
    // Returning false keeps the scan going after an answer that doesn't fit the request. The error
    // text may stem from scanned data, so it is neutralized before it reaches the console.
    const auto is_answer = [&](base::ByteView scanned) {
        const auto response = read_answer(request, scanned);
        if (!response)
            console::notice(
                fmt::format("passed over another answer: {}\n", text::neutralize_message(response.error().message())));
        return response.has_value();
    };
    const auto body = TRY(receive::scan(UrType::KeldoHypercoreSignature, phone_limit, is_answer));
    // The scan returns only bytes, so the accepted answer is decoded once more.
    const auto taken = TRY(take_in(asked.id, TRY(read_answer(request, body)), desk));
    // A stored answer yields the bare proposal. Without the key "proposal", the default applies,
    // which is the whole object with the response and the reason.
    return taken.value("proposal", taken);
}

Outcome<Value> run(const Operation::BleSign& asked, Desk& desk)
{
    if (asked.peer.empty() || !text::is_plain(asked.peer, 256))
        return refuse("invalid peer");
    TRY(identifier::validate_device(asked.device));
    // The request and the pairing are loaded before connecting, so a wrong id or an unknown phone
    // fails without waiting for Bluetooth.
    const auto request = TRY(desk.store.request(asked.id, asked.request_id));
    const auto [key, phone] = TRY(desk.home.load_pairing(asked.peer));
    const auto link = TRY(transport::BleCentral::connect(asked.device, phone_limit));
    auto body = TRY(keldo_wire::hypercore::request_to_cbor(request));
    keldo_wire::entropy::OsEntropy entropy;
    auto sent = TRY(payload::validate_request({UrType::KeldoHypercoreRequest, std::move(body)}));
    // The pin holds the suite and identity from the pairing, which the session has to match.
    const auto answer = TRY(coordinator::sign(key, phone.pin(), std::move(sent), *link, entropy));
    const auto taken = TRY(take_in(asked.id, std::get<payload::HyperCore>(answer.content), desk));
    return taken.value("proposal", taken);
}

Outcome<Value> run(const Operation::Submit& asked, Desk& desk)
{
    return view(TRY(desk.store.submit(asked.id, asked.expected_commitment, asked.confirm, desk.exchange)));
}

Outcome<Value> run(const Operation::Reconcile& asked, Desk& desk)
{
    const auto [proposal, observation] = TRY(desk.store.reconcile(asked.id, desk.exchange));
    return Value{{"proposal", view(proposal)}, {"observation", json::write(observation)}};
}

} // namespace

scan::Slot answer_slot()
{
    return scan::Slot(UrType::KeldoHypercoreSignature, "expected HyperCore signature QR");
}

Outcome<Value> dispatch(const Home& home, Value&& operation, scan::Slot& answers)
{
    const auto asked = TRY(read_operation(std::move(operation)));
    // The Desk borrows `home` and `answers`, which must outlive this call.
    Desk desk{home, store::Store(home), {}, answers};
    auto result = TRY(std::visit([&](const auto& what) { return run(what, desk); }, asked));
    // Measures the serialized text; a result of exactly the limit is refused too. The operation
    // has run by then, so this refusal doesn't mean that nothing has changed.
    if (result.dump().size() >= browser::result_limit)
        return refuse("HyperCore result exceeds native message limit");
    return result;
}

} // namespace keldo_cli::hypercore
