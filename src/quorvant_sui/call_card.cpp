/*
 * Turns one Move call into a card by following a CallCard, which describes the arguments and type
 * arguments to show. A Renderer serves a single call: render first reads the swap's flags, since
 * the coins and labels of swap rows depend on them. It then makes the rows in the card's order and
 * keeps a text of each under the row's label. Last, those texts fill the names in braces in the
 * title, subtitle and summary. An error returned for a row ends the whole card, while a coin whose
 * amount can't be traced still gets an unresolved row.
 */
#include "quorvant_sui/call_card.h"

#include "base/decimal.h"
#include "quorvant/field_builders.h"
#include "quorvant_sui/coin.h"
#include "quorvant_sui/inputs.h"
#include "quorvant_sui/protocol.h"

#include <algorithm>
#include <utility>

#include <fmt/format.h>

namespace quorvant_sui
{
namespace
{

using namespace quorvant::field_builders;
using quorvant::AnnotatedPayloadField;

// Price limits that limit nothing: 0, and the lowest and highest ones that the exchanges take.
constexpr std::string_view no_price_limits[] = {"0", "4295048016", "4295048017", "79226673515401279992447579050",
                                                "79226673515401279992447579055"};

// A row, and what a title or a summary says of it.
struct Shown {
    AnnotatedPayloadField row;
    std::string text;
};

Shown text_row(std::string_view label, std::string text)
{
    // The field is made before the return, which moves the text away.
    auto row = create_text_field(label, text);
    return {std::move(row), std::move(text)};
}

Shown address_row(std::string_view label, const SuiAddress& address)
{
    auto text = base::prefixed_hex(address);
    auto row = create_address_field(label, text);
    return {std::move(row), std::move(text)};
}

// The row may leave out the unit, but the text keeps it: the largest amount of SUI has a row of
// "Maximum" and the text "Maximum SUI".
quorvant::Result<Shown> amount_row(std::string_view label, const Amount& amount)
{
    return Shown{TRY(amount_field(label, amount)), amount.text()};
}

// Makes the rows of one call.
class Renderer
{
public:
    Renderer(const VisualizerContext& context, const SuiProgrammableMoveCall& call, const CallCard& card)
        : context_(context), call_(call), card_(card)
    {
    }

    // The order matters: rows read the flags that read_swap sets, and fill looks up texts that the
    // loop has stored.
    quorvant::Result<VisualizeResult> render()
    {
        TRY(read_swap());
        std::vector<AnnotatedPayloadField> rows;
        for (const auto& row : card_.rows) {
            // The array has ten places, and those a card doesn't use stay None, so the first None
            // ends the rows.
            if (row.kind == RowKind::None)
                break;
            auto shown = TRY(show(row));
            texts_.emplace_back(row.label, std::move(shown.text));
            rows.push_back(std::move(shown.row));
        }
        // This comes after the loop and leaves texts_ alone, so no pattern can name what it adds.
        add_gas_owner(rows, context_, call_.arguments);
        // exact_input_ also stays false for a card without a swap, so such a card keeps its usual
        // title only as long as exact_output_title is empty.
        const bool is_exact_output = !exact_input_ && !card_.exact_output_title.empty();
        return VisualizeResult{make_card({.label = std::string(card_.label),
                                          .title = fill(is_exact_output ? card_.exact_output_title : card_.title),
                                          .subtitle = card_.subtitle.empty() ? from(context_.payers.of(call_.arguments))
                                                                             : fill(card_.subtitle),
                                          .summary = fill(card_.summary),
                                          .rows = std::move(rows)}),
                               std::move(covered_)};
    }

private:
    // Sets the three flags from the call's arguments. Without a swap all of them stay false, and a
    // flag that can't be read ends the card, because the direction and the meaning of the amount
    // would be unknown.
    quorvant::Result<void> read_swap()
    {
        const auto& swap = card_.swap;
        if (swap.way == Swap::Way::NoSwap)
            return {};
        // Only Way::Argument reads the direction from the call; AToB gives true and BToA false
        // without looking at an argument.
        a_to_b_ = swap.way == Swap::Way::Argument ? TRY(number<bool>({.position = swap.a_to_b, .parameter = "is_a2b"}))
                                                  : swap.way == Swap::Way::AToB;
        exact_input_ = TRY(number<bool>({.position = swap.exact_input, .parameter = "by_amount_in"}));
        // Position 0 stands for "no such argument", so a card can't name the first argument here.
        if (swap.whole_coin != 0)
            takes_whole_coin_ = TRY(number<bool>({.position = swap.whole_coin, .parameter = "use_all_coin"}));
        return {};
    }

