/*
 * Opens a proposal's files under locks and hands them out only when they agree with each other,
 * with the hashes computed anew from the request and with the signatures. Callers then change the
 * public state and write it back with save, while the snapshot's file stays as it was created. A
 * change of the account turns the status to Stale, either on opening, by the generation number, or
 * in observe, by asking the exchange. Statuses are compared by order, so the order of the
 * enumerators is part of the rules.
 */
#include "keldo_cli/hypercore/store/held.h"

#include "keldo_cli/hypercore/store/documents.h"
#include "keldo_cli/hypercore/store/identity.h"
#include "keldo_cli/identifier.h"

#include <algorithm>

namespace keldo_cli::hypercore::store
{
namespace
{

using keldo_hypercore::Role;

constexpr std::size_t max_reservation = 4096;

Outcome<Snapshot> load_snapshot(const Folder& folder, const std::string& id)
{
    auto snapshot = TRY(read<Snapshot>(folder, "proposal.json", max_document));
    const auto& request = snapshot.request;
    // Both hashes are computed from the request as it was read, so a change to the request alone
    // shows as a mismatch.
    if (snapshot.version != 1 || snapshot.id != id || snapshot.commitment != TRY(commitment(request)) ||
        snapshot.native_identity != TRY(native_identity(request)))
        return refuse("invalid proposal snapshot");
    if (request.role == Role::Leader || !request.signatures.empty())
        return refuse("invalid proposal template");
    return snapshot;
}

Outcome<void> check_reservation(const Folder& root, const Snapshot& snapshot)
{
    // The reservation has to name this proposal in return, or two proposals could claim one
    // action.
    const auto name = snapshot.native_identity + ".json";
    const auto reservation = TRY(read<IdentityReservation>(root.within("identities"), name, max_reservation));
    if (reservation.version != 1 || reservation.native_identity != snapshot.native_identity ||
        reservation.proposal_id != snapshot.id)
        return refuse("native action reservation mismatch");
    return {};
}

// A request to a phone may differ from the proposal's own only in its identifier, in who has to sign and in which role,
// and in the members' signatures that it carries.
bool asks_for(const Request& frozen, Request request)
{
    // Overwrites in the copy what may differ and compares the rest, so a request with another
    // nonce fails. The signatures can simply be cleared, because load_snapshot accepts no frozen
    // request that has some.
    request.request_id = frozen.request_id;
    request.signer = frozen.signer;
    request.path = frozen.path;
    request.role = frozen.role;
    request.signatures.clear();
    return request == frozen;
}

Outcome<void> check_requests(const Request& frozen, const State& state)
{
    const auto& requests = state.requests;
    const auto approved = [&](const keldo_hypercore::Signature& signature) {
        return std::ranges::find(state.approvals, signature, &SignedResponse::signature) != state.approvals.end();
    };
    for (auto request = requests.begin(); request != requests.end(); ++request) {
        // Searches only the earlier requests. Getting the end of that range, which is the request
        // itself, means that none has the same identifier.
        if (std::ranges::find(requests.begin(), request, request->request_id, &Request::request_id) != request)
            return refuse("duplicate prepared request");
        TRY(request->validate());
        if (!asks_for(frozen, *request))
            return refuse("prepared request differs from immutable action");
        if (request->role == Role::Conversion && request->signer != frozen.signer)
            return refuse("conversion signer changed");
        // A subset is enough: a leader's request made with the approvals of A and B stays valid
        // after C has approved too.
        if (!std::ranges::all_of(request->signatures, approved))
            return refuse("leader approval set changed");
    }
    return {};
}

Outcome<void> check_answers(const Held& proposal)
{
    const auto& [approvals, leader_response, requests, status, submission] = proposal.state;
    for (auto approval = approvals.begin(); approval != approvals.end(); ++approval) {
        if (std::ranges::find(approvals.begin(), approval, approval->signer, &SignedResponse::signer) != approval)
            return refuse("duplicate stored approval");
        const auto* const request = proposal.find(approval->request_id);
        if (request == nullptr || request->role != Role::Member)
            return refuse("approval request missing");
        TRY(request->verify_response(*approval));
    }
    if (!leader_response) {
        // These statuses presuppose the signature of a leader or a conversion. Stale must lie
        // outside the range, because a proposal can become stale before anyone has signed.
        if (status >= Status::Ready && status <= Status::Uncertain)
            return refuse("terminal state missing signature");
        return {};
    }
    const auto* const request = proposal.find(leader_response->request_id);
    if (request == nullptr || request->role == Role::Member)
        return refuse("leader request missing");
    TRY(request->verify_response(*leader_response));
    return {};
}

} // namespace

Outcome<Held> Held::open(const Folder& root, const std::string& id, std::chrono::milliseconds patience)
{
    // The identifier becomes part of a path, so it is checked before anything else.
    TRY(identifier::validate_id(id));
    // The store's lock is taken before the proposal's, and the caller's patience covers only this
    // one.
    auto store_lock = TRY(root.lock("coordination.lock", "HyperCore coordinator is busy", patience));
    const auto proposals = root.within("proposals");
    TRY(proposals.check());
    auto folder = proposals.within(id);
    auto lock = TRY(folder.lock("lock", "HyperCore proposal is busy"));
    folder.sweep();
    Held proposal(std::move(store_lock), std::move(lock), std::move(folder), root);
    TRY(proposal.load(root, id));
    return proposal;
}

Outcome<void> Held::load(const Folder& root, const std::string& id)
{
    snapshot = TRY(load_snapshot(folder_, id));
    TRY(check_reservation(root, snapshot));
    state = TRY(read<State>(folder_, "state.json", max_document));
    // Bounded first, because the checks below compare each entry with the earlier ones.
    if (state.requests.size() > State::max_requests || state.approvals.size() > 10)
        return refuse("invalid collection bounds");
    TRY(check_requests(snapshot.request, state));
    TRY(check_answers(*this));

    const auto& request = snapshot.request;
    const auto latest = TRY(observations_.latest(request.network, account_of(request)));
    // A proposal created at generation 4 becomes stale when the latest is 5, without asking the
    // exchange. One that is beyond Ready keeps its status.
    if (state.status > Status::Ready || latest.generation == snapshot.observation_generation)
        return {};
    state.status = Status::Stale;
    return save();
}

Outcome<void> Held::expect_at_most(Status last, std::string_view refusal) const
{
    if (state.status > last)
        return refuse(refusal);
    return {};
}

Outcome<Observation> Held::observe(NetworkClient& client)
{
    const auto& request = snapshot.request;
    auto observation = TRY(observations_.observe(request.network, account_of(request), client)).observation;
    // The observation is returned even when it has made the proposal stale, so callers that need
    // the same signers must call expect_current too.
    if (state.status <= Status::Ready && !matches_current(request, observation)) {
        state.status = Status::Stale;
        TRY(save());
    }
    return observation;
}

Outcome<void> Held::refresh(NetworkClient& client)
{
    TRY(observe(client));
    return expect_current();
}

Outcome<void> Held::expect_current() const
{
    return expect_at_most(Status::Ready, "HyperCore membership changed. Proposal is stale.");
}

const Request* Held::find(std::string_view request_id) const
{
    // The result points into state.requests and is valid only until a request is added there.
    const auto request = std::ranges::find(state.requests, request_id, &Request::request_id);
    return request == state.requests.end() ? nullptr : &*request;
}

Outcome<void> Held::save(std::size_t room) const
{
    const auto text = base::json::write(state).dump();
    // With a room of 65,536 bytes, a state of 720,896 bytes is still accepted and one byte more is
    // refused.
    if (text.size() + room > max_document)
        return refuse("collection too large");
    // The exchange's reply may be nested too deeply to be read again, which would make the whole proposal unreadable.
    if (const auto read_again = base::json::from_text<State>(text); !read_again)
        return refuse(read_again.error());
    return folder_.write("state.json", base::bytes_of(text), files::Existing::Replace);
}

Outcome<Proposal> Held::view() const
{
    return render(snapshot, state);
}

} // namespace keldo_cli::hypercore::store
