#include "quorvant_ethereum/uniswap/permit2.h"

#include "quorvant/field_builders.h"
#include "quorvant_ethereum/abi.h"
#include "quorvant_ethereum/format.h"

#include <string>

#include <fmt/format.h>

namespace quorvant_ethereum::uniswap::permit2
{
namespace
{

using namespace quorvant::field_builders;
using Shown = std::optional<quorvant::SignablePayloadField>;
using Amount = abi::Uint<160>;
using Time = abi::Uint<48>;

constexpr abi::Selector approve_call{0x87, 0x51, 0x7c, 0x45};
constexpr abi::Selector permit_call{0x2b, 0x67, 0xb5, 0x70};
constexpr abi::Selector transfer_from_call{0x36, 0xc7, 0x85, 0x16};

std::string amount_text(const Tokens& tokens, const Address& token, const base::U256& amount)
{
    return tokens.format_token_amount_u256(token, amount).value_or(base::decimal(amount));
}

std::string expiration_text(const Time& expiration)
{
    if (expiration.value == 0)
        return "this block only";
    return format_unix_timestamp_seconds_u64(static_cast<std::uint64_t>(expiration.value));
}

std::string deadline_text(const base::U256& deadline)
{
    if ((deadline >> 64) != 0)
        return "unix:" + base::decimal(deadline);
    return format_unix_timestamp_seconds_u64(static_cast<std::uint64_t>(deadline));
}

struct PermitSingle {
    Address token;
    Amount amount;
    Time expiration;
    Address spender;
    base::U256 deadline; // of the signature
};

quorvant::SignablePayloadField decode_permit(const PermitSingle& permit, const Tokens& tokens)
{
    const auto& [token, amount, expiration, spender, deadline] = permit;
    const bool unlimited = amount.value == (base::U256(1) << 160) - 1;
    const auto summary =
        fmt::format("Permit {} to spend {} of {}", checksummed(spender),
                    unlimited ? "Unlimited Amount" : amount_text(tokens, token, amount.value), prefixed_hex(token));
    return create_preview_field(
        "Permit2 Permit", summary,
        {create_text_field("Token", prefixed_hex(token)), create_text_field("Amount", base::decimal(amount.value)),
         create_text_field("Spender", prefixed_hex(spender)), create_text_field("Expires", expiration_text(expiration)),
         create_text_field("Sig Deadline", deadline_text(deadline))});
}

Shown show_approve(base::ByteView arguments, const Tokens& tokens)
{
    const auto call = abi::decode<Address, Address, Amount, Time>(arguments);
    if (!call)
        return std::nullopt;
    const auto& [token, spender, amount, expiration] = *call;
    const auto text = fmt::format("Approve {} {} {} to spend {} (expires: {})", checksummed(spender),
                                  amount_text(tokens, token, amount.value), tokens.name(token), tokens.name(token),
                                  expiration_text(expiration));
    return create_text_field("Permit2 Approve", text).signable_payload_field;
}

Shown show_permit(base::ByteView arguments, const Tokens& tokens)
{
    const auto call = abi::decode<Address, Address, Amount, Time, Time, Address, base::U256, base::ByteView>(arguments);
    if (!call)
        return std::nullopt;
    const auto& [owner, token, amount, expiration, nonce, spender, deadline, signature] = *call;
    return decode_permit({token, amount, expiration, spender, deadline}, tokens);
}

Shown show_transfer_from(base::ByteView arguments, const Tokens& tokens)
{
    const auto call = abi::decode<Address, Address, Amount, Address>(arguments);
    if (!call)
        return std::nullopt;
    const auto& [from, to, amount, token] = *call;
    const auto text = fmt::format("Transfer {} {} from {} to {}", amount_text(tokens, token, amount.value),
                                  tokens.name(token), checksummed(from), checksummed(to));
    return create_text_field("Permit2 Transfer", text).signable_payload_field;
}

} // namespace

Shown visualize_tx_commands(base::ByteView calldata, const Tokens& tokens)
{
    const auto selector = abi::selector(calldata);
    if (selector == approve_call)
        return show_approve(calldata.subspan(4), tokens);
    if (selector == permit_call)
        return show_permit(calldata.subspan(4), tokens);
    if (selector == transfer_from_call)
        return show_transfer_from(calldata.subspan(4), tokens);
    return std::nullopt;
}

Shown visualize_permit(base::ByteView record, const Tokens& tokens)
{
    const auto permit = abi::decode<Address, Amount, Time, Time, Address, base::U256>(record);
    if (!permit)
        return std::nullopt;
    const auto& [token, amount, expiration, nonce, spender, deadline] = *permit;
    return decode_permit({token, amount, expiration, spender, deadline}, tokens);
}

} // namespace quorvant_ethereum::uniswap::permit2
