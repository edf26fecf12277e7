/*
 * Turns the arguments of a router command into the fields that a signer reads, and updates the
 * running `RouterBalance` on the way. `find_command` gives the row for a code, whose `show`
 * decodes the input and calls one of the functions below. Swaps are reduced to a `Route` and two
 * `Side`s, which `show_swap` lays out; payments and wrapping take from the balance and give to the
 * recipient. Commands have to be shown in the order in which they run, since a later one starts
 * from the balance that the earlier ones left.
 */
#include "quorvant_ethereum/uniswap/router_commands.h"

#include "base/decimal.h"
#include "base/hex.h"
#include "quorvant/field_builders.h"
#include "quorvant_ethereum/abi/reader.h"
#include "quorvant_ethereum/format.h"
#include "quorvant_ethereum/uniswap/config.h"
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

AnnotatedPayloadField paid_by_router()
{
    return create_text_field("Paid From", "the router's own balance");
}

// Swaps.

// The way from the token that goes in to the one that comes out.
struct Route {
    Address in;
    Address out;
    // The part of the summary that names the pools, such as "via V2 (2 hops)".
    std::string through;
    // A row of its own for the route: the fee for the third version's pools, the number of hops
    // for the second's.
    AnnotatedPayloadField detail;
};

// What goes in or comes out, for its row and, with its token, for the summary.
struct Side {
    // A view that owns nothing, so it has to point to text that outlives the side, such as a
    // literal.
    std::string_view label;
    std::string text;
    std::string text_with_token;
    // Applies to the row of this side, not to the whole swap.
    quorvant::Completeness completeness = quorvant::Completeness::Complete;
};

// Expects the caller to have taken any certain input out of the balance already. The order matters
// when a route ends with the token it began with, because `give` fills that token's balance to the
// limit.
SignablePayloadField show_swap(const CommandContext& swap, const Route& route, const Side& in, const Side& out,
                               const Address& recipient, bool router_pays)
{
    // The real output isn't known beforehand, as a minimum is no upper limit, so the most that is
    // possible is recorded. This has an effect only if the recipient is the router.
    swap.balance.give(recipient, route.out, RouterBalance::any);
    const auto to = RouterTexts::recipient(recipient);
    std::vector rows{create_text_field("Input Token", swap.texts.name(route.in)),
                     marked(in.completeness, create_text_field(in.label, in.text)),
                     create_text_field("Output Token", swap.texts.name(route.out)),
                     marked(out.completeness, create_text_field(out.label, out.text)),
                     route.detail,
                     create_text_field("Recipient", to)};
    if (router_pays)
        rows.push_back(paid_by_router());
    const auto summary = fmt::format("Swap {} for {} {} to {}{}", in.text_with_token, out.text_with_token,
                                     route.through, to, router_pays ? ", paid from the router's own balance" : "");
    return create_preview_field(swap.title, summary, std::move(rows));
}

Side exactly(std::string_view label, const Address& token, const base::U256& amount, const RouterTexts& texts)
{
    return {label, texts.amount(token, amount), texts.amount_and_name(token, amount)};
}

// The limit is put directly before the number, so that a minimum reads as ">=" and a maximum as
// "<=" followed by the amount.
Side limited(std::string_view label, std::string_view limit, const Address& token, const base::U256& amount,
             const RouterTexts& texts)
{
    return {label, fmt::format("{}{}", limit, texts.amount(token, amount)),
            fmt::format("{}{}", limit, texts.amount_and_name(token, amount))};
}

// A signer can also pay "as much as the router holds". Others can raise that amount beforehand by sending tokens to the
// router, so it isn't certain.
Side spent(const Address& token, const base::U256& amount, bool signer_pays, const RouterTexts& texts)
{
    // If the router itself pays its whole balance, the amount depends on what it holds but costs
    // the signer nothing more, so that case counts as complete.
    const bool is_open = signer_pays && amount == RouterTexts::whole_balance;
    const auto* payer = is_open ? " (paid by the signer)" : "";
    return {"Input Amount", texts.spent(token, amount) + payer, texts.spent_and_name(token, amount) + payer,
            is_open ? quorvant::Completeness::Partial : quorvant::Completeness::Complete};
}

SignablePayloadField show_exact_in(const CommandContext& swap, const Route& route, const base::U256& amount,
                                   const base::U256& minimum, const Address& recipient, bool signer_pays)
{
    if (!signer_pays) // if the pool runs dry, the router keeps a rest; the minimum output is certain all the same
        swap.balance.take(route.in, amount);
    return show_swap(swap, route, spent(route.in, amount, signer_pays, swap.texts),
                     limited("Minimum Output", ">=", route.out, minimum, swap.texts), recipient, !signer_pays);
}

