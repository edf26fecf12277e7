/*
 * Decodes borsh-encoded NEAR transactions, signed by an Ed25519 key or a vault's ML-DSA-65 key,
 * and shows their actions. read yields a Transaction, sign hashes the payload, and show picks one
 * of two ways: the visualiser, or the code here for V1 transactions and those with ML-DSA keys. In
 * the second way, show_actions visits each action with an ActionRows, which writes rows labelled
 * by the action's position. Either way, judge_intents then goes over the signed messages inside
 * calls to the verifier, and local rows close the review.
 */
#include "base/base58.h"
#include "base/hex.h"
#include "base/text.h"
#include "keldo_decode/near/fields.h"
#include "keldo_decode/near_intents.h"
#include "keldo_decode/review/store.h"
#include "quorvant_intents/render.h"
#include "quorvant_intents/verify.h"
#include "quorvant_near/actions.h"
#include "quorvant_near/converter.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

namespace keldo_decode::near
{
namespace
{

using namespace quorvant_near::primitives;
using namespace review;
using keldo_decode::Result;
using near_intents::escaped;
using quorvant_intents::SettlementNetwork;

// The four texts are the wordings of read errors; `checked` puts "near borsh: " before them.
constexpr base::packed::Format words{
    base::packed::Count::Word32,
    base::packed::Count::Byte,
    {"truncated", "unknown kind {}", "bad bool", "trailing bytes"},
};

// Turns a borsh error into a refusal, so that the callers can use TRY or return the result as it
// is.
template<class T>
Result<T> checked(base::packed::Result<T>&& read)
{
    if (!read)
        return malformed("near borsh: " + read.error());
    return *std::move(read);
}

Result<Transaction> read(const Request& request)
{
    Reader reader(request.payload, words);
    // The header is read alone first, so that a key of the wrong type is refused by name before
    // the actions are read. The read at the end starts again at the first byte and takes the whole
    // transaction.
    const auto header = TRY(checked(reader.read<Header>()));
    // An account without a vault must sign with Ed25519, and one with a vault with ML-DSA-65.
    const auto type = request.account.vault == nullptr ? PublicKey::Type::Ed25519 : PublicKey::Type::MlDsa65;
    if (header.public_key.type != type)
        return unsupported_account(fmt::format("transaction is signed by a {} key", header.public_key.text()));
    return checked(base::packed::read<Transaction>(request.payload, words));
}

Result<SignPayload> sign(const Transaction& transaction, const Request& request)
{
    // The hash covers the payload bytes as they came, not a new encoding of what was read.
    return review::NearTransaction{base::packed::write(transaction.header.public_key, borsh),
                                   base::sha256(request.payload)};
}

// Amounts count in yoctoNEAR, 10^24 to one NEAR, so 5 × 10^23 is half a NEAR.
std::string near_amount(base::U128 amount)
{
    return quorvant_intents::tokens::format_units(amount, 24) + " NEAR";
}

// The rows of one action of a transaction that the visualiser doesn't read.
class ActionRows
{
public:
    // Keeps a view of the receiver and a reference to the rows, so both must outlive this object.
    // show_actions makes a new one for each action.
    ActionRows(std::size_t position, std::string_view receiver_id, Rows& rows)
        : prefix_(fmt::format("Action {}", position)), receiver_id_(receiver_id), rows_(rows)
    {
    }

    void operator()(const CreateAccount&) { title("Create account"); }

    // What read_args leaves undecoded decides, through show, whether the arguments become a plain
    // row or an unknown one. The fields it knows follow, each with its own completeness.
    Result<void> operator()(const FunctionCall& call)
    {
        const auto args = quorvant_near::actions::read_args(call, receiver_id_);
        if (!args)
            return malformed(args.error().message());
        title("Function call");
        row("Method", escaped(call.method_name));
        const auto text = base::text_of(call.args);
        // The text "0x12" is shown as the hex of its four characters, 0x30783132.
        const bool is_readable = base::is_utf8(text) && !text.starts_with("0x"); // so that no text looks like bytes
        show(args->left, "Arguments", is_readable ? escaped(text) : base::prefixed_hex(call.args));
        for (const auto& field : args->known)
            show(quorvant::completeness(field), field.common.label, field.common.fallback_text);
        row("Gas", std::to_string(call.gas));
        row("Deposit", near_amount(call.deposit));
        return {};
    }

    void operator()(const Transfer& transfer)
    {
        title("Transfer");
        row("Amount", near_amount(transfer.deposit));
    }

    void operator()(const Stake& stake)
    {
        title("Stake");
        row("Amount", near_amount(stake.stake));
        row("Validator key", stake.public_key.text());
    }

