#pragma once

#include "base/bytes.h"
#include "base/hash.h"
#include "keldo_decode/review/rows.h"
#include "keldo_keys/registry.h"
#include "keldo_multisig/registry.h"
#include "keldo_wire/account_export/kind.h"

#include <cstdint>
#include <optional>
#include <string>
#include <variant>
#include <vector>

// What a person can be told about a request before the phone signs it, and what exactly the phone will sign.
namespace keldo_decode::review
{

enum class ChainKind : std::uint8_t { Ethereum, Solana, Sui, Near, Cosmos };

// What an Ethereum request does; other chains' requests have no such class.
enum class ActionKind : std::uint8_t { Transfer, Call, TypedData, Empty, Unclassified };

enum class FlagLevel : std::uint8_t { Warning, Danger };

struct ReviewFlag {
    std::string text;
    FlagLevel level;
};

using keldo_wire::account_export::KeyForm;

// The key that is to sign.
struct KeyRef {
    std::string path;
    KeyForm form;
    std::optional<keldo_keys::registry::DerivationScheme> scheme = {}; // of a vault's key

    std::string text() const { return (scheme ? "pq:" : "") + path; }
};

// What the phone signs, with all that binds its answer to the request.
struct EthereumHash {
    base::Digest hash;
};
struct SolanaMessage {
    base::Bytes message;
    base::ByteArray<32> signer;
    std::uint8_t signer_index; // among the message's required signers
};
struct Sui {
    base::Digest intent_digest;
    base::ByteArray<32> sender;
    base::ByteArray<32> gas_owner;
};
struct NearTransaction {
    base::Bytes public_key; // behind the byte that names its type
    base::Digest hash;
};
struct Nep413 {
    base::Digest hash;
    base::ByteArray<32> public_key;
};
struct Cosmos {
    base::Bytes sign_bytes;
    bool direct; // protobuf; otherwise amino JSON
};
using SignPayload = std::variant<EthereumHash, SolanaMessage, Sui, NearTransaction, Nep413, Cosmos>;

using keldo_multisig::registry::VaultId;

// The account with several owners that a request acts for.
struct MultisigContext {
    std::string address;
    bool is_registered;
};

struct Review {
    ChainKind chain;
    std::string title = {};
    Rows rows = {};
    std::vector<ReviewFlag> flags = {};
    KeyRef key;
    SignPayload sign;
    VaultId vault_id = {};
    ActionKind action = ActionKind::Unclassified;
    std::optional<ChainKind> native_chain = {}; // of a plain payment in a chain's own coin
    std::optional<MultisigContext> multisig = {};
    std::optional<keldo_multisig::registry::MultisigConfig> multisig_config = {}; // of a registered one
    std::optional<std::string> notice = {};

    Completeness completeness() const { return rows.completeness(); }
    base::Digest digest() const;
};

} // namespace keldo_decode::review
