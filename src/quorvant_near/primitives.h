/*
 * Describes NEAR transactions and their byte form in borsh. Plain types list their members in the
 * order in which they are encoded, while types with rules of their own have read and write
 * functions. A variant is encoded as the position of its alternative and then its content, so the
 * order of members and alternatives is part of the format and can't be changed freely. A
 * SignedTransaction holds a Transaction, which holds a Header and a list of Actions; a delegate
 * action holds such a list in turn.
 */
#pragma once

#include "base/box.h"
#include "base/bytes.h"
#include "base/packed.h"
#include "quorvant_intents/account.h"

#include <cstdint>
#include <optional>
#include <string>
#include <tuple>
#include <utility>
#include <variant>
#include <vector>

// NEAR transactions as the chain writes them.
namespace quorvant_near::primitives
{

using base::packed::Reader;
using base::packed::Writer;
template<class T>
using Result = base::packed::Result<T>;

// Reading refuses text that the base type can't parse, so an id that was read is a valid name.
struct AccountId : quorvant_intents::AccountId {
    static Result<AccountId> read(Reader& reader);
    void write(Writer& writer) const;
};

struct PublicKey {
    // These numbers are the ones in the encoded bytes and also index the table of sizes in
    // primitives.cpp. A new kind goes at the end, together with a row there.
    enum class Type : std::uint8_t { Ed25519, Secp256k1, MlDsa65 };

    Type type = Type::Ed25519;
    // There is no length in the encoded form; the type alone decides how many bytes are read.
    base::Bytes bytes = {};

    static Result<PublicKey> read(Reader& reader);
    void write(Writer& writer) const;

    // "ed25519:" and base58. ML-DSA-65 keys are far too long for people: a hash stands for them.
    std::string text() const;
    bool operator==(const PublicKey&) const = default;
};

// Uses the numbering of the key types, but with other sizes: for secp256k1, a key has 64 bytes and
// a signature 65.
struct Signature {
    PublicKey::Type type = PublicKey::Type::Ed25519;
    base::Bytes bytes = {};