// Nothing is taken from the balance even if the router pays: only a maximum is known, and the swap
// may use less. Note that the last argument is true when the router pays, whereas that of
// `show_exact_in` is true when the signer does.
SignablePayloadField show_exact_out(const CommandContext& swap, const Route& route, const base::U256& amount,
                                    const base::U256& maximum, const Address& recipient, bool router_pays)
{
    return show_swap(swap, route, limited("Maximum Input", "<=", route.in, maximum, swap.texts),
                     exactly("Output Amount", route.out, amount, swap.texts), recipient, router_pays);
}

// A path of the third version's pools is a token, then for each pool its fee and the next token. The router walks it
// while a whole pool is left, and never looks at what lies behind.
constexpr std::size_t token_size = 20;
constexpr std::size_t fee_size = 3;
// What each further pool adds to a path: one pool makes 20 + 23 = 43 bytes, two make 66.
constexpr std::size_t pool_size = fee_size + token_size;

// A path shorter than one token is caught first, because the unsigned subtraction would wrap to a
// huge count. The division drops an incomplete pool at the end: 43 and 50 bytes both give 1, while
// 20 bytes give 0.
std::size_t pools_in(base::ByteView path)
{
    return path.size() < token_size ? 0 : (path.size() - token_size) / pool_size;
}

// The fee shown is that of the pool that takes the input token. The path begins with that token or ends with it.
Route v3_route(base::ByteView path, bool from_input)
{
    // There must be at least one pool, which both callers check. With none, the offset of the fee
    // would wrap below zero when counted from the end.
    const auto pools = pools_in(path);
    const auto first = base::to_array<20>(path.first(token_size));
    // The end is that of the last whole pool, not of the bytes: with two pools this token starts
    // at 46, whatever follows it.
    const auto last = base::to_array<20>(path.subspan(pools * pool_size, token_size));
    // With two pools the fees lie at 20 and 43. The first belongs to the input's pool if the path
    // starts with the input, the second, at 2 * 23 - 3, if it ends with it.
    const auto fee_bytes = path.subspan(from_input ? token_size : pools * pool_size - fee_size, fee_size);
    // The pools count fees in millionths, so four decimals turn them into percent: 3000 becomes
    // 0.3 and 500 becomes 0.05.
    const auto fee = base::trim_zeros(format_units(base::u256_from_big_endian(fee_bytes), 4));
    auto through =
        pools == 1 ? fmt::format("via V3 ({}% fee)", fee) : fmt::format("via V3 ({} hops, first fee {}%)", pools, fee);
    return {from_input ? first : last, from_input ? last : first, std::move(through),
            create_text_field("Fee Tier", fee + "%")};
}

// Adds the raw input to the fallback text, so that the signer can still see the bytes that
// couldn't be explained. The balance isn't touched.
SignablePayloadField show_bad_path(const CommandContext& swap, base::ByteView path)
{
    return marked(
        quorvant::Completeness::Undecoded,
        create_text_field(swap.title, fmt::format("Path length: {} bytes (expected 20 + N*23)", path.size()),
                          fmt::format("{}: Invalid path, input: {}", swap.title, base::prefixed_hex(swap.input))));
}

// The check has to come before `v3_route`, which cuts the path without looking at its length.
SignablePayloadField v3_swap_exact_in(const CommandContext& swap, const Address& recipient, const base::U256& amount,
                                      const base::U256& minimum, base::ByteView path, bool signer_pays)
{
    if (pools_in(path) == 0)
        return show_bad_path(swap, path);
    return show_exact_in(swap, v3_route(path, true), amount, minimum, recipient, signer_pays);
}

// A path for an exact output runs backwards, from the token that comes out to the one that goes
// in, hence the false. The encoded flag says that the signer pays, so it is negated for
// `show_exact_out`.
SignablePayloadField v3_swap_exact_out(const CommandContext& swap, const Address& recipient, const base::U256& amount,
                                       const base::U256& maximum, base::ByteView path, bool signer_pays)
{
    if (pools_in(path) == 0)
        return show_bad_path(swap, path);
    return show_exact_out(swap, v3_route(path, false), amount, maximum, recipient, !signer_pays);
}

// A path of the second version's pools is the tokens alone.
using Path = std::vector<Address>;