    // The permission is visited with this same object, so its rows follow under the same action
    // prefix. std::visit needs one return type for all alternatives, which is why the overloads
    // for permissions return Result<void> even where they can't fail.
    Result<void> operator()(const AddKey& added)
    {
        title("Add access key");
        row("Key", added.public_key.text());
        row("Key nonce", std::to_string(added.access_key.nonce));
        return std::visit(*this, added.access_key.permission);
    }

    Result<void> operator()(const FullAccess&)
    {
        row("Permission", "FULL ACCESS");
        return {};
    }

    Result<void> operator()(const FunctionCallPermission& permission)
    {
        // 256 names pass, and 257 are refused before the rows below are written.
        constexpr std::size_t most_methods = 256;
        const auto& methods = permission.method_names;
        if (methods.size() > most_methods)
            return malformed("near borsh: too many method names");
        row("Permission", "Function call");
        // An absent allowance means no limit, just as an empty list of methods below means that
        // any may be called.
        row("Allowance", permission.allowance ? near_amount(*permission.allowance) : "unlimited");
        row("Contract", escaped(permission.receiver_id));
        row("Methods", methods.empty() ? "any" : escaped(fmt::format("{}", fmt::join(methods, ", "))));
        return {};
    }

    // Writes the row of the gas key and then goes on as for the permission it wraps.
    Result<void> operator()(const GasKeyFunctionCall& key)
    {
        gas_key(key.gas_key);
        return (*this)(key.permission);
    }

    Result<void> operator()(const GasKeyFullAccess& key)
    {
        gas_key(key.gas_key);
        // The FullAccess made here only picks the overload; it carries nothing.
        return (*this)(FullAccess());
    }

    void operator()(const DeleteKey& deleted)
    {
        title("Delete access key");
        row("Key", deleted.public_key.text());
    }

    void operator()(const DeleteAccount& deleted)
    {
        title("DELETE ACCOUNT");
        show(Completeness::Partial, "Beneficiary", deleted.beneficiary_id.text); // gets what only the chain can count
    }

private:
    void gas_key(const GasKeyInfo& info)
    {
        row("Gas key", fmt::format("{} prepaid, {} nonces", near_amount(info.balance), info.num_nonces));
    }
    // Only a complete value becomes a plain row. Anything less goes to unknown together with its
    // degree, so a caller can't lose it on the way.
    void show(Completeness completeness, std::string_view label, std::string_view value)
    {
        if (completeness == Completeness::Complete)
            row(label, value);
        else
            rows_.unknown(join(prefix_, label), value, completeness);
    }
    void title(std::string_view text) { row("", text); }
    // The prefix keeps two actions of the same kind apart, such as two transfers in one
    // transaction.
    void row(std::string_view label, std::string_view value) { rows_.push(join(prefix_, label), value); }