    static Result<Signature> read(Reader& reader);
    void write(Writer& writer) const;
};

// Has no members, so its tag in Action is all that is encoded.
struct CreateAccount {
    static constexpr std::tuple<> members{};
};

struct DeployContract {
    base::Bytes code;
    static constexpr auto members = std::tuple(&DeployContract::code);
};

struct FunctionCall {
    std::string method_name;
    base::Bytes args;
    // Counted in single units of gas: 30000000000000 is 30 Tgas.
    std::uint64_t gas = 0;
    // In yoctoNEAR, of which 10^24 make one NEAR. 64 bits wouldn't do: they end near 1.8 * 10^19.
    base::U128 deposit = 0;
    static constexpr auto members =
        std::tuple(&FunctionCall::method_name, &FunctionCall::args, &FunctionCall::gas, &FunctionCall::deposit);
};

struct Transfer {
    base::U128 deposit = 0;
    static constexpr auto members = std::tuple(&Transfer::deposit);
};

struct Stake {
    base::U128 stake = 0;
    PublicKey public_key;
    static constexpr auto members = std::tuple(&Stake::stake, &Stake::public_key);
};

struct FunctionCallPermission {
    std::optional<base::U128> allowance; // without one, it is unlimited
    // Plain text rather than AccountId, so a name that isn't valid doesn't make the transaction
    // unreadable.
    std::string receiver_id;
    std::vector<std::string> method_names; // without one, it is any
    static constexpr auto members = std::tuple(&FunctionCallPermission::allowance, &FunctionCallPermission::receiver_id,
                                               &FunctionCallPermission::method_names);
};

struct FullAccess {
    static constexpr std::tuple<> members{};
};

// A key that pays for gas from a balance of its own.
struct GasKeyInfo {
    base::U128 balance = 0;
    std::uint16_t num_nonces = 0;
    static constexpr auto members = std::tuple(&GasKeyInfo::balance, &GasKeyInfo::num_nonces);
};

struct GasKeyFunctionCall {
    GasKeyInfo gas_key;
    FunctionCallPermission permission;
    static constexpr auto members = std::tuple(&GasKeyFunctionCall::gas_key, &GasKeyFunctionCall::permission);
};

struct GasKeyFullAccess {
    GasKeyInfo gas_key;
    static constexpr auto members = std::tuple(&GasKeyFullAccess::gas_key);
};

using AccessKeyPermission = std::variant<FunctionCallPermission, FullAccess, GasKeyFunctionCall, GasKeyFullAccess>;

// The permission's tag follows the order of AccessKeyPermission: 0 for function calls, 1 for full
// access, 2 and 3 for the same two on gas keys.
struct AccessKey {
    std::uint64_t nonce = 0;
    AccessKeyPermission permission;
    static constexpr auto members = std::tuple(&AccessKey::nonce, &AccessKey::permission);
};

struct AddKey {
    PublicKey public_key;
    AccessKey access_key;
    static constexpr auto members = std::tuple(&AddKey::public_key, &AddKey::access_key);
};

struct DeleteKey {
    PublicKey public_key;
    static constexpr auto members = std::tuple(&DeleteKey::public_key);
};

// The chain sends what is left of the account's balance to the beneficiary.
struct DeleteAccount {
    AccountId beneficiary_id;
    static constexpr auto members = std::tuple(&DeleteAccount::beneficiary_id);
};

// Accounts that use a global contract name the hash of its code or the account that deployed it. Its deployment only
// says which of the two they will name.
using GlobalContractDeployMode = std::variant<std::monostate, std::monostate>;
using GlobalContractIdentifier = std::variant<base::ByteArray<32>, AccountId>;

struct DeployGlobalContract {
    base::Bytes code;
    // Both alternatives are std::monostate, so std::get by type won't compile and only index()
    // tells them apart: 0 for the hash, 1 for the account.
    GlobalContractDeployMode deploy_mode;
    static constexpr auto members = std::tuple(&DeployGlobalContract::code, &DeployGlobalContract::deploy_mode);
};

struct UseGlobalContract {
    GlobalContractIdentifier contract_identifier;
    static constexpr auto members = std::tuple(&UseGlobalContract::contract_identifier);
};

struct DeterministicAccountStateInitV1 {
    GlobalContractIdentifier code;
    // A vector keeps the pairs in the order in which they were read, repeated keys included.
    std::vector<std::pair<base::Bytes, base::Bytes>> data;
    static constexpr auto members =
        std::tuple(&DeterministicAccountStateInitV1::code, &DeterministicAccountStateInitV1::data);
};
using DeterministicAccountStateInit = std::variant<DeterministicAccountStateInitV1>;

struct DeterministicStateInit {
    // A variant with a single alternative still has a tag, which is the version: 0 is version 1,
    // and other tags are refused.
    DeterministicAccountStateInit state_init;
    base::U128 deposit = 0;
    static constexpr auto members = std::tuple(&DeterministicStateInit::state_init, &DeterministicStateInit::deposit);
};

struct TransferToGasKey {
    PublicKey public_key;
    base::U128 deposit = 0;
    static constexpr auto members = std::tuple(&TransferToGasKey::public_key, &TransferToGasKey::deposit);
};

struct WithdrawFromGasKey {
    PublicKey public_key;
    base::U128 amount = 0;
    static constexpr auto members = std::tuple(&WithdrawFromGasKey::public_key, &WithdrawFromGasKey::amount);
};

// Declared ahead because the types form a cycle: an Action may hold a signed delegate action,
// which holds Actions. The Box in the variant breaks it, as a type can't contain itself by value.
struct SignedDelegateAction;

using Action = std::variant<CreateAccount, DeployContract, FunctionCall, Transfer, Stake, AddKey, DeleteKey,
                            DeleteAccount, base::Box<SignedDelegateAction>, DeployGlobalContract, UseGlobalContract,
                            DeterministicStateInit, TransferToGasKey, WithdrawFromGasKey>;

// The chain takes so many actions at once, and no more.
inline constexpr std::size_t max_actions = 100;

// Is encoded just like a plain vector; only reading adds the limit.
template<class T>
struct ActionList : std::vector<T> {
    using std::vector<T>::vector;

