#pragma once

#include "base/json.h"
#include "keldo_cli/hypercore/network.h"
#include "keldo_hypercore/request.h"

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

// What the store keeps in its files, each as one JSON document.
namespace keldo_cli::hypercore::store
{

using keldo_hypercore::Request;
using keldo_hypercore::SignedResponse;
using network::Observation;

// Where a proposal stands. Operations compare these: up to Quorum it takes signatures, and nothing leads out of the
// last four.
enum class Status : std::uint8_t { Collecting, Quorum, Ready, Submitted, Rejected, Uncertain, Stale };
std::span<const std::string_view> json_names(Status status);

// The part of a proposal that never changes.
struct Snapshot {
    std::uint8_t version = 1;
    std::string id;
    std::string title;
    std::uint64_t created_at = 0; // seconds since 1970
    std::string commitment;
    std::string native_identity;
    std::uint64_t observation_generation = 0;
    Request request;

    static const base::json::Record record;
};

// The part of a proposal that changes.
struct State {
    static constexpr std::size_t max_requests = 32;

    std::vector<SignedResponse> approvals; // by signer
    std::optional<SignedResponse> leader_response;
    std::vector<Request> requests; // that went to phones
    Status status = Status::Collecting;
    std::optional<base::json::Boxed> submission;

    static const base::json::Record record;
};

// Who may sign for an account, as the exchange said when it was last asked. The generation counts the changes.
struct ObservationRecord {
    std::uint8_t version = 1;
    std::string address;
    std::uint64_t generation = 0;
    Observation observation;

    static const base::json::Record record;
};

// Keeps an action of the exchange for one proposal, for ever.
struct IdentityReservation {
    std::uint8_t version = 1;
    std::string native_identity;
    std::string proposal_id;

    static const base::json::Record record;
};

// A proposal as operations return it.
struct Proposal {
    std::uint8_t version = 1;
    std::string id;
    std::string title;
    std::uint64_t created_at = 0;
    std::string commitment;
    Request request;
    std::vector<SignedResponse> approvals;
    std::optional<SignedResponse> leader_response;
    std::vector<Request> requests;
    Status status = Status::Collecting;
    std::optional<base::json::Boxed> submission;
    std::vector<std::vector<std::string>> review_fields; // each a label and its value

    static const base::json::Record record;
};

} // namespace keldo_cli::hypercore::store
