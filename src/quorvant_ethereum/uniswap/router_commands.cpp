#include "quorvant_ethereum/uniswap/router_commands.h"

#include "base/hex.h"
#include "quorvant/field_builders.h"
#include "quorvant_ethereum/abi.h"
#include "quorvant_ethereum/format.h"
#include "quorvant_ethereum/uniswap/permit2.h"

#include <algorithm>
#include <string>
#include <utility>
#include <vector>

#include <fmt/format.h>

namespace quorvant_ethereum::uniswap
{
namespace
{

using namespace quorvant::field_builders;
using quorvant::AnnotatedPayloadField;
using quorvant::SignablePayloadField;
using Shown = std::optional<SignablePayloadField>;

SignablePayloadField text_field(std::string_view title, std::string_view text)
{
    return create_text_field(title, text).signable_payload_field;
}

// Swaps.

struct Swap {
    Address recipient;
    base::U256 exact;
    base::U256 limit; // the least that comes out, or the most that goes in
    bool signer_pays;
};

// The way from the token that goes in to the one that comes out.
struct Route {
    Address in;
    Address out;
    std::string through;
    AnnotatedPayloadField detail;
};

struct Side {
    std::string label;
    std::string text;
    std::string text_with_token;
};

SignablePayloadField show_swap(std::string_view title, const Swap& swap, const Route& route, const Side& in,
                               const Side& out, const RouterTexts& texts)
{
    std::vector rows{create_text_field("Input Token", texts.name(route.in)),
                     create_text_field(in.label, in.text),
                     create_text_field("Output Token", texts.name(route.out)),
                     create_text_field(out.label, out.text),
                     route.detail,
                     create_text_field("Recipient", RouterTexts::recipient(swap.recipient))};
    if (!swap.signer_pays)
        rows.push_back(create_text_field("Paid From", "the router's own balance"));
    const auto summary = fmt::format("Swap {} for {} {} to {}{}", in.text_with_token, out.text_with_token,
                                     route.through, RouterTexts::recipient(swap.recipient),
                                     swap.signer_pays ? "" : ", paid from the router's own balance");
    return create_preview_field(title, summary, std::move(rows));
}

Side at_least(const Address& token, const base::U256& amount, const RouterTexts& texts)
{
    return {"Minimum Output", ">=" + texts.amount(token, amount), ">=" + texts.amount_and_name(token, amount)};
}

SignablePayloadField show_exact_in(std::string_view title, const Swap& swap, const Route& route,
                                   const RouterTexts& texts)
{
    const Side in{"Input Amount", texts.spent(route.in, swap.exact), texts.spent_and_name(route.in, swap.exact)};
    return show_swap(title, swap, route, in, at_least(route.out, swap.limit, texts), texts);
}

SignablePayloadField show_exact_out(std::string_view title, const Swap& swap, const Route& route,
                                    const RouterTexts& texts)
{
    const Side in{"Maximum Input", "<=" + texts.amount(route.in, swap.limit),
                  "<=" + texts.amount_and_name(route.in, swap.limit)};
    const Side out{"Output Amount", texts.amount(route.out, swap.exact), texts.amount_and_name(route.out, swap.exact)};
    return show_swap(title, swap, route, in, out, texts);
}

// A path of the third version's pools is a token, then for each pool its fee and the next token. The router walks it
// while a whole pool is left, and never looks at what lies behind.
constexpr std::size_t token_size = 20;
constexpr std::size_t pool_size = 23;

std::size_t pools_in(base::ByteView path)
{
    return path.size() < token_size ? 0 : (path.size() - token_size) / pool_size;
}

std::string fee_text(base::ByteView fee)
{
    return trim_trailing_zeros(format_units(base::u256_from_big_endian(fee), 4)) + "%";
}

// The fee is that of the pool beside the token that goes in.
Route v3_route(base::ByteView path, std::size_t pools, bool starts_with_input)
{
    const auto first = base::to_array<20>(path.first(token_size));
    const auto last = base::to_array<20>(path.subspan(pools * pool_size, token_size));
    const auto fee = fee_text(path.subspan(starts_with_input ? token_size : pools * pool_size - 3, 3));
    auto through =
        pools == 1 ? fmt::format("via V3 ({} fee)", fee) : fmt::format("via V3 ({} hops, first fee {})", pools, fee);
    return {starts_with_input ? first : last, starts_with_input ? last : first, std::move(through),
            create_text_field("Fee Tier", fee)};
}

SignablePayloadField show_bad_path(std::string_view title, base::ByteView path, base::ByteView input)
{
    auto field = text_field(title, fmt::format("Path length: {} bytes (expected 20 + N*23)", path.size()));
    field.common.fallback_text = fmt::format("{}: Invalid path, input: {}", title, prefixed_hex(input));
    return field;
}

template<bool ExactIn>
Shown v3_swap(std::string_view title, base::ByteView input, const RouterTexts& texts)
{
    const auto arguments = abi::decode<Address, base::U256, base::U256, base::ByteView, bool>(input);
    if (!arguments)
        return std::nullopt;
    const auto& [recipient, exact, limit, path, signer_pays] = *arguments;
    const auto pools = pools_in(path);
    if (pools == 0)
        return show_bad_path(title, path, input);
    const auto show = ExactIn ? show_exact_in : show_exact_out;
    return show(title, {recipient, exact, limit, signer_pays}, v3_route(path, pools, ExactIn), texts);
}

// The pool may have got its tokens from an earlier command.
SignablePayloadField show_already_paid(std::string_view title, const Swap& swap, const Route& route,
                                       const RouterTexts& texts)
{
    const Side in{"Input Amount", "already paid", fmt::format("the {} already paid", texts.name(route.in))};
    return show_swap(title, {swap.recipient, swap.exact, swap.limit, true}, route, in,
                     at_least(route.out, swap.limit, texts), texts);
}

template<bool ExactIn>
Shown v2_swap(std::string_view title, base::ByteView input, const RouterTexts& texts)
{
    const auto arguments = abi::decode<Address, base::U256, base::U256, std::vector<Address>, bool>(input);
    if (!arguments)
        return std::nullopt;
    const auto& [recipient, exact, limit, path, signer_pays] = *arguments;
    if (path.empty()) {
        auto field = text_field(title, "Swap path is empty");
        field.common.fallback_text = fmt::format("{}: Empty path", title);
        return field;
    }
    const auto hops = path.size() - 1;
    const Route route{path.front(), path.back(), fmt::format("via V2 ({} hops)", hops),
                      create_text_field("Hops", std::to_string(hops))};
    const auto show = !ExactIn ? show_exact_out : exact == 0 ? show_already_paid : show_exact_in;
    return show(title, {recipient, exact, limit, signer_pays}, route, texts);
}

// Payments. Each is a token, a recipient and a number.

Shown sweep(std::string_view title, base::ByteView input, const RouterTexts& texts)
{
    const auto arguments = abi::decode<Address, Address, base::U256>(input);
    if (!arguments)
        return std::nullopt;
    const auto& [token, recipient, minimum] = *arguments;
    return text_field(title, fmt::format("Sweep >={} to {}", texts.amount_and_name(token, minimum),
                                         RouterTexts::recipient(recipient)));
}

Shown transfer(std::string_view title, base::ByteView input, const RouterTexts& texts)
{
    const auto arguments = abi::decode<Address, Address, base::U256>(input);
    if (!arguments)
        return std::nullopt;
    const auto& [token, recipient, amount] = *arguments;
    return text_field(title, fmt::format("Transfer {} from the router to {}", texts.spent_and_name(token, amount),
                                         RouterTexts::recipient(recipient)));
}

Shown permit2_transfer_from(std::string_view title, base::ByteView input, const RouterTexts& texts)
{
    const auto arguments = abi::decode<Address, Address, abi::Uint<160>>(input);
    if (!arguments)
        return std::nullopt;
    const auto& [token, recipient, amount] = *arguments;
    return text_field(title,
                      fmt::format("Transfer {} from the signer to {}", texts.amount_and_name(token, amount.value),
                                  RouterTexts::recipient(recipient)));
}

// A number of hundredths of a percent.
std::string portion_text(const base::U256& portion)
{
    if ((portion >> 128) != 0)
        return base::decimal(portion) + " bips (raw)";
    return format_units(portion, 2) + (portion < 100 ? "00%" : "%");
}

Shown pay_portion(std::string_view title, base::ByteView input, const RouterTexts& texts)
{
    const auto arguments = abi::decode<Address, Address, base::U256>(input);
    if (!arguments)
        return std::nullopt;
    const auto& [token, recipient, portion] = *arguments;
    const auto summary = fmt::format("Pay {} of {} to {}", portion_text(portion), texts.name(token),
                                     RouterTexts::recipient_checksummed(recipient));
    return create_preview_field(title, summary,
                                {create_text_field("Token", texts.name(token)),
                                 create_text_field("Percentage", portion_text(portion)),
                                 create_text_field("Recipient", RouterTexts::recipient(recipient))});
}

// Wrapping. The titles name the chain's own coin in place of ETH.

Shown wrap(std::string_view, base::ByteView input, const RouterTexts& texts)
{
    const auto arguments = abi::decode<Address, base::U256>(input);
    if (!arguments)
        return std::nullopt;
    const auto& [recipient, amount] = *arguments;
    const auto coin = texts.name(RouterTexts::coin);
    return text_field("Wrap " + coin,
                      fmt::format("Wrap {} to W{} for {}", texts.spent_and_name(RouterTexts::coin, amount), coin,
                                  RouterTexts::recipient(recipient)));
}

Shown unwrap(std::string_view, base::ByteView input, const RouterTexts& texts)
{
    const auto arguments = abi::decode<Address, base::U256>(input);
    if (!arguments)
        return std::nullopt;
    const auto& [recipient, minimum] = *arguments;
    const auto coin = texts.name(RouterTexts::coin);
    const auto amount = texts.amount(RouterTexts::coin, minimum);
    auto least = create_text_field("Minimum Amount", fmt::format(">={} W{}", amount, coin));
    least.signable_payload_field.common.fallback_text = amount;
    return create_preview_field(
        "Unwrap W" + coin,
        fmt::format("Unwrap >={} W{} to {} for {}", amount, coin, coin, RouterTexts::recipient_checksummed(recipient)),
        {std::move(least), create_text_field("Recipient", RouterTexts::recipient(recipient))});
}

Shown permit2_permit(std::string_view, base::ByteView input, const RouterTexts& texts)
{
    return permit2::visualize_permit(input, texts.tokens());
}

constexpr Command commands[] = {
    {0x00, "V3SwapExactIn", "V3 Swap Exact In", v3_swap<true>},
    {0x01, "V3SwapExactOut", "V3 Swap Exact Out", v3_swap<false>},
    {0x02, "Permit2TransferFrom", "Permit2 Transfer From", permit2_transfer_from},
    {0x03, "Permit2PermitBatch"},
    {0x04, "Sweep", "Sweep", sweep},
    {0x05, "Transfer", "Transfer", transfer},
    {0x06, "PayPortion", "Pay Portion", pay_portion},
    {0x08, "V2SwapExactIn", "V2 Swap Exact In", v2_swap<true>},
    {0x09, "V2SwapExactOut", "V2 Swap Exact Out", v2_swap<false>},
    {0x0a, "Permit2Permit", "Permit2 Permit", permit2_permit},
    {0x0b, "WrapEth", "Wrap ETH", wrap},
    {0x0c, "UnwrapWeth", "Unwrap WETH", unwrap},
    {0x0d, "Permit2TransferFromBatch"},
    {0x0e, "BalanceCheckErc20"},
    {0x10, "V4Swap"},
    {0x11, "V3PositionManagerPermit"},
    {0x12, "V3PositionManagerCall"},
    {0x13, "V4InitializePool"},
    {0x14, "V4PositionManagerCall"},
    {0x21, "ExecuteSubPlan"},
};

} // namespace

const Command* find_command(std::uint8_t code)
{
    const auto* command = std::ranges::find(commands, code, &Command::code);
    return command == std::end(commands) ? nullptr : command;
}

} // namespace quorvant_ethereum::uniswap
