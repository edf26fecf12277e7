/*
 * Puts the calls that supply, mint, withdraw or redeem at Jupiter Lend into plain words.
 * read_action matches the instruction to the table of calls and gathers amount, bound, mints and
 * recipient in a UserAction, whose methods write the title and the rows. If anything it needs is
 * missing, jupiter_earn leaves the earlier layout untouched. Otherwise it replaces the title and
 * the condensed rows and puts the same rows in front of the expanded ones. The summary is set only
 * if the recipient check yields Own.
 */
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

// The greatest number is no real quantity here: as an amount it reads as the entire balance, and
// as an upper bound it reads as no limit.
constexpr auto everything = std::numeric_limits<std::uint64_t>::max();

// What is lent, and the token that stands for it meanwhile.
enum class Side : std::uint8_t { Underlying, Receipt };

// Each kind of call fixes the amount of one token and leaves the other to the rate. The amount
// belongs to the first, the exchange and the limit to the second.
struct Action {
    std::string_view name;
    std::string_view title; // {0} is the symbol of the underlying token, {1} that of the receipt
    Side amount;            // the token that the amount counts
    // The recipient's account is checked against the mint of this side.
    Side received;
    std::string_view exchange; // what happens to the other token
    std::string_view limit;    // what the bound on the other token's amount is called
    // Set for the kinds whose bound is a maximum, where the greatest number excludes nothing. As a
    // minimum the same number would be the strictest bound, so deposit and redeem leave this
    // false.
    bool may_be_unlimited = false;
};

constexpr Action deposit{"Deposit",         "Supply {0} to Jupiter Lend", Side::Underlying, Side::Receipt, "Receive",
                         "Minimum received"};
constexpr Action mint{"Mint", "Mint {1} on Jupiter Lend", Side::Receipt, Side::Receipt, "Pay", "Maximum paid", true};
constexpr Action withdraw{
    "Withdraw", "Redeem {1} for {0} via Jupiter Lend", Side::Underlying, Side::Underlying, "Burn", "Maximum burned",
    true};
constexpr Action redeem{"Redeem",          "Redeem {1} via Jupiter Lend", Side::Receipt, Side::Underlying, "Receive",
                        "Minimum received"};

// The two calls of a pair share one Action and differ in whether an argument bounds the other
// token. Without such an argument the limit's name stays null.
constexpr struct Call {
    std::string_view instruction;
    const Action* action;
    const char* amount;
    const char* limit = nullptr;
} calls[] = {
    {"deposit", &deposit, "assets"},   {"deposit_with_min_amount_out", &deposit, "assets", "min_amount_out"},
    {"mint", &mint, "shares"},         {"mint_with_max_assets", &mint, "shares", "max_assets"},
    {"withdraw", &withdraw, "amount"}, {"withdraw_with_max_shares_burn", &withdraw, "amount", "max_shares_burn"},
    {"redeem", &redeem, "shares"},     {"redeem_with_min_amount_out", &redeem, "shares", "min_amount_out"},
};

// One of the calls with all that it takes to put it into words.
struct UserAction {
    const Action* action;
    std::uint64_t amount;
    std::optional<std::uint64_t> limit;
    // read_action fills this in the order of the enumerators, Underlying as 0 and Receipt as 1.
    // The methods dereference both pointers, so neither may be null.
    const Account* mints[2]; // by `Side`
    const Account* recipient;
    Ownership recipient_check;

    const TokenInfo* token(Side side) const { return lookup_token(mint_of(side)); }
    std::string_view mint_of(Side side) const { return mints[static_cast<std::size_t>(side)]->text; }
    std::string symbol(Side side) const
    {
        // A token that isn't in the table is named by its shortened mint address.
        return token(side) != nullptr ? std::string(token(side)->symbol) : truncate_address(mint_of(side));
    }

    // Comparing pointers works because the table refers to the constant itself. A withdrawal with
    // a bound isn't counted even at the greatest amount: it reads "entire balance" and keeps the
    // row for its bound.
    bool is_full_withdrawal() const { return action == &withdraw && amount == everything && !limit; }
    Side other_side() const { return action->amount == Side::Underlying ? Side::Receipt : Side::Underlying; }

    std::string title() const
    {
        // The text is chosen at run time, hence fmt::runtime. Symbols A and B make "Redeem B for A
        // via Jupiter Lend" of a withdrawal. A title may use just one of them, as fmt ignores
        // spare arguments.
        const auto text = is_full_withdrawal() ? "Redeem full {1} position via Jupiter Lend" : action->title;
        return fmt::format(fmt::runtime(text), symbol(Side::Underlying), symbol(Side::Receipt));
    }

    std::string phrase(std::uint64_t number, Side side) const
    {
        // Without an entry in the table the decimals aren't known, so the number stays in raw
        // units.
        return token(side) != nullptr ? amount_with_unit(mint_of(side), number)
                                      : fmt::format("{} raw units of {}", number, symbol(side));
    }

