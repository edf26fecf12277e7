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
using quorvant_intents::charset_escaped;
using quorvant_intents::charset_safe;
using quorvant_intents::tokens::format_units;

template<class T>
using Checked = quorvant::Result<T>;

struct ActionKind {
    std::string_view name;
    bool is_raw = false;   // its content isn't shown
    bool is_named = false; // its own row says its name, also where it is the only action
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
    {"Use Global Contract", false, true},
    {"Deterministic State Init"},
    {"Transfer To Gas Key"},
    {"Withdraw From Gas Key"},
};
static_assert(std::size(kinds) == std::variant_size_v<Action>);

// The rows of an action behind its name.
class Rows
{
public:
    Rows(Fields& fields, std::string_view receiver_id) : fields_(fields), receiver_id_(receiver_id) {}

    Checked<void> operator()(const CreateAccount&) { return {}; }
    Checked<void> operator()(const DeployContract&) { return {}; }
    Checked<void> operator()(const DeployGlobalContract&) { return {}; }

    Checked<void> operator()(const FunctionCall& call)
    {
        text("Method", charset_safe(call.method_name));
        TRY(arguments(call));
        if (call.deposit != 0)
            near("Deposit", call.deposit);
        text("Gas", format_units(call.gas, 12) + " Tgas");
        return {};
    }

    Checked<void> operator()(const Transfer& transfer) { return near("Amount", transfer.deposit); }

    Checked<void> operator()(const Stake& stake)
    {
        near("Stake", stake.stake);
        return text("Validator Public Key", stake.public_key.text());
    }

    Checked<void> operator()(const AddKey& added)
    {
        text("Public Key", added.public_key.text());
        return std::visit(*this, added.access_key.permission);
    }

    Checked<void> operator()(const FullAccess&) { return text("Permission", "Full Access"); }

    Checked<void> operator()(const FunctionCallPermission& permission)
    {
        text("Permission", "Function Call");
        return limits(permission);
    }

    Checked<void> operator()(const GasKeyFunctionCall& key)
    {
        text("Permission", "Gas Key (Function Call)");
        gas_key(key.gas_key);
        return limits(key.permission);
    }

    Checked<void> operator()(const GasKeyFullAccess& key)
    {
        text("Permission", "Gas Key (Full Access)");
        return gas_key(key.gas_key);
    }

    Checked<void> operator()(const DeleteKey& deleted) { return text("Public Key", deleted.public_key.text()); }

    Checked<void> operator()(const DeleteAccount& deleted)
    {
        return address("Beneficiary", deleted.beneficiary_id.text);
    }

    Checked<void> operator()(const base::Box<SignedDelegateAction>&)
    {
        return quorvant::refuse(quorvant::QuorvantError::Kind::ValidationError,
                                "NEAR Delegate (meta-transaction) actions are not supported for signing display");
    }

    Checked<void> operator()(const UseGlobalContract& use)
    {
        const auto* account = std::get_if<AccountId>(&use.contract_identifier);
        return text("Contract",
                    account != nullptr ? account->text : base::base58(std::get<0>(use.contract_identifier)));
    }

    Checked<void> operator()(const DeterministicStateInit& init)
    {
        near("Deposit", init.deposit);
        return add(marked(Completeness::Undecoded, create_text_field("State Init", "(not fully decoded)")));
    }

    Checked<void> operator()(const TransferToGasKey& transfer)
    {
        near("Amount", transfer.deposit);
        return text("Gas Key Public Key", transfer.public_key.text());
    }

    Checked<void> operator()(const WithdrawFromGasKey& withdrawal)
    {
        near("Amount", withdrawal.amount);
        return text("Gas Key Public Key", withdrawal.public_key.text());
    }

private:
    Checked<void> arguments(const FunctionCall& call)
    {
        auto known = TRY(decode_args(call, receiver_id_));
        if (!known.empty()) {
            std::ranges::move(known, std::back_inserter(fields_));
            return {};
        }
        if (call.args.empty()) {
            fields_.back().mark = completeness_of_unknown(call, receiver_id_); // of the method's row
            return {};
        }
        const auto text = base::text_of(call.args);
        const bool is_json =
            base::json::parse(text, base::json::Numbers::Any, base::json::Repeats::Replace).has_value();
        const auto readable = is_json ? std::optional(charset_escaped(text)) : std::nullopt;
        return add(marked(completeness_of_unknown(call, receiver_id_), create_raw_data_field(call.args, readable)));
    }

    void limits_of_methods(const std::vector<std::string>& names)
    {
        std::vector<std::string> safe;
        std::ranges::transform(names, std::back_inserter(safe), charset_safe);
        text("Allowed Methods", names.empty() ? "Any method" : fmt::format("{}", fmt::join(safe, "\n")));
    }

    Checked<void> limits(const FunctionCallPermission& permission)
    {
        address("Contract", charset_safe(permission.receiver_id));
        limits_of_methods(permission.method_names);
        return permission.allowance ? near("Allowance", *permission.allowance) : text("Allowance", "Unlimited");
    }

    Checked<void> gas_key(const GasKeyInfo& info)
    {
        near("Gas Key Balance", info.balance);
        return add(*create_number_field("Gas Key Nonces", std::to_string(info.num_nonces), ""));
    }

    Checked<void> near(std::string_view label, base::U128 amount)
    {
        return add(*create_amount_field(label, format_units(amount, 24), "NEAR"));
    }
    Checked<void> text(std::string_view label, std::string_view value) { return add(create_text_field(label, value)); }
    Checked<void> address(std::string_view label, std::string_view value)
    {
        return add(create_address_field(label, value));
    }
    Checked<void> add(quorvant::SignablePayloadField field)
    {
        fields_.push_back(std::move(field));
        return {};
    }

    Fields& fields_;
    std::string_view receiver_id_;
};

} // namespace

std::string kind_name(const Action& action)
{
    const auto& kind = kinds[action.index()];
    return fmt::format("{}{}", kind.name, kind.is_raw ? " (not fully decoded)" : "");
}

bool runs_intents(const FunctionCall& call, std::string_view receiver_id)
{
    return receiver_id == "intents.near" && call.method_name == "execute_intents";
}

quorvant::Result<Fields> decode_args(const FunctionCall& call, std::string_view receiver_id)
{
    if (auto preset = presets::wrap::decode_args(receiver_id, call.method_name, call.args))
        return Fields{*std::move(preset)};
    return decode_known_method_args(receiver_id, call.method_name, call.args);
}

Completeness completeness_of_unknown(const FunctionCall& call, std::string_view receiver_id)
{
    if (runs_intents(call, receiver_id) || presets::wrap::label(receiver_id, call.method_name, call.args))
        return Completeness::Complete;
    return quorvant_intents::is_verifier({std::string(receiver_id)}) ? Completeness::Undecoded : Completeness::Partial;
}

quorvant::Result<Fields> render_action(const Action& action, std::size_t action_count, std::string_view receiver_id)
{
    const auto& kind = kinds[action.index()];
    Fields fields;
    if (kind.is_named || action_count > 1) {
        fields.push_back(create_text_field("Action", kind_name(action)));
        if (kind.is_raw)
            fields.back().mark = Completeness::Undecoded;
    }
    TRY(std::visit(Rows(fields, receiver_id), action));
    return fields;
}

} // namespace quorvant_near::actions
