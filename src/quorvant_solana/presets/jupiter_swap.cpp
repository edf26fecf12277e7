#include "quorvant/field_builders.h"
#include "quorvant_solana/presets.h"
#include "quorvant_solana/presets/layouts.h"
#include "quorvant_solana/presets/recipient.h"
#include "quorvant_solana/tokens.h"

#include <algorithm>
#include <limits>

#include <fmt/format.h>

namespace quorvant_solana::presets
{
namespace
{

using namespace quorvant::field_builders;
using quorvant::AnnotatedPayloadField;
using quorvant::Completeness;

// The instructions that swap, and the arguments that hold the amounts of the input and the output. Without an argument
// for the input, the swap takes all that the account has above the balance noted in a ledger on the chain.
constexpr struct Route {
    std::string_view name;
    std::string_view title;
    const char* in = "in_amount";
    const char* out = "quoted_out_amount";

    constexpr bool has_exact_output() const { return std::string_view(out) == "out_amount"; }
} routes[] = {
    {"route", "Jupiter Swap"},
    {"exact_out_route", "Jupiter Exact Out Route", "quoted_in_amount", "out_amount"},
    {"shared_accounts_route", "Jupiter Shared Accounts Route"},
    {"shared_accounts_exact_out_route", "Jupiter Shared Accounts Exact Out Route", "quoted_in_amount", "out_amount"},
    {"route_with_token_ledger", "Jupiter Token Ledger Route", nullptr},
    {"shared_accounts_route_with_token_ledger", "Jupiter Shared Accounts Token Ledger Route", nullptr},
    {"route_v2", "Jupiter Swap V2"},
    {"exact_out_route_v2", "Jupiter Exact Out Route V2", "quoted_in_amount", "out_amount"},
    {"shared_accounts_route_v2", "Jupiter Shared Accounts Route V2"},
    {"shared_accounts_exact_out_route_v2", "Jupiter Shared Accounts Exact Out Route V2", "quoted_in_amount",
     "out_amount"},
};

// The fees and allowances of a swap, in hundredths of a percent, and what they are called.
constexpr struct {
    const char* argument;
    std::string_view label;
    std::string_view word;
} rates[] = {
    {"slippage_bps", "Slippage", "slippage"},
    {"platform_fee_bps", "Platform Fee", "platform fee"},
    {"positive_slippage_bps", "Positive Slippage", "positive slippage"},
};

// An amount of a token. Not every instruction names the token's mint.
struct Tokens {
    const Account* mint;
    std::optional<std::uint64_t> amount;

    std::string phrase() const
    {
        if (!amount)
            return "all above the token ledger's balance";
        if (!is_known(mint) || lookup_token(mint->text) != nullptr)
            return amount_with_unit(is_known(mint) ? mint->text : "", *amount);
        return fmt::format("{} base units of {}", *amount, truncate_address(mint->text));
    }

    void append_rows(Rows& rows, std::string_view side, std::string_view amount_label) const
    {
        const auto* known = is_known(mint) ? lookup_token(mint->text) : nullptr;
        const auto info = get_token_info(mint != nullptr ? mint->text : "", amount.value_or(0));
        if (mint != nullptr)
            rows.push_back(create_text_field(fmt::format("{} Token", side), info.symbol));
        const auto unit = known != nullptr ? info.symbol : "base units";
        rows.push_back(amount ? *create_amount_field(amount_label, info.amount, unit)
                              : marked(Completeness::Partial, create_text_field(amount_label, phrase())));
        if (is_known(mint))
            rows.push_back(create_text_field(fmt::format("{} Token Name", side), info.name));
        if (mint != nullptr)
            rows.push_back(create_text_field(fmt::format("{} Token Address", side), mint->text));
    }
};

std::string summary(const Route& route, const Tokens& in, const Tokens& out, const Described& described)
{
    std::string text = fmt::format("{}: From {} To {} (", route.title, in.phrase(), out.phrase());
    for (const auto& rate : rates) {
        const auto points = described.number(rate.argument).value_or(0);
        if (points != 0 || rate.word == "slippage")
            text += fmt::format("{}{}: {}bps", text.ends_with('(') ? "" : ", ", rate.word, points);
    }
    return text + ")";
}

// The user's account on one side of the swap; its name depends on the instruction.
const Account* token_account(const Described& described, std::string_view side)
{
    const auto* account = described.account(fmt::format("{}_token_account", side));
    return account != nullptr ? account : described.account(fmt::format("user_{}_token_account", side));
}

const Account* authority_of(const Described& described)
{
    return described.account("user_transfer_authority");
}

// The mint that the instruction names for the input, if the input comes from the signer's associated account for that
// mint. Only the chain knows which token any other account holds.
const Account* source_mint(const Described& described)
{
    const auto* mint = described.account("source_mint");
    return is_derived(token_account(described, "source"), authority_of(described), mint) ? mint : nullptr;
}

// The program doesn't promise the quoted amount, but only one that differs from it by the slippage at most. The quote
// already counts the platform's fee.
AnnotatedPayloadField create_limit_field(const Described& described, const Route& route, const Tokens& in,
                                         const Tokens& out)
{
    constexpr base::U128 whole = 10'000;
    const base::U128 slippage = described.number("slippage_bps").value_or(0);
    if (!route.has_exact_output()) {
        const auto least = *out.amount * (whole - std::min(slippage, whole)) / whole;
        return create_text_field("Minimum received", Tokens{out.mint, static_cast<std::uint64_t>(least)}.phrase());
    }
    const auto most = std::min<base::U128>((*in.amount * (whole + slippage) + whole - 1) / whole,
                                           std::numeric_limits<std::uint64_t>::max());
    return create_text_field("Maximum paid", Tokens{in.mint, static_cast<std::uint64_t>(most)}.phrase());
}

void append_rates(Rows& rows, const Described& described)
{
    for (const auto& rate : rates) {
        const auto points = described.number(rate.argument).value_or(0);
        if (points != 0 || rate.word == "slippage")
            rows.push_back(*create_number_field(rate.label, std::to_string(points), "bps"));
    }
}

} // namespace

void jupiter_swap(const Described& described, Shown& shown)
{
    const auto* route = std::ranges::find(routes, described.idl->name, &Route::name);
    if (route == std::end(routes))
        return;
    const auto in_amount = route->in != nullptr ? described.number(route->in) : std::nullopt;
    const auto out_amount = described.number(route->out);
    if (!out_amount || (route->in != nullptr && !in_amount))
        return;
    const Tokens in{source_mint(described), in_amount};
    const Tokens out{described.account("destination_mint"), out_amount};

    shown.title = summary(*route, in, out, described);
    shown.condensed = {create_text_field("Instruction", shown.title)};
    shown.expanded = {create_text_field("Program ID", described.instruction->program.text)};
    in.append_rows(shown.expanded, "Input", "Input Amount");
    out.append_rows(shown.expanded, "Output", "Quoted Output Amount");
    shown.expanded.push_back(create_limit_field(described, *route, in, out));
    if (const auto* recipient = token_account(described, "destination"))
        shown.expanded.push_back(
            create_recipient_field(*recipient, ownership(described, *recipient, authority_of(described), out.mint)));
    append_rates(shown.expanded, described);
    accounts(shown.expanded, described);
    shown.expanded.push_back(create_raw_data_field(described.instruction->data));
}

} // namespace quorvant_solana::presets
