/*
 * Derives the hashes by which actions are told apart, reserved and confirmed, and joins a snapshot
 * and its state into the Proposal that callers see. The identities all end in the native_identity
 * with one argument; the other two first change a copy of the request. Their results name files in
 * the store, so hashing other bytes would make stored proposals fail their checks.
 */
#include "keldo_cli/hypercore/store/identity.h"

#include "base/decimal.h"
#include "base/hash.h"
#include "base/hex.h"

#include <nlohmann/json.hpp>

namespace keldo_cli::hypercore::store
{

using keldo_hypercore::Role;

namespace
{

constexpr std::string_view nobody = "0x0000000000000000000000000000000000000000";

} // namespace

const std::string& account_of(const Request& request)
{
    // Refers into the request, which has to outlive the result.
    return request.multisig ? request.multisig->address : request.signer;
}

Outcome<std::string> native_identity(const Request& request)
{
    using namespace std::string_literals;
    const auto network = json_names(request.network)[static_cast<std::size_t>(request.network)];
    // The s suffix keeps the zero bytes inside the literals, which separate the parts that are
    // hashed.
    const auto kind = request.role == Role::Conversion ? "conversion\0"s + request.signer : "multisig\0"s;
    const auto front = "keldo-hypercore-native-action-v1\0"s.append(network) + '\0' + kind;
    const auto digest = TRY(request.member_digest());
    return base::hex(base::keccak256({base::bytes_of(front), digest}));
}

Outcome<std::string> native_identity(const Request& request, const std::string& leader)
{
    auto led = request;
    if (request.multisig) {
        led.multisig->authorized_users = {leader}; // who else is a member makes no difference
        led.multisig->threshold = 1;
        led.leader = led.signer = leader;
    }
    return native_identity(led);
}

Outcome<std::string> lasting_identity(const Request& request)
{
    auto plain = request;
    plain.expires_after.reset();
    // Only an amount given as text is trimmed, so that "1.50" and "1.5" share one identity.
    if (const auto amount = (*plain.action).find("amount"); amount != (*plain.action).end() && amount->is_string())
        *amount = base::trim_zeros(amount->get<std::string>());
    return native_identity(plain, std::string(nobody));
}

Outcome<std::string> commitment(const Request& request)
{
    return base::prefixed_hex(TRY(request.commitment()));
}

bool matches_current(const Request& request, const Observation& observation)
{
    // Without a member list, only a conversion can match.
    return (request.multisig || request.role == Role::Conversion) &&
           network::same_membership(request.multisig, observation.config);
}

Outcome<Proposal> render(const Snapshot& snapshot, const State& state)
{
    // Filled by position, so the order must follow the fields of Proposal; the empty last one is
    // filled below.
    Proposal proposal{
        snapshot.version,    snapshot.id,      snapshot.title,   snapshot.created_at,
        snapshot.commitment, snapshot.request, state.approvals,  state.leader_response,
        state.requests,      state.status,     state.submission, {},
    };
    for (auto& [label, value] : TRY(snapshot.request.review_fields()))
        proposal.review_fields.push_back({std::move(label), std::move(value)});
    return proposal;
}

} // namespace keldo_cli::hypercore::store
