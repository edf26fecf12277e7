/*
 * Sends a signed proposal to the exchange, and later adds what the exchange knows about it.
 * Submitting first builds the request body, then stores the attempt as uncertain, posts it, and
 * stores the verdict on the reply. Reconciling compares the account's signers or asks for each
 * order, and writes the answers beside the submission without touching the status. Both work on
 * the held proposal and save it themselves.
 */
#include "keldo_cli/hypercore/store/submission.h"

#include "keldo_cli/cancel.h"
#include "keldo_cli/clock.h"
#include "keldo_cli/hypercore/store/documents.h"
#include "keldo_cli/hypercore/store/identity.h"
#include "keldo_cli/hypercore/store/reply.h"
#include "keldo_hypercore/action/new_signers.h"

#include <chrono>

namespace keldo_cli::hypercore::store
{
namespace
{

using base::json::Value;
using Clock = std::chrono::steady_clock;

// Limits when a further question may start; one already under way isn't cut short.
constexpr std::chrono::seconds order_budget{30};

Outcome<void> ensure_not_cancelled()
{
    if (cancelled)
        return refuse("native job cancelled");
    return {};
}

// Finds the request that the leader answered and checks the signature against it before building
// the body. Submit calls this before it changes any state, so a failure here leaves the proposal
// as it was.
Outcome<std::string> exchange_body(const Held& proposal)
{
    const auto& response = proposal.state.leader_response;
    if (!response)
        return refuse("leader signature missing");
    const auto* const request = proposal.find(response->request_id);
    if (request == nullptr)
        return refuse("leader request missing");
    TRY(request->verify_response(*response));
    return TRY(request->exchange_json(response->signature));
}

network::Reply post(Network network, std::string_view body, NetworkClient& client)
{
    // Cancellation is checked once more after the attempt was saved. Marking it as nothing sent
    // lets submit put the ready state back.
    if (const auto wanted = ensure_not_cancelled(); !wanted)
        return std::unexpected(network::Unanswered{wanted.error(), true});
    return client.post_exchange(network, base::bytes_of(body));
}

void record(const network::Reply& reply, const Value& action, State& state)
{
    auto& submission = **state.submission;
    // Without a reply only the error is noted; the status stays Uncertain and the outcome
    // "unknown", as submit set them.
    if (!reply) {
        submission["error"] = reply.error().failure.message();
        return;
    }
    const auto verdict = classify_exchange(*reply, action);
    state.status = verdict.status;
    submission["exchangeResponse"] = *reply;
    submission["outcome"] = verdict.outcome;
    submission["results"] = *verdict.results;
    if (!verdict.error.empty())
        submission["error"] = verdict.error;
}

// Whether the account has the signers now that the action would give it.
Outcome<bool> has_new_signers(const Request& request, const Observation& observation)
{
    const auto& signers = (*request.action).at("signers").get_ref<const std::string&>();
    const auto [users, threshold] = TRY(keldo_hypercore::action::NewSigners::from_json(request, signers));
    std::optional<AccountConfig> proposed;
    // An empty list of users is compared as no configuration at all, the way an observation shows
    // an account without one.
    if (!users.empty())
        proposed = {account_of(request), users, static_cast<std::uint32_t>(threshold)};
    return network::same_membership(proposed, observation.config);
}

Outcome<Value> ask_for_order(const Request& request, const Value& id, NetworkClient& client)
{
    const auto& user = request.vault_address.value_or(account_of(request)); // whose orders they are
    auto reply = TRY(client.post(request.network, "info", {{"type", "orderStatus"}, {"user", user}, {"oid", id}}));
    // A reply that isn't an object, or has no status, gives null here and is refused below. An
    // unknown order is a valid answer and is kept.
    const auto status = reply.is_object() ? reply.value("status", Value()) : Value();
    if (status != "order" && status != "unknownOid")
        return refuse("invalid order status response");
    return reply;
}

// Asks for each order until the time is up or the exchange fails. The answers that came before are kept, and the other
// orders are listed as unanswered.
Outcome<void> ask_for_orders(const Request& request, const Orders& orders, NetworkClient& client, Value& reconciliation)
{
    const auto deadline = Clock::now() + order_budget;
    // Orders without a name can't be asked for, so they count as unanswered from the start.
    auto unanswered = *orders.nameless;
    for (const auto& id : *orders.ids) {
        // Cancelling ends the whole call, so reconcile stores nothing, whereas a failed question
        // below is noted and the answers so far are kept.
        TRY(ensure_not_cancelled());
        // After the first error no further order is asked for. If the second of three fails, the
        // first is kept with its answer, and the second and third are listed as unanswered.
        if (!reconciliation.contains("error")) {
            auto answer = Clock::now() < deadline ? ask_for_order(request, id, client)
                                                  : refuse("order reconciliation time budget exhausted");
            if (answer) {
                reconciliation["orders"].push_back({{"query", id}, {"observation", *std::move(answer)}});
                continue;
            }
            reconciliation["error"] = answer.error().message();
        }
        unanswered.push_back(id);
    }
    if (!unanswered.empty())
        reconciliation["unanswered"] = std::move(unanswered);
    return {};
}

} // namespace

// The status isn't looked at here, so the caller must make sure that the proposal is ready.
Outcome<void> submit(Held& proposal, NetworkClient& client)
{
    auto& state = proposal.state;
    const auto& request = proposal.snapshot.request;
    const auto body = TRY(exchange_body(proposal));
    TRY(ensure_not_cancelled());

    // A full copy, so that the state can go back to what it was if nothing was sent.
    const auto ready = state;
    state.status = Status::Uncertain;
    state.submission = Value{{"attemptedAt", now()}, {"outcome", "unknown"}};
    // Must succeed before the post. If the program dies in between, the file already says
    // Uncertain; if this save fails, nothing is sent.
    TRY(proposal.save());
    const auto reply = post(request.network, body, client);
    // Any other failure may have come after the exchange got the action, so the proposal then
    // stays Uncertain.
    if (!reply && reply.error().nothing_sent) {
        state = ready;
        TRY(proposal.save());
        return std::unexpected(reply.error().failure);
    }
    record(reply, *request.action, state);
    // A failed save isn't returned as a failure, because the action has been posted. The file
    // still holds the uncertain attempt, and the proposal in memory carries the verdict and the
    // save error.
    if (const auto saved = proposal.save(); !saved) {
        auto& submission = **state.submission;
        submission["saveError"] = saved.error().message();
        // Only a failure without a system error is tried again, with the reply left out. Should
        // that fail too, the stored attempt remains.
        if (saved.error().system_error() == 0) { // the reply is too long or too deep to store, but its outcome isn't
            submission.erase("exchangeResponse");
            (void)proposal.save();
        }
    }
    return {};
}

Outcome<void> reconcile(Held& proposal, const Observation& observation, NetworkClient& client)
{
    const auto& request = proposal.snapshot.request;
    auto& submission = proposal.state.submission;
    // Gives the reconciliation a place to stand when no attempt was recorded.
    if (!submission)
        submission = Value{{"outcome", "unknown"}};

    Value reconciliation{
        {"observedAt", observation.observed_at},
        {"source", observation.source},
        {"membership", base::json::write(observation.config)},
    };
    // A submission that got no usable reply has no results, and the orders are then named from the
    // action itself.
    const auto orders = orders_of(*request.action, (**submission).value("results", Value::array()));
    if ((*request.action).at("type") == "convertToMultiSigUser") {
        reconciliation["proposedConfigurationObserved"] = TRY(has_new_signers(request, observation));
        reconciliation["meaning"] = "Current configuration only; not proof of which transaction caused it";
    } else if ((*orders.ids).empty()) {
        reconciliation["meaning"] =
            "The exchange can't be asked whether this action took effect; look at the account's "
            "history before you repeat it";
    }
    // The new reconciliation replaces an earlier one only after this succeeds.
    TRY(ask_for_orders(request, orders, client, reconciliation));
    (**submission)["reconciliation"] = std::move(reconciliation);
    return proposal.save();
}

} // namespace keldo_cli::hypercore::store