// The path mustn't be empty, or the count would wrap and `front` would have nothing to return.
// Three tokens make two hops; a single token makes none and is both input and output.
Route v2_route(const Path& path)
{
    const auto hops = path.size() - 1;
    return {path.front(), path.back(), fmt::format("via V2 ({} hops)", hops),
            create_text_field("Hops", std::to_string(hops))};
}

SignablePayloadField show_empty_path(const CommandContext& swap)
{
    return marked(quorvant::Completeness::Undecoded,
                  create_text_field(swap.title, "Swap path is empty", fmt::format("{}: Empty path", swap.title)));
}

// Here the path is a list of addresses that already runs from input to output, as it does for an
// exact output too, so neither needs the reversal of the third version's paths.
SignablePayloadField v2_swap_exact_in(const CommandContext& swap, const Address& recipient, const base::U256& amount,
                                      const base::U256& minimum, const Path& path, bool signer_pays)
{
    if (path.empty())
        return show_empty_path(swap);
    const auto route = v2_route(path);
    if (amount != 0)
        return show_exact_in(swap, route, amount, minimum, recipient, signer_pays);
    // An earlier command has sent the pool its tokens, so nobody pays now.
    const Side paid{"Input Amount", "already paid", fmt::format("the {} already paid", swap.texts.name(route.in))};
    // The false leaves out the note that the router pays. For the same reason nothing is taken
    // from the balance in this case.
    return show_swap(swap, route, paid, limited("Minimum Output", ">=", route.out, minimum, swap.texts), recipient,
                     false);
}

SignablePayloadField v2_swap_exact_out(const CommandContext& swap, const Address& recipient, const base::U256& amount,
                                       const base::U256& maximum, const Path& path, bool signer_pays)
{
    if (path.empty())
        return show_empty_path(swap);
    return show_exact_out(swap, v2_route(path), amount, maximum, recipient, !signer_pays);
}

// Payments.

// Commands with a minimum move this amount, however low the minimum is.
constexpr std::string_view everything = "all that the router holds";

// The router reads only the low 160 bits of this minimum.
SignablePayloadField sweep(const CommandContext& payment, const Address& token, const Address& recipient,
                           const abi::Uint<160>& minimum)
{
    // The argument is evaluated first, so the tokens leave the balance before they may return to
    // it. If 5 are held, a sweep to the signer leaves 0, and one to the router itself ends at 5
    // again. The minimum plays no part in this.
    payment.balance.give(recipient, token, payment.balance.take(token, RouterTexts::whole_balance));
    return create_text_field(payment.title,
                             fmt::format("Sweep >={} to {} ({})", payment.texts.amount_and_name(token, minimum.value),
                                         RouterTexts::recipient(recipient), everything));
}

SignablePayloadField transfer(const CommandContext& payment, const Address& token, const Address& recipient,
                              const base::U256& amount)
{
    // `take` resolves the marker for the whole balance, so `give` gets a real amount. The text
    // below uses the original argument, so that the marker is put into words.
    payment.balance.give(recipient, token, payment.balance.take(token, amount));
    return create_text_field(payment.title, fmt::format("Transfer {} from the router to {}",
                                                        payment.texts.spent_and_name(token, amount),
                                                        RouterTexts::recipient(recipient)));
}

SignablePayloadField permit2_transfer_from(const CommandContext& payment, const Address& token,
                                           const Address& recipient, const abi::Uint<160>& amount)
{
    // These tokens come from the signer, so there is nothing to take from the router first.
    payment.balance.give(recipient, token, amount.value);
    return create_text_field(payment.title, fmt::format("Transfer {} from the signer to {}",
                                                        payment.texts.amount_and_name(token, amount.value),
                                                        RouterTexts::recipient(recipient)));
}

// A hundred basis points are one percent, so two decimals do the conversion: 250 is 2.5 percent.
// Below one percent two more zeros are added after the digits.
std::string percentage(const base::U256& basis_points)
{
    // A figure of more than 128 bits makes no sense as a share, so it is given as the raw number.
    if ((basis_points >> 128) != 0)
        return base::decimal(basis_points) + " bips (raw)";
    return format_units(basis_points, 2) + (basis_points < 100 ? "00%" : "%");
}

// The balance is left as it is. What goes out is a share of a holding of which only the upper
// limit is known, and that limit still holds after a payment.
SignablePayloadField pay_portion(const CommandContext& payment, const Address& token, const Address& recipient,
                                 const base::U256& basis_points)
{
    const auto name = payment.texts.name(token);
    const auto portion = percentage(basis_points);
    return create_preview_field(
        payment.title, fmt::format("Pay {} of {} to {}", portion, name, RouterTexts::recipient_checksummed(recipient)),
        {create_text_field("Token", name), create_text_field("Percentage", portion),
         create_text_field("Recipient", RouterTexts::recipient(recipient)), paid_by_router()});
}

