/*
 * Turns one NEAR action into rows for display. `render_action` adds a row with the name where one
 * is needed, then lets `Rows` visit the action and append its details to the same list. For
 * function calls, `read_args` decodes the arguments that it knows and judges how much of the call
 * they explain. That judgement ends up as a mark on a row, so a reader can tell a full account of
 * a call from a partial one.
 */
#include "quorvant_near/actions.h"

#include "base/base58.h"
#include "base/json.h"
#include "quorvant/field_builders.h"
#include "quorvant_intents/text.h"
#include "quorvant_intents/tokens.h"
#include "quorvant_near/presets/wrap.h"

#include <algorithm>
#include <iterator>

#include <fmt/format.h>
#include <fmt/ranges.h>
#include <nlohmann/json.hpp>

namespace quorvant_near::actions
{
namespace
{

using namespace primitives;
using namespace quorvant::field_builders;
using quorvant::Completeness;
using quorvant::marked;
using quorvant::Result;
using quorvant_intents::charset_escaped;
using quorvant_intents::charset_safe;
using quorvant_intents::tokens::format_units;

// With the defaults, an action gets a row with its name only next to other actions: a lone
// Transfer shows just its amount, while one of two also shows "Transfer".
struct ActionKind {
    std::string_view name;
    bool is_raw = false;   // its content isn't shown
    bool is_named = false; // it has a row with its name even if it is the only action
};

// In the order of `Action`.
constexpr ActionKind kinds[] = {
    {"Create Account", false, true},
    {"Deploy Contract", true, true},
    {"Function Call"},
    {"Transfer"},
    {"Stake"},
    {"Add Key"},
    {"Delete Key"},
    {"Delete Account"},
    {"Delegate"},
    {"Deploy Global Contract", true, true},
    {"Use Global Contract", true, true},
    {"Deterministic State Init"},
    {"Transfer To Gas Key"},
    {"Withdraw From Gas Key"},
};
// The table is read with `action.index()`. This catches a missing or surplus entry, but not two
// that have changed places.
static_assert(std::size(kinds) == std::variant_size_v<Action>);

// The rows of an action behind its name.
class Rows
{
public:
    // Rows go straight into the caller's list, and the receiver is only a view, so both must
    // outlive this object.
    Rows(Fields& fields, std::string_view receiver_id) : fields_(fields), receiver_id_(receiver_id) {}

    void operator()(const CreateAccount&) {}
    void operator()(const DeployContract&) {}
    void operator()(const DeployGlobalContract&) {}

    // Unlike most overloads, this one returns a `Result`, because known arguments may fail to
    // decode.
    Result<void> operator()(const FunctionCall& call)
    {
        text("Method", charset_safe(call.method_name));
        auto [known, left] = TRY(read_args(call, receiver_id_));
        // The mark goes on the raw arguments if they are all there is to show, and otherwise on
        // the row of the method. That row is still the last one here, so this must come before the
        // decoded rows are moved in.
        if (known.empty() && !call.args.empty())
            raw_arguments(call.args, left);
        else
            fields_.back().mark = left;
        std::ranges::move(known, std::back_inserter(fields_));
        if (call.deposit != 0)
            near("Deposit", call.deposit);
        // Gas is counted in units of 10^-12 Tgas: 30000000000000 is shown as 30 Tgas.
        text("Gas", format_units(call.gas, 12) + " Tgas");
        return {};
    }

    void operator()(const Transfer& transfer) { near("Amount", transfer.deposit); }

    void operator()(const Stake& stake)
    {
        near("Stake", stake.stake);
        text("Validator Public Key", stake.public_key.text());
    }

    void operator()(const AddKey& added)
    {
        text("Public Key", added.public_key.text());
        // The permission is a variant of its own, and this object visits it too, so its rows
        // follow the key's in the same list.
        std::visit(*this, added.access_key.permission);
    }

    void operator()(const FullAccess&) { text("Permission", "Full Access"); }

    void operator()(const FunctionCallPermission& permission)
    {
        text("Permission", "Function Call");
        limits(permission);
    }

    void operator()(const GasKeyFunctionCall& key)
    {
        text("Permission", "Gas Key (Function Call)");
        gas_key(key.gas_key);
        limits(key.permission);
    }

    void operator()(const GasKeyFullAccess& key)
    {
        text("Permission", "Gas Key (Full Access)");
        gas_key(key.gas_key);
    }

    void operator()(const DeleteKey& deleted) { text("Public Key", deleted.public_key.text()); }

    // Only the chain knows how much the beneficiary gets.
    void operator()(const DeleteAccount& deleted)
    {
        add(marked(Completeness::Partial, create_address_field("Beneficiary", deleted.beneficiary_id.text)));
    }

    // A delegate action wraps further actions for another account to send. It ends the rendering
    // with an error instead of a row, so the transaction isn't shown at all.
    Result<void> operator()(const base::Box<SignedDelegateAction>&)
    {
        return quorvant::refuse(quorvant::QuorvantError::Kind::ValidationError,
                                "NEAR Delegate (meta-transaction) actions are not supported for signing display");
    }

    void operator()(const UseGlobalContract& use)
    {
        const auto* account = std::get_if<AccountId>(&use.contract_identifier);
        // A global contract is named either by the account that deployed it or by the hash of its
        // code, which is written in base58.
        text("Contract", account != nullptr ? account->text : base::base58(std::get<0>(use.contract_identifier)));
    }

    void operator()(const DeterministicStateInit& init)
    {
        near("Deposit", init.deposit);
        // The content of the state isn't shown, and the mark says so for this row alone; the
        // deposit above stays unmarked.
        add(marked(Completeness::Undecoded, create_text_field("State Init", "(not fully decoded)")));
    }