    // A position behind the last type argument gives a placeholder instead of an error. The coin
    // table doesn't hold it, so an amount of it is shown in base units.
    std::string type(std::size_t position) const
    {
        if (position < call_.type_arguments.size())
            return type_tag_to_string(call_.type_arguments[position]);
        return "0x0::Unknown::Unknown";
    }
    // The result is no type in the coin table, so 500 of these shares in a SUI reserve read "500
    // base units of cTokens of SUI", and the decimals of SUI aren't applied to them.
    std::string ctokens(const Row& row) const { return "cTokens of " + coin_name(type(row.coin)); }
    // From A to B, type argument 0 goes in and 1 comes out; from B to A it is the other way round.
    std::string input_coin() const { return type(a_to_b_ ? 0 : 1); }
    std::string output_coin() const { return type(a_to_b_ ? 1 : 0); }

    // The input that an argument names, or an error if a call before this one may have changed it.
    quorvant::Result<const SuiCallArg*> input(const Row& row) const
    {
        if (row.position >= call_.arguments.size())
            return ptb::missing("Index out of bounds");
        const auto& argument = call_.arguments[row.position];
        // Called only for its error; the parsed value is dropped.
        TRY(parse_numeric_argument(argument));
        const auto* found = context_.block.input(argument);
        if (found == nullptr)
            return ptb::missing(fmt::format("{} not found", row.parameter));
        // The value in the input is what the call gets only if no earlier command changed it,
        // hence the check up to this command's index.
        TRY(ptb::ensure_unmodified_before(context_.block, argument, context_.command_index, row.parameter,
                                          copies_numbers));
        return found;
    }

    // T sets the width that the bytes are decoded as, so it has to match the parameter's type in
    // the called function.
    template<class T>
    quorvant::Result<T> number(const Row& row) const
    {
        return decode_number<T>(*TRY(input(row)));
    }

    // Tries the result of an earlier Move call first, for example "returned by market::create at
    // command 2", counted from 0. An error from producing_command isn't passed on here: the
    // argument is then looked up as an object, and that lookup reports what is wrong.
    quorvant::Result<Shown> show_target(const Row& row) const
    {
        if (row.position < call_.arguments.size()) {
            const auto maker =
                ptb::producing_command(context_.block, context_.command_index, call_.arguments[row.position], "object");
            if (const auto* call = maker ? context_.block.call(*maker) : nullptr)
                return text_row(row.label, fmt::format("returned by {}::{} at command {}", call->module.text,
                                                       call->function.text, *maker));
        }
        return address_row(row.label, TRY(get_object_value(context_.block, call_.arguments, row.position)));
    }

    // Finds the amount by tracing the coin back, since the argument is a coin and holds no number
    // to decode. A failed trace and an unknown amount both give an unresolved row and the text
    // "N/A SUI", so the rest of the card is still shown.
    quorvant::Result<Shown> show_coin_amount(const Row& row)
    {
        if (row.position >= call_.arguments.size())
            return ptb::missing("Index out of bounds");
        const auto coin = row.kind == RowKind::CTokenCoinAmount ? ctokens(row) : type(row.coin);
        const auto source = trace_coin(context_.block, call_.arguments[row.position], context_.command_index);
        if (!source || !source->units)
            return Shown{unresolved(row.label), "N/A " + coin_name(coin)};
        // These calls only passed the coin on, and the result reports them as covered by this
        // card. That happens only once the amount is known.
        covered_.insert(covered_.end(), source->calls.begin(), source->calls.end());
        return amount_row(row.label, coin_amount(*source->units, coin));
    }