    AnnotatedPayloadField amount_field() const
    {
        constexpr auto partial = quorvant::Completeness::Partial; // only the chain knows the balance
        const auto side = action->amount;
        // This check has to come first: a full withdrawal also has the greatest amount and would
        // otherwise read "entire balance".
        if (is_full_withdrawal())
            return marked(partial,
                          create_text_field("Amount", fmt::format("Full {} position (all {} burned)",
                                                                  symbol(Side::Underlying), symbol(Side::Receipt))));
        if (amount == everything)
            return marked(partial, create_text_field("Amount", "entire balance"));
        if (const auto* known = token(side))
            return *create_amount_field("Amount", format_token_amount(amount, known->decimals), known->symbol);
        return *create_amount_field("Amount (raw units)", std::to_string(amount), symbol(side));
    }

    void append_exchange(Rows& rows) const
    {
        // The amount row of a full withdrawal already says that all of the receipt is burned.
        if (is_full_withdrawal())
            return;
        const auto side = other_side();
        // The instruction doesn't fix the other token's amount, so this row names the token and
        // gives no number. A bound, if there is one, follows in its own row: the greatest
        // max_assets of a mint reads "no limit", while any min_amount_out is written as a number.
        rows.push_back(create_text_field(action->exchange, symbol(side) + " (estimated, rate at execution)"));
        if (limit)
            rows.push_back(create_text_field(
                action->limit, action->may_be_unlimited && *limit == everything ? "no limit" : phrase(*limit, side)));
    }

    AnnotatedPayloadField token_field(std::string_view label, Side side) const
    {
        const auto* known = token(side);
        if (known == nullptr)
            return create_address_field(label, mint_of(side));
        return create_address_field(label, mint_of(side), std::string(known->name), {}, std::string(known->symbol));
    }
};

// Nothing for other instructions, and for those whose tokens or recipient only the chain can tell.
std::optional<UserAction> read_action(const Described& described)
{
    const auto* call = std::ranges::find(calls, described.idl->name, &Call::instruction);
    // With fewer accounts than names the instruction doesn't fit the document, so it isn't put
    // into words.
    if (call == std::end(calls) || described.instruction->accounts.size() < described.idl->positions.size())
        return std::nullopt;
    const auto amount = described.number(call->amount);
    const auto limit = call->limit != nullptr ? described.number(call->limit) : std::nullopt;
    // The 0 for a missing amount is never shown, because the check below returns first.
    UserAction action{.action = call->action,
                      .amount = amount.value_or(0),
                      .limit = limit,
                      .mints = {described.account("mint"), described.account("f_token_mint")},
                      .recipient = described.account("recipient_token_account"),
                      .recipient_check = Ownership::Unverified};
    // A bound that the call should have but that can't be read ends the attempt. Otherwise the
    // call would look unbounded, and a withdrawal of the greatest amount would pass for a full
    // one.
    if (!amount || (call->limit != nullptr && !limit) || !std::ranges::all_of(action.mints, is_known) ||
        !is_known(action.recipient))
        return std::nullopt;
    // This waits until the recipient and both mints have passed the check, since it dereferences
    // the recipient. For a deposit the mint is that of the receipt, for a withdrawal that of the
    // underlying token.
    action.recipient_check = ownership(described, *action.recipient, described.account("signer"),
                                       action.mints[static_cast<std::size_t>(call->action->received)]);
    return action;
}

} // namespace

void jupiter_earn(const Described& described, Shown& shown)
{
    const auto action = read_action(described);
    if (!action)
        return;
    const auto* signer = described.account("signer");
    const auto program =
        create_address_field("Program", described.instruction->program.text, std::string(described.program->name));
    const auto recipient = create_recipient_field(*action->recipient, action->recipient_check);

    shown.title = action->title();
    auto& rows = shown.condensed;
    rows = {program, create_text_field("Action", action->action->name)};
    // read_action doesn't insist on a signer, so this row can be absent.
    if (signer != nullptr)
        rows.push_back(create_address_field("Signer", signer->text));
    rows.push_back(recipient);
    rows.push_back(action->token_field("Asset", Side::Underlying));
    rows.push_back(action->amount_field());
    action->append_exchange(rows);
    rows.push_back(action->token_field("Receipt token", Side::Receipt));
    // The full view needs these rows, too: the accounts' names don't say to whom the recipient account belongs.
    shown.expanded.insert(shown.expanded.begin(), rows.begin(), rows.end());

    if (action->recipient_check != Ownership::Own)
        return;
    shown.summary = {
        .title = shown.title,
        .fields = {program, action->amount_field(), recipient, create_text_field("Instruction", described.idl->name)}};
    // The bound and the other token go in after the assignment, because the summary's fields exist
    // only from then on.
    action->append_exchange(shown.summary->fields);
}

} // namespace quorvant_solana::presets
