/*
 * Carries HyperCore actions from a proposal through collected signatures to posting and
 * reconciliation, keeping everything in files under the home directory. A new action is frozen in
 * a snapshot, next to which a changing state gathers requests and responses, and reservations
 * named after the action's identity keep it from being proposed twice. Operations on one stored
 * proposal go through Held::open, which locks it and checks its files first. The order is create,
 * then prepare and import_response for the members, the same two for the leader, then submit; a
 * conversion needs a single signature.
 */
#include "keldo_cli/hypercore/store.h"

#include "base/text.h"
#include "keldo_cli/cancel.h"
#include "keldo_cli/clock.h"
#include "keldo_cli/console.h"
#include "keldo_cli/hypercore/store/documents.h"
#include "keldo_cli/hypercore/store/held.h"
#include "keldo_cli/hypercore/store/identity.h"
#include "keldo_cli/hypercore/store/submission.h"
#include "keldo_cli/identifier.h"
#include "keldo_cli/text.h"

#include <algorithm>
#include <set>

#include <fmt/format.h>

namespace keldo_cli::hypercore::store
{
namespace
{

using std::chrono::seconds;

constexpr std::size_t max_proposals = 1000;
constexpr std::size_t max_listing = 786'431;
constexpr std::size_t room_for_answers = 65'536; // of all phones and the exchange

constexpr std::string_view busy = "HyperCore coordinator is busy";

// How long a signature that has come back waits for the store: longer than any other operation holds it.
constexpr seconds lock_patience{90};
// Checked only between attempts, so one slow attempt can outlast it.
constexpr seconds network_patience{3};
constexpr std::chrono::milliseconds network_pause{500};

Outcome<void> check_title(std::string_view title)
{
    if (!text::is_plain(title, 128) || base::trim(title).empty())
        return refuse("invalid proposal title");
    return {};
}

bool is_expired(const Request& request)
{
    // The expiry is in milliseconds and the clock in seconds. An expiry of 5,000 has passed as
    // soon as the clock reads 5, because the exact moment counts as too late.
    return request.expires_after && now() * 1000 >= *request.expires_after;
}

Outcome<void> check_expiry(const Request& request)
{
    if (is_expired(request))
        return refuse("HyperCore protocol expiry passed");
    return {};
}

bool is_uncertain(const Proposal& proposal)
{
    return proposal.status == Status::Uncertain;
}

// Whether nothing more can come of a proposal, and nobody has to look what became of it.
bool is_over(const Proposal& proposal)
{
    // Rests on the order of the enumerators: whatever comes after Ready takes no more signatures,
    // and of these only Uncertain doesn't count as over.
    if (proposal.status > Status::Ready)
        return !is_uncertain(proposal);
    const auto time = now() * 1000, nonce = proposal.request.nonce;
    // Up to Ready, time decides. A nonce that lies ahead of the clock is never too old, so the
    // difference is taken only when it is positive.
    return is_expired(proposal.request) || (nonce < time && time - nonce >= network::nonce_life);
}

// What each role asks of a proposal before its request goes to a phone.
Outcome<void> check_role(const Held& proposal, const std::string& signer, Role role)
{
    const auto& [frozen, state] = std::tie(proposal.snapshot.request, proposal.state);
    if (role == Role::Conversion) {
        if (frozen.role != Role::Conversion || signer != frozen.signer)
            return refuse("conversion must use original account");
    } else if (role == Role::Member) {
        if (frozen.role != Role::Member || state.leader_response)
            return refuse("not a member collection");
        if (std::ranges::find(state.approvals, signer, &SignedResponse::signer) != state.approvals.end())
            return refuse("signer already approved");
    } else {
        // Needs exactly Quorum, so that prepare has enough approvals to copy into the leader's
        // request.
        if (frozen.role != Role::Member || state.status != Status::Quorum)
            return refuse("member quorum required");
        if (frozen.leader != signer)
            return refuse("leader key differs from frozen proposal");
    }
    return {};
}

// Finds the request that the response answers, verifies the response against it and moves the
// status on. Only the state in memory changes; the caller has to save it.
Outcome<void> add_response(Held& proposal, const SignedResponse& response)
{
    auto& state = proposal.state;
    const auto* const request = proposal.find(response.request_id);
    if (request == nullptr)
        return refuse("response has no prepared request");
    TRY(request->verify_response(response));
    // The response of a leader or of a conversion is the last one needed, so the proposal is ready
    // at once.
    if (request->role != Role::Member) {
        state.leader_response = response;
        state.status = Status::Ready;
        return {};
    }
    // Approvals stay sorted by signer, whatever order they arrive in, and prepare copies them in
    // this order. The same search finds a duplicate, which would otherwise count twice towards the
    // threshold.
    const auto place = std::ranges::lower_bound(state.approvals, response.signer, {}, &SignedResponse::signer);
    if (place != state.approvals.end() && place->signer == response.signer)
        return refuse("duplicate member approval");
    state.approvals.insert(place, response);
    // With a threshold of 2, the first approval leaves the status alone and the second makes it
    // Quorum.
    if (state.approvals.size() >= request->multisig->threshold)
        state.status = Status::Quorum;
    return {};
}

} // namespace

// The other folders derive from root_, so it has to stay declared before them in the class.
Store::Store(const Home& home)
    : home_(home),
      root_(home.directory() / "hypercore", proposal_rules),
      proposals_(root_.within("proposals")),
      identities_(root_.within("identities")),
      observations_(root_)
{
}

// Callers must keep the returned descriptor for as long as they work on the store, because the
// lock goes with it.
Outcome<base::Descriptor> Store::create_and_lock() const
{
    TRY(home_.ensure_dir());
    TRY(root_.create());
    TRY(proposals_.create());
    TRY(identities_.create());
    TRY(observations_.create());
    auto lock = TRY(root_.make_lock("coordination.lock", busy));
    // Sweeping waits for the lock, since without it the leftovers might be files that another
    // process is still writing.
    proposals_.sweep();
    identities_.sweep();
    observations_.sweep();
    return lock;
}

Outcome<Observation> Store::discover(Network network, const std::string& address, NetworkClient& client) const
{
    const auto lock = TRY(create_and_lock());
    return TRY(observations_.observe(network, address, client)).observation;
}

Outcome<Observation> Store::import_account(Network network, const AccountConfig& config, NetworkClient& client) const
{
    TRY(config.validate());
    const auto lock = TRY(create_and_lock());
    // What gets imported is the exchange's own answer; the caller's configuration only has to
    // agree with it.
    auto observation = TRY(observations_.observe(network, config.address, client)).observation;
    if (!network::same_membership(observation.config, config))
        return refuse("account configuration differs from coordinator observation");
    TRY(observations_.import(observation));
    return observation;
}

Outcome<std::vector<Observation>> Store::accounts() const
{
    return observations_.imported();
}

Outcome<Proposal> Store::create(const Request& request, const std::string& title, NetworkClient& client) const
{
    TRY(request.validate());
    if (request.role == Role::Leader || !request.signatures.empty())
        return refuse("create requires an unsigned member or conversion request");
    TRY(check_title(title));
    TRY(check_expiry(request));

    // Held from the search for earlier proposals until the new one is stored, so that two
    // processes can't both find the action free.
    const auto lock = TRY(create_and_lock());
    if (TRY(has_action(request)))
        return refuse("this native HyperCore action already has a proposal or durable reservation; do not clone or "
                      "retry it");
    const auto observed = TRY(observations_.observe(request.network, account_of(request), client));
    if (!matches_current(request, observed.observation))
        return refuse("HyperCore membership differs from proposal");

    Snapshot snapshot;
    snapshot.id = TRY(identifier::random_id());
    snapshot.title = title;
    snapshot.created_at = now();
    snapshot.commitment = TRY(commitment(request));
    snapshot.native_identity = TRY(native_identity(request));
    // Held::load compares this number with the latest one and marks the proposal stale when they
    // differ.
    snapshot.observation_generation = observed.generation;
    snapshot.request = request;
    TRY(add(snapshot));
    return render(snapshot, {});
}

// Whether an action was proposed before, under whichever leader.
Outcome<bool> Store::has_action(const Request& request) const
{
    const auto identity = TRY(lasting_identity(request));
    if (TRY(identities_.has(identity + ".json")))
        return true;
    if (!request.multisig)
        return false;
    // Earlier versions reserved an action for its own leader alone, who may have left the account since.
    for (const auto& leader : request.multisig->authorized_users)
        if (TRY(identities_.has(TRY(native_identity(request, leader)) + ".json")))
            return true;
    // Reading the proposals also finds one whose leader is no longer a member. The nonce is
    // compared first, which saves hashing requests that can't match.
    return std::ranges::any_of(TRY(visible_names(proposals_)), [&](const std::string& id) {
        const auto earlier = read<Snapshot>(proposals_.within(id), "proposal.json", max_document);
        return earlier && earlier->request.nonce == request.nonce && lasting_identity(earlier->request) == identity;
    });
}

// The proposal appears at once, and never without the reservations of its action.
Outcome<void> Store::add(const Snapshot& snapshot) const
{
    // A set, because the two can be equal, as for a conversion without an expiry and without an
    // amount to trim. Existing::Keep would then meet its own file on a second write.
    const std::set identities{TRY(lasting_identity(snapshot.request)), snapshot.native_identity};
    const auto frozen = base::json::write(snapshot).dump();
    const auto state = base::json::write(State()).dump();
    const Folder::File documents[] = {
        {"proposal.json", base::bytes_of(frozen)},
        {"state.json", base::bytes_of(state)},
        {"lock", {}},
    };
    // The lambda keeps a failing TRY from leaving add itself, so that the cleanup below still
    // runs. Reservations go first: a process killed in between leaves a reserved action without a
    // proposal, not the reverse.
    const auto added = [&]() -> Outcome<void> {
        for (const auto& identity : identities)
            TRY(write(identities_, identity + ".json", IdentityReservation{1, identity, snapshot.id},
                      files::Existing::Keep));
        return proposals_.add(snapshot.id, documents);
    }();
    // Reservations are given back only when the proposal is known not to be there. If that can't
    // be found out, value_or(true) takes it as present and they stay.
    if (!added && !proposals_.has(snapshot.id).value_or(true))
        for (const auto& identity : identities)
            (void)identities_.remove(identity + ".json");
    return added;
}

Outcome<Proposal> Store::show(const std::string& id) const
{
    // Opening can itself change the proposal: one whose account has a newer observation is saved
    // as stale.
    return TRY(Held::open(root_, id)).view();
}

Outcome<Listing> Store::list() const
{
    Listing listing;
    auto& proposals = listing.proposals;
    std::size_t size = 0;
    const auto size_of = [](const Proposal& proposal) { return base::json::write(proposal).dump().size() + 1; };
    for (const auto& name : TRY(visible_names(proposals_))) {
        proposals.push_back(TRY(show(name)));
        size += size_of(proposals.back());
    }
    std::ranges::stable_sort(proposals, std::greater(), &Proposal::created_at); // the names were in order
    const auto is_too_much = [&] { return proposals.size() > max_proposals || size > max_listing; };
    // Each pass walks from the oldest to the newest and stops once the rest fits; erasing shifts
    // only entries already passed. With 1,002 small proposals, the oldest still open and the next
    // two over, the oldest stays and those two go.
    for (const auto can_go : {is_over, is_uncertain})
        for (auto oldest = proposals.size(); is_too_much() && oldest-- > 0;) {
            if (!can_go(proposals[oldest]))
                continue;
            size -= size_of(proposals[oldest]);
            proposals.erase(proposals.begin() + static_cast<std::ptrdiff_t>(oldest));
            ++listing.left_out;
        }
    // What is left may still need someone, so the list is refused rather than cut further.
    if (proposals.size() > max_proposals)
        return refuse("too many HyperCore proposals");
    if (size > max_listing)
        return refuse("proposal list too large; archive completed proposals");
    return listing;
}

Outcome<Prepared> Store::prepare(const std::string& id, const std::string& signer, const std::string& path, Role role,
                                 NetworkClient& client) const
{
    auto proposal = TRY(Held::open(root_, id));
    auto& state = proposal.state;
    TRY(proposal.expect_at_most(Status::Quorum, "proposal no longer accepts preparations"));
    if (state.requests.size() >= State::max_requests)
        return refuse("too many preparations; create a new proposal");
    TRY(proposal.refresh(client));
    TRY(check_expiry(proposal.snapshot.request));
    TRY(check_role(proposal, signer, role));

    // Starts from the frozen request and changes only the fields that Held lets differ when it
    // checks the stored requests again.
    auto request = proposal.snapshot.request;
    request.request_id = TRY(identifier::random_id());
    request.signer = signer;
    request.path = path;
    request.role = role;
    if (role == Role::Leader)
        for (const auto& approval : state.approvals)
            request.signatures.push_back(approval.signature);
    TRY(request.validate());
    state.requests.push_back(request);
    // Saved before it is handed out, since add_response refuses an answer to a request that it
    // can't find. The room kept free is for storing the answers later.
    TRY(proposal.save(room_for_answers));
    return Prepared{TRY(proposal.view()), std::move(request)};
}

Outcome<Request> Store::request(const std::string& id, const std::string& request_id) const
{
    const auto proposal = TRY(Held::open(root_, id));
    TRY(proposal.expect_at_most(Status::Ready, "proposal is not collecting signatures"));
    const auto* const request = proposal.find(request_id);
    if (request == nullptr)
        return refuse("unknown signing request");
    TRY(check_expiry(*request));
    // Returned as a copy, because the pointer leads into a proposal that is gone when this
    // returns.
    return *request;
}

Outcome<Proposal> Store::import_response(const std::string& id, const SignedResponse& response,
                                         NetworkClient& client) const
{
    auto proposal = TRY(Held::open(root_, id, lock_patience));
    TRY(proposal.expect_at_most(Status::Quorum, "proposal no longer accepts signatures"));
    TRY(check_expiry(proposal.snapshot.request));
    TRY(add_response(proposal, response));
    TRY(proposal.save());

    // A person has signed, and that is safe now. If the exchange can't be reached, the next step asks it again.
    const auto deadline = std::chrono::steady_clock::now() + network_patience;
    auto observed = proposal.observe(client);
    // If each attempt fails at once, about seven fit into the three seconds. The loop also ends
    // when pause returns false.
    while (!observed && std::chrono::steady_clock::now() < deadline && pause(network_pause))
        observed = proposal.observe(client);
    if (!observed)
        console::notice(fmt::format("the signature is stored, but the exchange can't say whether the account's signers "
                                    "are still the same: {}\n",
                                    text::neutralize_message(observed.error().message())));
    // If the exchange couldn't be reached, the status is unchanged and this passes. If it named
    // other signers, this refuses, though the signature stays stored.
    TRY(proposal.expect_current());
    return proposal.view();
}

Outcome<Proposal> Store::submit(const std::string& id, const std::string& confirmed_commitment, bool confirmed,
                                NetworkClient& client) const
{
    if (!confirmed)
        return refuse("explicit submission confirmation required");
    auto proposal = TRY(Held::open(root_, id));
    if (proposal.snapshot.commitment != confirmed_commitment)
        return refuse("proposal commitment changed");
    if (proposal.state.status != Status::Ready)
        return refuse("proposal not ready; submitted/uncertain actions cannot be retried automatically");
    TRY(check_expiry(proposal.snapshot.request));
    // Asked right before posting, so that a change of signers since the last signature stops the
    // action.
    TRY(proposal.refresh(client));
    // The qualified name reaches the function of the namespace, which the member of the same name
    // hides.
    TRY(store::submit(proposal, client));
    return proposal.view();
}

Outcome<Reconciled> Store::reconcile(const std::string& id, NetworkClient& client) const
{
    auto proposal = TRY(Held::open(root_, id));
    auto observation = TRY(proposal.observe(client));
    // Held makes a proposal stale only when it got no further than Ready, so there is no outcome
    // to ask about. The observation just made may have done so.
    if (proposal.state.status > Status::Ready && proposal.state.status != Status::Stale)
        TRY(store::reconcile(proposal, observation, client));
    auto view = TRY(proposal.view());
    return Reconciled{std::move(view), std::move(observation)};
}

} // namespace keldo_cli::hypercore::store