// Wrapping, of whatever coin the chain has.

Address wrapped_coin(const CommandContext& wrapping)
{
    // The qualifier is needed: inside this namespace the bare name means this very function, which
    // hides the lookup by chain id.
    return uniswap::wrapped_coin(wrapping.texts.tokens().chain_id());
}

SignablePayloadField wrap_eth(const CommandContext& wrapping, const Address& recipient, const base::U256& amount)
{
    // Wrapping is one to one, so what is taken as coin is also the most that can arrive as the
    // wrapped token.
    wrapping.balance.give(recipient, wrapped_coin(wrapping), wrapping.balance.take(RouterTexts::coin, amount));
    // The heading uses the symbol of the chain's coin instead of the title in the table, which
    // names ETH on any chain.
    const auto coin = wrapping.texts.name(RouterTexts::coin);
    return create_text_field("Wrap " + coin, fmt::format("Wrap {} to W{} for {}",
                                                         wrapping.texts.spent_and_name(RouterTexts::coin, amount), coin,
                                                         RouterTexts::recipient(recipient)));
}

// Unwrapping moves the router's whole holding of the wrapped token, so the minimum is shown but
// never used as the amount that moves.
SignablePayloadField unwrap_weth(const CommandContext& wrapping, const Address& recipient, const base::U256& minimum)
{
    wrapping.balance.give(recipient, RouterTexts::coin,
                          wrapping.balance.take(wrapped_coin(wrapping), RouterTexts::whole_balance));
    const auto coin = wrapping.texts.name(RouterTexts::coin);
    const auto amount = wrapping.texts.amount(RouterTexts::coin, minimum);
    return create_preview_field("Unwrap W" + coin,
                                fmt::format("Unwrap >={} W{} to {} for {} ({})", amount, coin, coin,
                                            RouterTexts::recipient_checksummed(recipient), everything),
                                {create_text_field("Minimum Amount", fmt::format(">={} W{}", amount, coin), amount),
                                 create_text_field("Recipient", RouterTexts::recipient(recipient)),
                                 create_text_field("Amount", everything)});
}

// Has the signature of `Command::show` itself and so goes into the table without `abi::reading`.
// It passes on the tokens, since the Permit2 functions know nothing of a `CommandContext`.
std::optional<SignablePayloadField> permit2_permit(const CommandContext& command, base::ByteView input)
{
    return permit2::visualize_permit(command.texts.tokens(), input);
}

// Rows without a `show` give a command its name but leave the arguments unexplained. The table
// doesn't know about router versions: from 0x10 on it describes the later routers, so a caller has
// to ask `is_first_router` before it relies on those rows.
constexpr Command commands[] = {
    {0x00, "V3SwapExactIn", "V3 Swap Exact In", abi::reading<v3_swap_exact_in>},
    {0x01, "V3SwapExactOut", "V3 Swap Exact Out", abi::reading<v3_swap_exact_out>},
    {0x02, "Permit2TransferFrom", "Permit2 Transfer From", abi::reading<permit2_transfer_from>},
    {0x03, "Permit2PermitBatch"},
    {0x04, "Sweep", "Sweep", abi::reading<sweep>},
    {0x05, "Transfer", "Transfer", abi::reading<transfer>},
    {0x06, "PayPortion", "Pay Portion", abi::reading<pay_portion>},
    {0x08, "V2SwapExactIn", "V2 Swap Exact In", abi::reading<v2_swap_exact_in>},
    {0x09, "V2SwapExactOut", "V2 Swap Exact Out", abi::reading<v2_swap_exact_out>},
    {0x0a, "Permit2Permit", "Permit2 Permit", permit2_permit},
    {0x0b, "WrapEth", "Wrap ETH", abi::reading<wrap_eth>},
    {0x0c, "UnwrapWeth", "Unwrap WETH", abi::reading<unwrap_weth>},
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

// The pointer leads into a constant table that lasts as long as the program, so nobody has to free
// it. Gaps between the codes, such as 0x07, yield null.
const Command* find_command(std::uint8_t code)
{
    const auto* command = std::ranges::find(commands, code, &Command::code);
    return command == std::end(commands) ? nullptr : command;
}

} // namespace quorvant_ethereum::uniswap
