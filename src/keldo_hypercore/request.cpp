/*
 * Reads, checks and answers signing requests. Text is parsed into a record and validated; after
 * that the digests, the commitment, the response check, the exchange body and the review rows each
 * start by running the full check again and work on the canonical action it returns. Nothing is
 * cached, so a request changed between two calls is judged as it stands. The role decides the
 * path: a conversion stands alone, a member approves for a leader, and a leader needs a quorum of
 * signatures first.
 */
#include "keldo_hypercore/request.h"

#include "base/hex.h"
#include "base/json_record.h"
#include "keldo_hypercore/action.h"
#include "keldo_hypercore/encoding.h"
#include "keldo_hypercore/strict.h"

#include <algorithm>
#include <charconv>

#include <fmt/format.h>

namespace keldo_hypercore
{
namespace
{

namespace json = base::json;
using action::Canonical;

// Indexed by the value of the enum in review_fields, so the order must follow that of Network.
constexpr std::string_view network_names[] = {"mainnet", "testnet"};
constexpr std::string_view role_names[] = {"conversion", "member", "leader"};
// The titles for people, indexed by the value of Role.
constexpr std::string_view role_titles[] = {"Conversion", "Member", "Leader"};

constexpr json::Field account_fields[] = {
    json::field<&AccountConfig::address>("address"),
    json::field<&AccountConfig::authorized_users>("authorized_users"),
    json::field<&AccountConfig::threshold>("threshold"),
};

constexpr json::Field response_fields[] = {
    json::field<&SignedResponse::version>("version"),       json::field<&SignedResponse::request_id>("request_id"),
    json::field<&SignedResponse::commitment>("commitment"), json::field<&SignedResponse::signer>("signer"),
    json::field<&SignedResponse::signature>("signature"),
};

// The commitment hashes the JSON written from these fields, so adding or renaming one changes the
// commitment of requests.
constexpr json::Field request_fields[] = {
    json::field<&Request::version>("version"),
    json::field<&Request::request_id>("request_id"),
    json::field<&Request::network>("network"),
    json::field<&Request::role>("role"),
    json::field<&Request::signer>("signer"),
    json::field<&Request::path>("path"),
    json::field<&Request::multisig>("multisig"),
    json::field<&Request::leader>("leader"),
    json::field<&Request::action>("action"),
    json::field<&Request::nonce>("nonce"),
    json::field<&Request::vault_address>("vault_address"),
    json::field<&Request::expires_after>("expires_after"),
    json::field<&Request::signatures>("signatures", false),
};

// Compares the texts exactly, so an address must be spelled the same on both sides to be found.
bool contains(const std::vector<std::string>& addresses, const std::string& address)
{
    return std::ranges::find(addresses, address) != addresses.end();
}

// Parses strictly, fills the record and validates it, stopping at the first failure. A record is
// thus returned only after its own validate() has passed.
template<class Record>
Result<Record> read(std::string_view text)
{
    auto record = TRY(json::from_value<Record>(TRY(strict::parse(text))));
    TRY(record.validate());
    return record;
}

// Only the last index may vary. "m/44'/60'/0'/0/7" passes, while an index of "07" has a second
// spelling of 7 and "7/1" leaves text after the number.
Result<void> check_path(std::string_view path)
{
    constexpr std::string_view account = "m/44'/60'/0'/0/";
    if (!path.starts_with(account))
        return bad("unsupported signer path");
    const auto index = path.substr(account.size());
    std::uint32_t number = 0;
    const auto [end, fault] = std::from_chars(index.data(), index.data() + index.size(), number);
    // index[0] is read only after a number was parsed, so an empty index never gets that far.
    const bool canonical =
        fault == std::errc{} && end == index.data() + index.size() && (index[0] != '0' || index.size() == 1);
    // Indexes from 0x80000000 on mean hardened keys, which this path doesn't use at its last step.
    if (!canonical || number > 0x7fffffff)
        return bad("invalid path index");
    return {};
}

// At conversion the account is still a plain one, so there can be no multisig, leader or
// signatures yet.
Result<void> check_conversion(const Request& request, const Canonical& canonical)
{
    const bool alone = !request.multisig && !request.leader && request.signatures.empty();
    if (!alone || canonical.action.at("type") != "convertToMultiSigUser")
        return bad("conversion requires original account and conversion action only");
    if (canonical.removes_multisig)
        return bad("initial conversion cannot remove multisig");
    return {};
}

// The signatures must be over the action, each by a different member.
Result<void> check_approvals(const Request& request, const Canonical& canonical)
{
    // The caller must have checked that the multisig is set and valid. For 2 of 3, two or three
    // signatures are accepted.
    const auto& users = request.multisig->authorized_users;
    if (request.signatures.size() < request.multisig->threshold || request.signatures.size() > users.size())
        return bad("insufficient or excessive quorum");
    const auto digest = TRY(encoding::member_digest(request, canonical));
    std::vector<std::string> approved;
    for (const auto& signature : request.signatures) {
        // A signature doesn't name its signer. The address is recovered from the digest, so a
        // signature over anything else yields another address and fails the membership test.
        // Comparing recovered addresses also catches one member signing twice with different
        // signatures.
        auto member = TRY(recover_address(digest, signature));
        if (!contains(users, member) || contains(approved, member))
            return bad("nonmember or duplicate signature");
        approved.push_back(std::move(member));
    }
    return {};
}

// The order matters: the configuration and the leader are tested for presence before they are
// read, and check_approvals relies on both.
Result<void> check_multisig(const Request& request, const Canonical& canonical)
{
    if (!request.multisig)
        return bad("missing multisig configuration");
    TRY(request.multisig->validate());
    if (!request.leader)
        return bad("missing leader");
    TRY(unhex<20>(*request.leader));
    const auto& users = request.multisig->authorized_users;
    if (!contains(users, *request.leader) || !contains(users, request.signer))
        return bad("signer/leader must be direct authorized members");
    // A member only adds an approval, so there is no quorum to check and any signatures in the
    // request are refused.
    if (request.role == Role::Member) {
        if (!request.signatures.empty())
            return bad("member request cannot carry signatures");
        return {};
    }
    // The leader's signature over the envelope is separate from the approvals and doesn't count
    // towards the threshold.
    if (request.signer != *request.leader)
        return bad("leader request must select leader key");
    return check_approvals(request, canonical);
}

// Checks a whole request and returns its canonical action. The functions below get the action only from here, so that
// none of them can use an unchecked one.
Result<Canonical> checked(const Request& request)
{
    // The plain fields come first, so that the action is interpreted and signatures are recovered
    // only for a request whose parts are well formed.
    if (request.version != 1)
        return bad("unsupported request version");
    TRY(request_id(request.request_id));
    TRY(unhex<20>(request.signer));
    TRY(check_path(request.path));
    if (request.nonce == 0)
        return bad("zero nonce");
    if (request.vault_address)
        TRY(unhex<20>(*request.vault_address));
    // Both numbers are compared directly, so they must be in the same unit. An expiry equal to the
    // nonce is refused too.
    if (request.expires_after && *request.expires_after <= request.nonce)
        return bad("expiry must be after nonce");
    auto canonical = TRY(action::canonical(request));
    // The record that members sign for such an action has no field for a vault or an expiry, so
    // their signatures wouldn't cover them.
    if (canonical.user_signed && (request.vault_address || request.expires_after))
        return bad("user-signed actions cannot use outer vault or expires_after");
    TRY(request.role == Role::Conversion ? check_conversion(request, canonical) : check_multisig(request, canonical));
    return canonical;
}

// Identifies the request as a whole, so that a response can name exactly what it answers. The
// canonical action and the normalized signatures replace what was given, so different spellings of
// the same request share one commitment.
Result<base::Digest> commitment_to(const Request& request, const Canonical& canonical)
{
    auto normal = json::write(request);
    normal["action"] = canonical.action;
    for (std::size_t i = 0; i < request.signatures.size(); ++i)
        normal["signatures"][i] = json::write(TRY(request.signatures[i].normalized()));
    // The tag has 26 characters and a zero byte. The length must be given, as a view made from the
    // literal alone would end before the zero.
    constexpr std::string_view tag{"keldo-hypercore-request-v1\0", 27};
    return base::keccak256({base::bytes_of(tag), base::bytes_of(normal.dump())});
}

// A conversion takes the second branch as well: the account signs the record that has no multisig
// fields.
Result<base::Digest> digest_to_sign(const Request& request, const Canonical& canonical)
{
    return request.role == Role::Leader ? encoding::leader_digest(request, canonical)
                                        : encoding::member_digest(request, canonical);
}

} // namespace

// Constant initialization makes the records ready before any code runs, whatever the order in
// which other static objects are built.
constinit const json::Record AccountConfig::record{"AccountConfig", account_fields};
constinit const json::Record SignedResponse::record{"SignedResponse", response_fields};
constinit const json::Record Request::record{"Request", request_fields};

std::span<const std::string_view> json_names(Network)
{
    return network_names;
}

std::span<const std::string_view> json_names(Role)
{
    return role_names;
}

// Allows 1 to 10 users and a threshold from 1 up to their number, so the quorum can always be
// reached.
Result<void> AccountConfig::validate() const
{
    TRY(unhex<20>(address));
    const auto& users = authorized_users;
    if (users.empty() || users.size() > 10 || threshold == 0 || threshold > users.size())
        return bad("invalid signer count or threshold");
    for (auto user = users.begin(); user != users.end(); ++user) {
        TRY(unhex<20>(*user));
        // The search ends before the current user, so it finds only earlier equal ones and not the
        // user itself. The account can't be its own member.
        if (*user == address || std::find(users.begin(), user, *user) != user)
            return bad("duplicate or self-authorized multisig account");
    }
    return {};
}

Result<SignedResponse> SignedResponse::from_json(std::string_view text)
{
    return read<SignedResponse>(text);
}

std::string SignedResponse::to_json() const
{
    return json::write(*this).dump();
}

// Checks the form only. Whether the response belongs to a request is decided by
// Request::verify_response.
Result<void> SignedResponse::validate() const
{
    if (version != 1)
        return bad("unsupported response version");
    TRY(keldo_hypercore::request_id(request_id));
    TRY(unhex<20>(signer));
    TRY(unhex<32>(commitment));
    TRY(recover_address({}, signature)); // any digest shows whether the signature is well formed
    return {};
}

Result<Request> Request::from_json(std::string_view text)
{
    return read<Request>(text);
}

// Writes the request as it stands, without a check and with the action as it was given, not its
// canonical form.
std::string Request::to_json() const
{
    return json::write(*this).dump();
}

// Does the whole check and drops the canonical action. For a leader this includes recovering the
// signatures.
Result<void> Request::validate() const
{
    TRY(checked(*this));
    return {};
}

Result<base::Digest> Request::commitment() const
{
    return commitment_to(*this, TRY(checked(*this)));
}

// For a leader's request this is still the digest that the members signed, not the one the leader
// signs.
Result<base::Digest> Request::member_digest() const
{
    return encoding::member_digest(*this, TRY(checked(*this)));
}

// What the request's own signer has to sign, which depends on the role.
Result<base::Digest> Request::signing_digest() const
{
    return digest_to_sign(*this, TRY(checked(*this)));
}

// Accepts a response only if its ID, signer and commitment match this request and its signature
// was made by that signer. The ID and signer are compared first, as this needs no hashing of the
// request.
Result<void> Request::verify_response(const SignedResponse& response) const
{
    constexpr std::string_view unbound = "response does not bind this request/signer";
    TRY(response.validate());
    if (response.request_id != request_id || response.signer != signer)
        return bad(unbound);
    const auto canonical = TRY(checked(*this));
    // The commitment is compared as text, so the response must spell it just as prefixed_hex does.
    if (response.commitment != base::prefixed_hex(TRY(commitment_to(*this, canonical))))
        return bad(unbound);
    // The ID, signer and commitment could be copied from the request. Only the recovered address
    // shows that the signer's key was used on this digest.
    if (TRY(recover_address(TRY(digest_to_sign(*this, canonical)), response.signature)) != signer)
        return bad("signature signer mismatch");
    return {};
}

// Builds the body to submit. A conversion sends its action as it is, a leader sends it inside the
// envelope, and a member has nothing to submit.
Result<std::string> Request::exchange_json(const Signature& signature) const
{
    auto canonical = TRY(checked(*this));
    if (role == Role::Member)
        return bad("member approval cannot be submitted");
    // Must come before the action is replaced below: for a leader the digest wraps the action in
    // an envelope itself, and would otherwise wrap it twice.
    if (TRY(recover_address(TRY(digest_to_sign(*this, canonical)), signature)) != signer)
        return bad("outer signer mismatch");
    const auto normal = TRY(signature.normalized());
    if (role == Role::Leader)
        canonical.action = TRY(encoding::envelope(*this, canonical));
    const json::Value body{
        {"action", std::move(canonical.action)},      {"nonce", nonce},
        {"signature", json::write(normal)},           {"vaultAddress", json::write(vault_address)},
        {"expiresAfter", json::write(expires_after)},
    };
    return body.dump();
}

// Lists what the signer should see, taken from the checked request. The rows of the request come
// first, then those of the action, then the fixed note on HyperEVM.
Result<std::vector<Row>> Request::review_fields() const
{
    auto canonical = TRY(checked(*this));
    std::vector<Row> rows{
        {"Network", fmt::format("HyperCore {}", network_names[static_cast<std::size_t>(network)])},
        {"Role", std::string(role_titles[static_cast<std::size_t>(role)])},
        {"Signer", signer},
        {"Nonce", fmt::to_string(nonce)},
    };
    // A conversion has no multisig here, so these rows appear for members and leaders only.
    if (multisig) {
        const auto& users = multisig->authorized_users;
        rows.emplace_back("Multisig account", multisig->address);
        rows.emplace_back("Required approvals", fmt::format("{} of {}", multisig->threshold, users.size()));
        // Signers are numbered from 1, in the order of the configuration.
        for (std::size_t i = 0; i < users.size(); ++i)
            rows.emplace_back(fmt::format("Authorized signer {}", i + 1), users[i]);
        rows.emplace_back("Membership evidence", "Pinned setup only. Live state not verified.");
    }
    if (leader)
        rows.emplace_back("Leader", *leader);
    if (vault_address)
        rows.emplace_back("Vault/subaccount", *vault_address);
    // There is always a row on expiry, so that a missing one is stated and not just left out.
    if (expires_after)
        rows.emplace_back("Expires after (ms)", fmt::to_string(*expires_after));
    else
        rows.emplace_back("Protocol expiry", "None. Signature stays valid after this review expires.");
    // Moves the texts out, so the canonical rows must not be read after this.
    std::ranges::move(canonical.rows, std::back_inserter(rows));
    rows.emplace_back("HyperEVM", "Not protected. CoreWriter unsupported.");
    return rows;
}

} // namespace keldo_hypercore