    void operator()(const TransferToGasKey& transfer)
    {
        near("Amount", transfer.deposit);
        text("Gas Key Public Key", transfer.public_key.text());
    }

    void operator()(const WithdrawFromGasKey& withdrawal)
    {
        near("Amount", withdrawal.amount);
        text("Gas Key Public Key", withdrawal.public_key.text());
    }

private:
    // Digits alone aren't shown as text, because they would look like bytes in hex.
    void raw_arguments(base::ByteView args, Completeness left)
    {
        const auto text = base::text_of(args);
        const auto json = base::json::parse(text, base::json::Numbers::Any, base::json::Repeats::Replace);
        // Arguments that aren't JSON get no readable text either. In both cases the field still
        // has the bytes, so nothing is left out.
        const auto readable = json && !json->is_number() ? std::optional(charset_escaped(text)) : std::nullopt;
        add(marked(left, create_raw_data_field(args, readable)));
    }

    void limits(const FunctionCallPermission& permission)
    {
        address("Contract", charset_safe(permission.receiver_id));
        std::vector<std::string> methods;
        std::ranges::transform(permission.method_names, std::back_inserter(methods), charset_safe);
        // On NEAR, an empty list of methods permits all of them. An empty row would look like the
        // opposite.
        if (methods.empty())
            methods.emplace_back("Any method");
        // The methods are given twice: one per line, and on a single line with commas.
        add(create_text_field("Allowed Methods", fmt::format("{}", fmt::join(methods, "\n")),
                              fmt::format("{}", fmt::join(methods, ", "))));
        // A key without an allowance may spend the account's balance on gas without a limit, which
        // has to be said; leaving out the row would hide it.
        if (permission.allowance)
            near("Allowance", *permission.allowance);
        else
            text("Allowance", "Unlimited");
    }

    void gas_key(const GasKeyInfo& info)
    {
        near("Gas Key Balance", info.balance);
        add(*create_number_field("Gas Key Nonces", std::to_string(info.num_nonces), ""));
    }

    // Amounts come in yoctoNEAR, 10^24 to one NEAR, so 1500000000000000000000000 is shown as 1.5.
    void near(std::string_view label, base::U128 amount)
    {
        add(*create_amount_field(label, format_units(amount, 24), "NEAR"));
    }
    void text(std::string_view label, std::string_view value) { add(create_text_field(label, value)); }
    void address(std::string_view label, std::string_view value) { add(create_address_field(label, value)); }
    void add(quorvant::SignablePayloadField field) { fields_.push_back(std::move(field)); }

    Fields& fields_;
    std::string_view receiver_id_;
};

// The wrap preset is asked first, and its answer is final even if it has no rows. The general
// decoder sees only the calls that the preset doesn't claim.
Result<Fields> known_args(const FunctionCall& call, std::string_view receiver_id)
{
    if (auto preset = presets::wrap::decode_args(receiver_id, call.method_name, call.args))
        return Fields{*std::move(preset)};
    return decode_known_method_args(receiver_id, call.method_name, call.args);
}

// An unknown call to the verifier may do anything with the signer's balance.
Completeness completeness_of_unknown(const FunctionCall& call, std::string_view receiver_id)
{
    // These calls have no rows from their arguments but are still accounted for: signed messages
    // get their rows from the converter, and the preset has a label for the others.
    if (runs_intents(call, receiver_id) || presets::wrap::label(receiver_id, call.method_name, call.args))
        return Completeness::Complete;
    return quorvant_intents::is_verifier({std::string(receiver_id)}) ? Completeness::Undecoded : Completeness::Partial;
}

} // namespace

std::string kind_name(const Action& action)
{
    // The index of the variant is also the place in `kinds`, so the name needs no visitor.
    const auto& kind = kinds[action.index()];
    return fmt::format("{}{}", kind.name, kind.is_raw ? " (not fully decoded)" : "");
}

bool runs_intents(const FunctionCall& call, std::string_view receiver_id)
{
    // Both names must match exactly; another receiver with a method of this name is treated like
    // any other call.
    return receiver_id == "intents.near" && call.method_name == "execute_intents";
}

Result<Arguments> read_args(const FunctionCall& call, std::string_view receiver_id)
{
    auto known = TRY(known_args(call, receiver_id));
    // A decoded call with a deposit of 1 is `Complete`; with 0 or 2 it is `Partial`. If nothing
    // was decoded, the deposit plays no part. This has to be worked out before `known` is moved
    // away.
    const auto left = known.empty()       ? completeness_of_unknown(call, receiver_id)
                      : call.deposit == 1 ? Completeness::Complete
                                          : Completeness::Partial;
    return Arguments{std::move(known), left};
}

Result<Fields> render_action(const Action& action, std::size_t action_count, std::string_view receiver_id)
{
    const auto& kind = kinds[action.index()];
    Fields fields;
    // The count is that of the whole transaction, not of the actions rendered so far, so the first
    // of several is named as well.
    if (kind.is_named || action_count > 1) {
        fields.push_back(create_text_field("Action", kind_name(action)));
        if (kind.is_raw)
            fields.back().mark = Completeness::Undecoded;
    }
    return std::visit(
        [&](const auto& content) -> Result<Fields> {
            Rows rows(fields, receiver_id);
            // Overloads that can't fail return void, and the others a `Result` whose error must be
            // passed on. The choice is made at compile time, since `TRY` can't take a void
            // expression.
            if constexpr (std::is_void_v<decltype(rows(content))>)
                rows(content);
            else
                TRY(rows(content));
            // `fields` is captured by reference, so without the move it would be copied.
            return std::move(fields);
        },
        action);
}

} // namespace quorvant_near::actions
