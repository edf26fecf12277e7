#pragma once

#include "base/hash.h"
#include "base/json.h"
#include "keldo_hypercore/error.h"
#include "keldo_hypercore/signature.h"

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace keldo_hypercore
{

enum class Network : std::uint8_t { Mainnet, Testnet };

// Which signature the phone is asked for: an account's own, to become a multisig; a member's approval; or the leader's,
// who submits the action with the members' approvals.
enum class Role : std::uint8_t { Conversion, Member, Leader };

// The names in JSON, in the order of the values.
std::span<const std::string_view> json_names(Network network);
std::span<const std::string_view> json_names(Role role);

// What a person reads about a request: a label and its value.
using Row = std::pair<std::string, std::string>;

// A multisig account with its members and the number of them that must approve.
struct AccountConfig {
    std::string address;
    std::vector<std::string> authorized_users;
    std::uint32_t threshold = 0;

    Result<void> validate() const;

    bool operator==(const AccountConfig&) const = default;
    static const base::json::Record record;
};

struct SignedResponse {
    std::uint16_t version = 0;
    std::string request_id;
    std::string commitment;
    std::string signer;
    Signature signature;

    static Result<SignedResponse> from_json(std::string_view text);
    std::string to_json() const;

    // Checks the form alone; `Request::verify_response` ties a response to its request.
    Result<void> validate() const;

    bool operator==(const SignedResponse&) const = default;
    static const base::json::Record record;
};

// Asks the phone for one signature over an action of the exchange. Each operation validates the request first.
struct Request {
    std::uint16_t version = 0;
    std::string request_id;
    Network network{};
    Role role{};
    std::string signer;
    std::string path;
    std::optional<AccountConfig> multisig;
    std::optional<std::string> leader;
    base::json::Boxed action;
    std::uint64_t nonce = 0;
    std::optional<std::string> vault_address;
    std::optional<std::uint64_t> expires_after; // milliseconds
    std::vector<Signature> signatures;

    static Result<Request> from_json(std::string_view text);
    std::string to_json() const;

    Result<void> validate() const;

    // The fingerprint of the request's canonical form, which the phone repeats in its response.
    Result<base::Digest> commitment() const;

    // What each member of the multisig signs for this action, and what this request's own signer signs.
    Result<base::Digest> member_digest() const;
    Result<base::Digest> signing_digest() const;

    // Succeeds only for the signer's own signature over exactly this request.
    Result<void> verify_response(const SignedResponse& response) const;

    // The body that submits the action to the exchange with the signer's signature.
    Result<std::string> exchange_json(const Signature& signature) const;

    Result<std::vector<Row>> review_fields() const;

    bool operator==(const Request&) const = default;
    static const base::json::Record record;
};

} // namespace keldo_hypercore
