/*
 * Recognizes calls to the wrapped NEAR contract, under its mainnet or testnet name, and gives them
 * a label and, for an unwrap, an amount. Both entry points read a withdrawal through the same
 * function, so "Unwrap" and the amount go together. Whatever doesn't match yields nothing rather
 * than an error.
 */
#include "quorvant_near/presets/wrap.h"

#include "base/decimal.h"
#include "base/json_record.h"
#include "quorvant/field_builders.h"
#include "quorvant_intents/tokens.h"

#include <string>

namespace quorvant_near::presets::wrap
{
namespace
{

namespace json = base::json;

struct NearWithdrawArgs {
    std::string amount;
    static const json::Record record;
};
constexpr json::Field withdraw_fields[] = {json::readable<&NearWithdrawArgs::amount>("amount")};
constinit const json::Record NearWithdrawArgs::record{"NearWithdrawArgs", withdraw_fields};

struct NoArgs {
    static const json::Record record;
};
constinit const json::Record NoArgs::record{"NoArgs", {}};

bool is_wrapper(std::string_view receiver_id)
{
    return receiver_id == "wrap.near" || receiver_id == "wrap.testnet";
}

// One leading plus sign is dropped, so "+25" and "25" give the same amount. Nothing comes back if
// the JSON or the number can't be read.
std::optional<base::U128> withdraw_amount(base::ByteView args)
{
    const auto read = json::from_text<NearWithdrawArgs>(base::text_of(args));
    if (!read)
        return std::nullopt;
    const std::string_view amount = read->amount;
    return base::u128_from_decimal(amount.substr(amount.starts_with('+') ? 1 : 0));
}

} // namespace

std::optional<quorvant::SignablePayloadField> decode_args(std::string_view receiver_id, std::string_view method_name,
                                                          base::ByteView args)
{
    const auto amount =
        is_wrapper(receiver_id) && method_name == "near_withdraw" ? withdraw_amount(args) : std::nullopt;
    if (!amount)
        return std::nullopt;
    // The token has 24 decimals like NEAR itself: 1500000000000000000000000 raw units are 1.5
    // wNEAR.
    return *quorvant::field_builders::create_amount_field("Amount", quorvant_intents::tokens::format_units(*amount, 24),
                                                          "wNEAR");
}

std::optional<std::string_view> label(std::string_view receiver_id, std::string_view method_name, base::ByteView args)
{
    if (!is_wrapper(receiver_id))
        return std::nullopt;
    // Arguments of no bytes at all aren't valid JSON, so they have to be let through before the
    // parser sees them.
    if (method_name == "near_deposit" && (args.empty() || json::from_text<NoArgs>(base::text_of(args))))
        return "Wrap";
    if (method_name == "near_withdraw" && withdraw_amount(args))
        return "Unwrap";
    return std::nullopt;
}

} // namespace quorvant_near::presets::wrap