    static Result<ActionList> read(Reader& reader)
    {
        ActionList actions;
        // The limit applies while reading, not to the announced count. With 101 announced, 100 are
        // read before the error, and a malformed one among them is reported instead. Nothing is
        // reserved for the announced count, so a huge one costs no memory up front.
        for (auto left = TRY(reader.length()); left > 0; --left) {
            if (actions.size() == max_actions)
                return std::unexpected("action count");
            actions.push_back(TRY(reader.template read<T>()));
        }
        return actions;
    }
    // The cast selects the encoding of the plain vector. Without it, put would be given an
    // ActionList and come back here.
    void write(Writer& writer) const { writer.put(static_cast<const std::vector<T>&>(*this)); }
};

// The type itself can hold a signed delegate action; only read keeps one out. Code that builds
// these by hand must see to that itself.
struct NonDelegateAction {
    Action action;
    static Result<NonDelegateAction> read(Reader& reader);
    void write(Writer& writer) const { writer.put(action); }
};

// Actions that somebody else sends to the chain and pays for.
struct DelegateAction {
    AccountId sender_id;
    AccountId receiver_id;
    ActionList<NonDelegateAction> actions;
    std::uint64_t nonce = 0;
    // Above this block height, the chain no longer accepts the delegate action.
    std::uint64_t max_block_height = 0;
    PublicKey public_key;
    static constexpr auto members =
        std::tuple(&DelegateAction::sender_id, &DelegateAction::receiver_id, &DelegateAction::actions,
                   &DelegateAction::nonce, &DelegateAction::max_block_height, &DelegateAction::public_key);
};

// The signature is made by the sender over the delegate action. The one who sends it to the chain
// signs the transaction around it.
struct SignedDelegateAction {
    DelegateAction delegate_action;
    Signature signature;
    static constexpr auto members =
        std::tuple(&SignedDelegateAction::delegate_action, &SignedDelegateAction::signature);
};

struct PlainNonce {
    std::uint64_t nonce = 0;
    static constexpr auto members = std::tuple(&PlainNonce::nonce);
};
struct GasKeyNonce {
    std::uint64_t nonce = 0;
    std::uint16_t nonce_index = 0;
    static constexpr auto members = std::tuple(&GasKeyNonce::nonce, &GasKeyNonce::nonce_index);
};
using TransactionNonce = std::variant<PlainNonce, GasKeyNonce>;

// What stands in front of a transaction's actions.
struct Header {
    // Decides three things about the layout: whether a version byte stands in front, whether the
    // nonce has a variant tag, and whether a nonce mode follows the actions.
    bool is_v1 = false;
    AccountId signer_id;
    PublicKey public_key;
    // Holds a PlainNonce whenever is_v1 is false; writing depends on it.
    TransactionNonce nonce;
    AccountId receiver_id;
    // The hash of a recent block; the chain refuses the transaction once that block is too old.
    base::ByteArray<32> block_hash{};

    static Result<Header> read(Reader& reader);
    void write(Writer& writer) const;
};

// Whether nonces may be left out: 0 says yes, 1 says no.
using NonceMode = std::variant<std::monostate, std::monostate>;

struct Transaction {
    Header header;
    ActionList<Action> actions;
    // After version 0 was read, it has its default, the first alternative, which says nothing
    // about the transaction.
    NonceMode nonce_mode; // only version 1 says it

    static Result<Transaction> read(Reader& reader);
    void write(Writer& writer) const;
};

struct SignedTransaction {
    Transaction transaction;
    Signature signature;
    static constexpr auto members = std::tuple(&SignedTransaction::transaction, &SignedTransaction::signature);
};

// Borsh puts four bytes in front of lists and texts for their length and one byte in front of
// variants. The messages become part of the errors that a person gets to see.
inline constexpr base::packed::Format borsh{
    base::packed::Count::Word32,
    base::packed::Count::Byte,
    {"Unexpected length of input", "Unexpected variant tag: {}",
     "Invalid Option representation: {}. The first byte must be 0 or 1", "Not all bytes read"},
};

// Whether a key of the newest kind signs the transaction or is named in one of its actions.
bool has_ml_dsa_key(const Transaction& transaction);

} // namespace quorvant_near::primitives