    // The amount is of the coin that goes in if exact_input_ is set, else of the one that comes
    // out. The row's visible label follows the same flag, but render stores the text under the
    // label from the card, so a pattern uses one name for both cases.
    quorvant::Result<Shown> show_swap_amount(const Row& row) const
    {
        const std::string_view label = exact_input_ ? "Amount In" : "Amount Out";
        // The number in the call has no effect here, so it is neither read nor shown.
        if (takes_whole_coin_ && exact_input_)
            return Shown{unresolved(label, "Whole coin"), "Whole coin"};
        const auto coin = exact_input_ ? input_coin() : output_coin();
        const auto amount = coin_amount(TRY(number<std::uint64_t>(row)), coin);
        auto shown = TRY(amount_row(label, amount));
        // For 1500000 units of USDC the row says "1.5 USDC" and the text "1.5"; for a coin that
        // isn't in the table the text is "1500000 base units".
        if (exact_input_) // the title names the coin itself
            shown.text = amount.number + (find_coin(coin) != nullptr ? "" : " base units");
        return shown;
    }

    // The limit is on the side that isn't exact: the least that comes out for an exact input, the
    // most that goes in for an exact output. Its text carries the label, as in "Min Out: 1.5
    // USDC", so that a summary needn't know which of the two it is.
    quorvant::Result<Shown> show_swap_limit(const Row& row) const
    {
        const std::string_view label = exact_input_ ? "Min Out" : "Max In";
        if (row.kind == RowKind::NoSwapLimit)
            return Shown{create_text_field(label, "None in this call"), fmt::format("{}: None in this call", label)};
        auto shown = TRY(amount_row(
            label, coin_amount(TRY(number<std::uint64_t>(row)), exact_input_ ? output_coin() : input_coin())));
        shown.text = fmt::format("{}: {}", label, shown.text);
        return shown;
    }