    std::string prefix_;
    std::string_view receiver_id_;
    Rows& rows_;
};

// Shows the messages that others have signed and that this call hands to the verifier.
Result<void> show_intents(const FunctionCall& call, Review& review)
{
    // Static, so the registry is built at the first call and shared by the later ones.
    static const quorvant_intents::tokens::Registry registry(
        std::make_shared<const quorvant_intents::tokens::NearTokenRegistry>());
    quorvant_intents::render::Fields fields;
    // Mainnet fits here, since show_by_itself has refused signers and receivers of another network
    // before it comes to the actions.
    const auto shown =
        quorvant_intents::render::try_decode_execute_intents(call.args, registry, SettlementNetwork::Mainnet, fields);
    if (!shown)
        return malformed(shown.error().message());
    add_fields(fields, review);
    return {};
}

Result<void> show_actions(const Transaction& transaction, Review& review)
{
    const auto& actions = transaction.actions;
    const std::string_view receiver = transaction.header.receiver_id.text;
    // An empty list is refused rather than shown as a transaction that does nothing.
    if (actions.empty())
        return malformed("near borsh: action count");
    for (std::size_t i = 0; i < actions.size(); ++i) {
        ActionRows rows(i + 1, receiver, review.rows);
        TRY(std::visit(
            [&](const auto& action) -> Result<void> {
                // Which kinds ActionRows can show is settled at compile time. A kind without an
                // overload there is refused by its index in the variant, so no action is left out
                // in silence. Overloads that return void need a branch of their own, because TRY
                // has to have a result to look at.
                if constexpr (!requires { rows(action); })
                    return unsupported(
                        fmt::format("NEAR action {} in a transaction quorvant cannot render", actions[i].index()));
                else if constexpr (std::is_void_v<decltype(rows(action))>)
                    rows(action);
                else
                    TRY(rows(action));
                return {};
            },
            actions[i]));
        // The rows of the call itself are written by now. If it runs intents, the signed messages
        // that it carries are shown after them, and a failure there refuses the whole transaction.
        const auto* call = std::get_if<FunctionCall>(&actions[i]);
        if (call != nullptr && quorvant_near::actions::runs_intents(*call, receiver))
            TRY(show_intents(*call, review));
    }
    return {};
}

// A gas key nonce of 7 with index 2 reads "7 (gas key nonce index 2)"; a plain one is just "7".
std::string nonce_text(const TransactionNonce& nonce)
{
    if (const auto* gas_key = std::get_if<GasKeyNonce>(&nonce))
        return fmt::format("{} (gas key nonce index {})", gas_key->nonce, gas_key->nonce_index);
    return std::to_string(std::get<PlainNonce>(nonce).nonce);
}

// Shows transactions of the newer version or with the newest keys, which the visualiser doesn't know.
Result<void> show_by_itself(const Transaction& transaction, Review& review)
{
    const auto& header = transaction.header;
    // Both accounts are checked before the title or a row is set.
    TRY(near_intents::check_network("signer", header.signer_id.text, SettlementNetwork::Mainnet));
    TRY(near_intents::check_network("receiver", header.receiver_id.text, SettlementNetwork::Mainnet));
    review.title = "NEAR Transaction";
    auto& rows = review.rows;
    rows.push("Network", "NEAR");
    rows.push("Signer", header.signer_id.text);
    rows.push("Receiver", header.receiver_id.text);
    TRY(show_actions(transaction, review));
    // The mode is shown for V1 only. Index 0 is Monotonic and whatever else is called Strict, so a
    // third mode would need its own name here.
    if (header.is_v1)
        rows.push("Nonce mode", transaction.nonce_mode.index() == 0 ? "Monotonic" : "Strict");
    rows.push("Nonce", nonce_text(header.nonce));
    rows.push("Block hash", base::base58(header.block_hash));
    return {};
}

Result<void> show_visualized(const Transaction& transaction, Review& review)
{
    const auto shown =
        quorvant_near::NearQuorvantConverter().to_quorvant_payload({transaction}, {.decode_transfers = true});
    if (!shown)
        return malformed(shown.error().message());
    review.title = shown->payload.title;
    add_fields(shown->payload.fields, review);
    return {};
}

// Messages that others have signed are judged like those that are signed here: some of them give an account away.
void judge_intents(const Transaction& transaction, Rows& rows)
{
    for (const auto& action : transaction.actions) {
        const auto* call = std::get_if<FunctionCall>(&action);
        if (call == nullptr || !quorvant_near::actions::runs_intents(*call, transaction.header.receiver_id.text))
            continue;
        const auto args = quorvant_intents::args::decode_args(call->args);
        // The empty signer matches no key, so the removal of a key doesn't count as Undecoded
        // here. Adding a key still does, and an intent with a msg gives Partial.
        for (const auto& payload : args->signed_payloads)
            if (const auto message = quorvant_intents::verify::extract(payload))
                for (const auto& intent : message->content.intents)
                    rows.lower_to(near_intents::concern(intent, {}));
    }
}

Result<void> show(const Transaction& transaction, const Request& request, Review& review)
{
    const auto& header = transaction.header;
    // The || binds before the ?:, so either condition alone leads to show_by_itself. A refusal
    // from the chosen way ends the review before the rows below.
    TRY(header.is_v1 || has_ml_dsa_key(transaction) ? show_by_itself(transaction, review)
                                                    : show_visualized(transaction, review));
    judge_intents(transaction, review.rows);
    review.rows.local("Access key", header.public_key.text());
    if (header.is_v1)
        review.rows.local("Transaction version", "V1");
    // The same SHA-256 that sign hands over, in base58, as NEAR writes its transaction hashes.
    review.rows.local("Transaction hash", base::base58(base::sha256(request.payload)));
    return {};
}

// Accepts two derivation schemes, each with its own label. Pqhd must have coin type 397 as well;
// the right label with another coin type isn't enough. For a scheme of another kind both pointers
// are null and the answer is false.
bool takes_vault_key(const keldo_keys::registry::DerivationScheme& scheme)
{
    using namespace keldo_keys::registry;
    const auto* pqhd = std::get_if<Pqhd>(&scheme);
    const auto* nep649 = std::get_if<Nep649>(&scheme);
    return (pqhd != nullptr && pqhd->coin_type == 397 && pqhd->label == pqhd_label) ||
           (nep649 != nullptr && nep649->label == nep649_label);
}

// Unlike the NEP-413 entry, which has a null there, this one names a check for vault accounts, and
// read then expects their ML-DSA-65 key.
constexpr Entry<Transaction> transaction_entry{
    .chain = ChainKind::Near,
    .accounts = {"near", "ed25519", takes_vault_key, "' is not a NEAR PQ account of this build"},
    .read = read,
    .sign = sign,
    .show = show,
};

} // namespace
} // namespace keldo_decode::near

namespace keldo_decode::review
{

Result<std::uint64_t> ReviewStore::decode_near(const Request& request, std::uint64_t now)
{
    return insert(near::transaction_entry, request, now);
}

} // namespace keldo_decode::review
