/*
 * Ties the members of the stored structs to their JSON keys. Each table lists the fields of one
 * struct and is wrapped in the static record that the struct declares, while the status names
 * serve the enum in the same way. The keys are the file format, so changing one affects documents
 * that are already stored.
 */
#include "keldo_cli/hypercore/store/records.h"

#include "base/json_record.h"

namespace keldo_cli::hypercore::store
{
namespace
{

namespace json = base::json;

// Stands in the order of Status, so that a value is the index of its name: Submitted is 3 and
// finds "submitted". A new status needs its name at the same position.
constexpr std::string_view status_names[] = {"collecting", "quorum",    "ready", "submitted",
                                             "rejected",   "uncertain", "stale"};

constexpr json::Field snapshot_fields[] = {
    json::field<&Snapshot::version>("version"),
    json::field<&Snapshot::id>("id"),
    json::field<&Snapshot::title>("title"),
    json::field<&Snapshot::created_at>("createdAt"),
    json::field<&Snapshot::commitment>("commitment"),
    json::field<&Snapshot::native_identity>("nativeIdentity"),
    json::field<&Snapshot::observation_generation>("observationGeneration"),
    json::field<&Snapshot::request>("request"),
};

constexpr json::Field state_fields[] = {
    json::field<&State::approvals>("approvals"),   json::field<&State::leader_response>("leaderResponse"),
    json::field<&State::requests>("requests"),     json::field<&State::status>("status"),
    json::field<&State::submission>("submission"),
};

// The version is written as 1 by default, and Observations::latest refuses any other.
constexpr json::Field observation_fields[] = {
    json::field<&ObservationRecord::version>("version"),
    json::field<&ObservationRecord::address>("address"),
    json::field<&ObservationRecord::generation>("generation"),
    json::field<&ObservationRecord::observation>("observation"),
};

constexpr json::Field reservation_fields[] = {
    json::field<&IdentityReservation::version>("version"),
    json::field<&IdentityReservation::native_identity>("nativeIdentity"),
    json::field<&IdentityReservation::proposal_id>("proposalId"),
};

// Joins the fields of a snapshot and its state, without nativeIdentity and observationGeneration,
// and adds reviewFields. A field that operations should return has to be added here as well as to
// the stored struct.
constexpr json::Field proposal_fields[] = {
    json::field<&Proposal::version>("version"),       json::field<&Proposal::id>("id"),
    json::field<&Proposal::title>("title"),           json::field<&Proposal::created_at>("createdAt"),
    json::field<&Proposal::commitment>("commitment"), json::field<&Proposal::request>("request"),
    json::field<&Proposal::approvals>("approvals"),   json::field<&Proposal::leader_response>("leaderResponse"),
    json::field<&Proposal::requests>("requests"),     json::field<&Proposal::status>("status"),
    json::field<&Proposal::submission>("submission"), json::field<&Proposal::review_fields>("reviewFields"),
};

} // namespace

// With constinit the records are ready before any dynamic initialisation runs, so other static
// objects can use them whatever the order of the source files.
constinit const json::Record Snapshot::record{"Snapshot", snapshot_fields};
constinit const json::Record State::record{"State", state_fields};
constinit const json::Record ObservationRecord::record{"ObservationRecord", observation_fields};
constinit const json::Record IdentityReservation::record{"IdentityReservation", reservation_fields};
constinit const json::Record Proposal::record{"Proposal", proposal_fields};

// The argument only picks the overload for this enum; its value is ignored, and the whole list
// comes back.
std::span<const std::string_view> json_names(Status)
{
    return status_names;
}

} // namespace keldo_cli::hypercore::store
