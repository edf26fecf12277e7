#pragma once

#include "base/hash.h"
#include "base/json.h"
#include "keldo_hypercore/error.h"

#include <cstdint>
#include <span>
#include <string_view>

#include <nlohmann/json.hpp>

namespace keldo_hypercore
{
struct Request;
}
namespace keldo_hypercore::action
{
struct Canonical;
}

// What the exchange and the phone hash. The order of a tree's keys is part of every hash.
namespace keldo_hypercore::encoding
{

using Node = base::json::Value;

// Appends a tree as MessagePack. Only whole numbers can be written.
Result<void> pack(const Node& node, base::Bytes& out);

// The hash by which the exchange knows an action: its MessagePack form with the request's nonce, vault and expiry.
Result<base::Digest> action_hash(const Node& node, const Request& request);

// EIP-712 typed data, made of the field types that the exchange uses.
enum class Domain : std::uint8_t { Agent, UserSigned };
struct TypedField {
    std::string_view name;
    std::string_view type;
    Node value;
};
Result<base::Digest> typed(std::string_view primary_type, std::span<const TypedField> fields, Domain domain);

// What each member of a multisig signs, or the account itself when it becomes a multisig.
Result<base::Digest> member_digest(const Request& request, const action::Canonical& canonical);

// The action that a leader submits, with the members' signatures, and what the leader signs for it.
Result<Node> envelope(const Request& request, const action::Canonical& canonical);
Result<base::Digest> leader_digest(const Request& request, const action::Canonical& canonical);

} // namespace keldo_hypercore::encoding
