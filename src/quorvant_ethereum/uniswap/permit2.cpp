/*
 * Puts Permit2 approvals, permits and transfers into words for the signer. `visualize_tx_commands`
 * picks a function from `calls` by the selector, while `visualize_permit` reads a bare permit
 * record; both kinds of permit end in `permit_single`, so they look alike. `abi::reading` gets
 * nothing but the function, so the parameters after `tokens` have to keep the order and types of
 * the encoded arguments.
 */
#include "quorvant_ethereum/uniswap/permit2.h"

#include "base/hex.h"
#include "quorvant/field_builders.h"
#include "quorvant_ethereum/format.h"

#include <string>

#include <fmt/format.h>

namespace quorvant_ethereum::uniswap::permit2
{
namespace
{

using namespace quorvant::field_builders;
using quorvant::SignablePayloadField;
using Amount = abi::Uint<160>;
using Time = abi::Uint<48>;

// Permit2 takes an expiration of zero to mean the current block's time, so printing it as a date
// in 1970 would mislead. Other values have at most 48 bits and lose nothing in the cast.
std::string expiration_text(const Time& expiration)
{
    if (expiration.value == 0)
        return "this block only";
    return format_unix_timestamp_seconds_u64(static_cast<std::uint64_t>(expiration.value));
}

// A deadline has 256 bits and the formatter takes 64, so a plain cast would turn 2^64 into 0. Such
// a value is printed as a raw number instead. Zero has no special meaning here, unlike in
// `expiration_text`.
std::string deadline_text(const base::U256& deadline)
{
    if ((deadline >> 64) != 0)
        return "unix:" + base::decimal(deadline);
    return format_unix_timestamp_seconds_u64(static_cast<std::uint64_t>(deadline));
}

SignablePayloadField approve(const Tokens& tokens, const Address& token, const Address& spender, const Amount& amount,
                             const Time& expiration)
{
    const auto text =
        fmt::format("Approve {} {} to spend {} (expires: {})", checksummed(spender),
                    tokens.amount_and_name(token, amount.value), tokens.name(token), expiration_text(expiration));
    return create_text_field("Permit2 Approve", text);
}

// `deadline` is the end of the owner's signature, `expiration` the end of the spender's right.
SignablePayloadField permit_single(const Tokens& tokens, const Address& token, const Amount& amount,
                                   const Time& expiration, const Time&, const Address& spender,
                                   const base::U256& deadline)
{
    // The largest amount that 160 bits can hold is Permit2's mark for an allowance that spending
    // doesn't use up. One unit less is an ordinary amount.
    const bool unlimited = amount.value == (base::U256(1) << 160) - 1;
    const auto summary =
        fmt::format("Permit {} to spend {} of {}", checksummed(spender),
                    unlimited ? "Unlimited Amount" : tokens.amount(token, amount.value), base::prefixed_hex(token));
    // The row gives the amount in base units even where the summary says that it is unlimited, so
    // the signed figure stays visible.
    return create_preview_field("Permit2 Permit", summary,
                                {create_text_field("Token", base::prefixed_hex(token)),
                                 create_text_field("Amount", Tokens::base_units(amount.value)),
                                 create_text_field("Spender", base::prefixed_hex(spender)),
                                 create_text_field("Expires", expiration_text(expiration)),
                                 create_text_field("Sig Deadline", deadline_text(deadline))});
}

// The owner comes before the permit and the signature after it; both are left unnamed but must be
// listed to keep the other arguments in place. The permit's fields have fixed sizes, so the ABI
// writes them inline and they can be read as separate arguments.
SignablePayloadField permit(const Tokens& tokens, const Address&, const Address& token, const Amount& amount,
                            const Time& expiration, const Time& nonce, const Address& spender,
                            const base::U256& deadline, base::ByteView)
{
    return permit_single(tokens, token, amount, expiration, nonce, spender, deadline);
}

// The token comes last here, while `approve` has it first.
SignablePayloadField transfer_from(const Tokens& tokens, const Address& from, const Address& to, const Amount& amount,
                                   const Address& token)
{
    const auto text = fmt::format("Transfer {} from {} to {}", tokens.amount_and_name(token, amount.value),
                                  checksummed(from), checksummed(to));
    return create_text_field("Permit2 Transfer", text);
}

constexpr KnownCall calls[] = {
    {{0x87, 0x51, 0x7c, 0x45}, abi::reading<approve>},
    {{0x2b, 0x67, 0xb5, 0x70}, abi::reading<permit>},
    {{0x36, 0xc7, 0x85, 0x16}, abi::reading<transfer_from>},
};

} // namespace

std::optional<SignablePayloadField> visualize_tx_commands(const Tokens& tokens, base::ByteView calldata)
{
    return show_known_call(calls, tokens, calldata);
}

// No selector is looked up, so the bytes must start directly with the token of the permit.
std::optional<SignablePayloadField> visualize_permit(const Tokens& tokens, base::ByteView record)
{
    return abi::reading<permit_single>(tokens, record);
}

} // namespace quorvant_ethereum::uniswap::permit2
