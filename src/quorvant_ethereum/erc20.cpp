/*
 * Shows token calls from a table that pairs selectors with a title, a summary pattern and up to
 * three arguments. visualize_tx_commands finds the entry, then walks its arguments in order with
 * one reader, gathering a text and a row for each. The texts fill the pattern and the rows go
 * below it. One unreadable argument gives up the whole call, leaving the caller to show it in
 * another way.
 */
#include "quorvant_ethereum/erc20.h"

#include "base/hex.h"
#include "quorvant/field_builders.h"
#include "quorvant_ethereum/abi/reader.h"

#include <algorithm>
#include <array>
#include <string>
#include <string_view>
#include <vector>

#include <fmt/format.h>

namespace quorvant_ethereum::erc20
{
namespace
{

using namespace quorvant::field_builders;
using quorvant::AnnotatedPayloadField;

// The order matters: moves_tokens takes Amount and whatever follows it for amounts. None marks an
// unused place.
enum class Kind : std::uint8_t { None, Address, Amount, AmountOrId };

struct Argument {
    std::string_view label;
    Kind kind = Kind::None;
};

constexpr Argument amount{"Amount", Kind::Amount};
constexpr Argument amount_or_id{"Amount", Kind::AmountOrId}; // ERC-721 has the same call with a token's id

constexpr Argument address(std::string_view label)
{
    return {label, Kind::Address};
}

struct Call {
    abi::Selector selector;
    std::string_view title;
    std::string_view summary; // {0} stands for the first argument, and so on
    // In calldata order and filled from the front, since the first None ends the list. The summary
    // may name them in another order, as "Transfer {1} to {0}" does.
    std::array<Argument, 3> arguments;
};

constexpr Call calls[] = {
    {{0x06, 0xfd, 0xde, 0x03}, "ERC20 Name", "Query token name", {}},
    {{0x95, 0xd8, 0x9b, 0x41}, "ERC20 Symbol", "Query token symbol", {}},
    {{0x31, 0x3c, 0xe5, 0x67}, "ERC20 Decimals", "Query token decimals", {}},
    {{0x18, 0x16, 0x0d, 0xdd}, "ERC20 TotalSupply", "Query total token supply", {}},
    {{0x70, 0xa0, 0x82, 0x31}, "ERC20 BalanceOf", "Query balance of {0}", {address("Account")}},
    {{0xdd, 0x62, 0xed, 0x3e},
     "ERC20 Allowance",
     "Query allowance for {1} by {0}",
     {address("Owner"), address("Spender")}},
    {{0x09, 0x5e, 0xa7, 0xb3}, "ERC20 Approve", "Approve {0} to spend {1}", {address("Spender"), amount_or_id}},
    {{0xa9, 0x05, 0x9c, 0xbb}, "ERC20 Transfer", "Transfer {1} to {0}", {address("Recipient"), amount}},
    {{0x23, 0xb8, 0x72, 0xdd},
     "ERC20 TransferFrom",
     "Transfer {2} from {0} to {1}",
     {address("Sender"), address("Recipient"), amount_or_id}},
};

// Approvals count as well, because they also carry an amount.
bool moves_tokens(const Call& call)
{
    return std::ranges::any_of(call.arguments, [](const Argument& a) { return a.kind >= Kind::Amount; });
}

// The text of an argument in the summary, and the row of the argument.
struct Shown {
    std::string text;
    AnnotatedPayloadField row;
};

Shown show_amount(const Argument& argument, const base::U256& number, const Tokens& tokens, const Address& token)
{
    const auto digits = base::decimal(number);
    // A number that the registry can format is shown in the token's own units; the cases below are
    // for the others.
    if (const auto formatted = tokens.format_token_amount_u256(token, number))
        return {tokens.amount_and_name(token, number),
                *create_amount_field(argument.label, *formatted, tokens.name(token))};
    // An approval of 23 then reads "23 (base units, or the id of a token)". A plain transfer has
    // kind Amount and goes on to the last case.
    if (argument.kind == Kind::AmountOrId) // only the contract decides which
        return {digits + " (base units, or the id of a token)",
                marked(quorvant::Completeness::Partial, *create_number_field("Amount or Token ID", digits, ""))};
    return {Tokens::base_units(number), *create_amount_field(argument.label, digits, "base units")};
}

// Moves the reader forward, so it must be called once for each argument, in order.
std::optional<Shown> show(const Argument& argument, abi::Reader& reader, const Tokens& tokens, const Address& token)
{
    if (argument.kind == Kind::Address) {
        Address who;
        if (!reader.read(who))
            return std::nullopt;
        return Shown{base::prefixed_hex(who), create_address_field(argument.label, base::prefixed_hex(who))};
    }
    base::U256 number;
    if (!reader.read(number))
        return std::nullopt;
    return show_amount(argument, number, tokens, token);
}

} // namespace

std::optional<quorvant::SignablePayloadField> visualize_tx_commands(const Tokens& tokens, base::ByteView calldata,
                                                                    const Address& token)
{
    const auto selector = abi::selector(calldata);
    const auto* call = std::ranges::find(calls, selector, &Call::selector);
    // An unknown contract may merely share a selector, so its queries are not shown: "Query token
    // name" needs a known token, while a transfer does not.
    if (call == std::end(calls) || !(tokens.knows(token) || moves_tokens(*call)))
        return std::nullopt;

    std::size_t allowance = calldata.size();
    // The arguments start after the four bytes of the selector.
    abi::Reader reader(calldata.subspan(4), allowance);
    std::array<std::string, 3> texts;
    std::vector<AnnotatedPayloadField> rows;
    for (const auto& argument : call->arguments) {
        if (argument.kind == Kind::None)
            break;
        auto shown = show(argument, reader, tokens, token);
        if (!shown)
            return std::nullopt;
        // The number of rows so far is the position of this argument, so the text has to be stored
        // before the row is added.
        texts[rows.size()] = std::move(shown->text);
        rows.push_back(std::move(shown->row));
    }
    // The pattern comes from the table at run time, hence fmt::runtime. Texts without an argument
    // stay empty, and the pattern does not refer to them.
    return create_preview_field(call->title, fmt::format(fmt::runtime(call->summary), texts[0], texts[1], texts[2]),
                                std::move(rows));
}

} // namespace quorvant_ethereum::erc20