    // Each kind returns from its own case. None must not get here, since it runs on to
    // std::unreachable, which is undefined behavior; render stops before it. A new RowKind needs a
    // case for the same reason.
    quorvant::Result<Shown> show(const Row& row)
    {
        switch (row.kind) {
        case RowKind::None:
            break;
        case RowKind::Sender:
            return address_row(row.label, context_.sender);
        case RowKind::Object:
            return address_row(row.label, TRY(get_object_value(context_.block, call_.arguments, row.position)));
        case RowKind::Target:
            return show_target(row);
        case RowKind::Id:
            // The id is plain data, so it passes the same check for earlier changes as a number
            // does.
            return address_row(row.label, TRY(pure_address(*TRY(input(row)))));
        case RowKind::Type:
            return text_row(row.label, type(row.position));
        case RowKind::Amount:
            return amount_row(row.label, coin_amount(TRY(number<std::uint64_t>(row)), type(row.coin)));
        case RowKind::CTokenAmount:
            return amount_row(row.label, coin_amount(TRY(number<std::uint64_t>(row)), ctokens(row)));
        case RowKind::CoinAmount:
        case RowKind::CTokenCoinAmount:
            return show_coin_amount(row);
        case RowKind::Number:
            return text_row(row.label, std::to_string(TRY(number<std::uint64_t>(row))));
        case RowKind::WideNumber:
            return text_row(row.label, base::decimal(TRY(number<base::U128>(row))));
        case RowKind::Liquidity: {
            const auto digits = base::decimal(TRY(number<base::U128>(row)));
            return Shown{TRY(create_amount_field(row.label, digits, "RAW")), digits};
        }
        case RowKind::Tick:
            // A tick may be negative but arrives as 32 unsigned bits; the cast reads them as two's
            // complement, so 4294967196 becomes -100.
            return text_row(row.label, std::to_string(static_cast<std::int32_t>(TRY(number<std::uint32_t>(row)))));
        case RowKind::RewardSide:
            return text_row(row.label, TRY(number<bool>(row)) ? "Deposit" : "Borrow");
        case RowKind::FixedCoin: {
            // True picks type argument 0, false type argument 1. The row shows the full type and
            // the text its symbol.
            const auto coin = type(TRY(number<bool>(row)) ? 0 : 1);
            return Shown{create_text_field(row.label, coin), coin_name(coin)};
        }
        case RowKind::PriceLimit: {
            const auto digits = base::decimal(TRY(number<base::U128>(row)));
            // The comparison is between decimal texts, so the entries of no_price_limits have to
            // be written just as base::decimal writes them. The row shows the digits of a real
            // limit, the text only "set".
            const bool is_none = std::ranges::find(no_price_limits, digits) != std::end(no_price_limits);
            return Shown{create_text_field(row.label, is_none ? "None" : digits), is_none ? "none" : "set"};
        }
        case RowKind::Direction:
            return text_row(row.label, fmt::format("{} to {}", coin_name(input_coin()), coin_name(output_coin())));
        case RowKind::InputCoin:
            return Shown{create_text_field(row.label, input_coin()), coin_name(input_coin())};
        case RowKind::OutputCoin:
            return Shown{create_text_field(row.label, output_coin()), coin_name(output_coin())};
        case RowKind::SwapAmount:
            return show_swap_amount(row);
        case RowKind::SwapLimit:
        case RowKind::NoSwapLimit:
            return show_swap_limit(row);
        case RowKind::WholeCoin:
            return text_row(row.label, takes_whole_coin_ ? "true" : "false");
        }
        std::unreachable();
    }

    // The fixed names come first and win over a row with the same label. Any other name must be
    // the label of a row already in texts_, because the result of find is used without a check;
    // check_card tests the names against the card's labels at compile time.
    std::string text_of(std::string_view name) const
    {
        if (name == "sender")
            return base::prefixed_hex(context_.sender);
        if (name == "short sender")
            return truncate_address(base::prefixed_hex(context_.sender));
        // Only the last character is read, so the position is a single digit: "coin 1" is type
        // argument 1.
        if (name.starts_with("coin "))
            return coin_name(type(static_cast<std::size_t>(name.back() - '0')));
        return std::ranges::find(texts_, name, &std::pair<std::string_view, std::string>::first)->second;
    }

    // Each round takes the plain text up to the next name and then that name's text. With "1.5
    // SUI" stored under "Amount", "Supply {Amount}" becomes "Supply 1.5 SUI". Text behind the last
    // name comes as a piece without a name and ends the loop.
    std::string fill(std::string_view pattern) const
    {
        std::string text;
        while (!pattern.empty()) {
            const auto piece = take_piece(pattern);
            text.append(piece.text).append(piece.name ? text_of(*piece.name) : "");
        }
        return text;
    }

    // These are references, so the context, the call and the card have to outlive the Renderer.
    // The keys of texts_ also point into the card's labels.
    const VisualizerContext& context_;
    const SuiProgrammableMoveCall& call_;
    const CallCard& card_;
    std::vector<std::pair<std::string_view, std::string>> texts_; // by the rows' labels
    std::vector<std::size_t> covered_;
    bool a_to_b_ = false;
    bool exact_input_ = false;
    bool takes_whole_coin_ = false;
};

} // namespace

// Makes a new Renderer each time, because render moves covered_ out and leaves its texts and flags
// behind.
quorvant::Result<VisualizeResult> show(const VisualizerContext& context, const SuiProgrammableMoveCall& call,
                                       const CallCard& card)
{
    return Renderer(context, call, card).render();
}

} // namespace quorvant_sui
