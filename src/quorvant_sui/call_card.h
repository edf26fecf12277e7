#pragma once

#include "quorvant_sui/visualizer.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <optional>
#include <string_view>
#include <utility>

// Most calls of the lending and exchange protocols are shown in one way, from a description of what differs.
namespace quorvant_sui
{

// How an argument, a type argument or the sender becomes a row.
enum class RowKind : std::uint8_t {
    None,
    Sender,
    Object,       // an object of the transaction's inputs
    Target,       // the same, but a command before this one may have made it
    Id,           // the id of an object, given as a plain value
    Type,         // a type argument
    Amount,       // of the coin that a type argument names
    CTokenAmount, // of shares in a reserve of that coin
    CoinAmount,   // of the coin that is passed, if the transaction proves it
    CTokenCoinAmount,
    Number,     // 64 bits
    WideNumber, // 128 bits
    Liquidity,  // the same, as an amount without a unit
    Tick,
    RewardSide,
    FixedCoin, // the coin whose amount is exact
    PriceLimit,
    // Of a swap:
    Direction,
    InputCoin,
    OutputCoin,
    SwapAmount,
    SwapLimit,
    NoSwapLimit,
    WholeCoin,
};

struct Row {
    RowKind kind = RowKind::None;
    std::string_view label = {};
    std::uint8_t position = 0;       // of the argument, or of the type argument
    std::string_view parameter = {}; // the argument's name in the protocol, for errors
    std::uint8_t coin = 0;           // of an amount: the type argument that names its coin
};

// Which arguments of a swap say what it does. Coin A is the first type argument and coin B the second.
struct Swap {
    enum class Way : std::uint8_t { NoSwap, AToB, BToA, Argument };

    Way way = Way::NoSwap;
    std::uint8_t exact_input = 0; // the argument that says whether the amount is that of the input
    std::uint8_t a_to_b = 0;      // the argument that says the way
    std::uint8_t whole_coin = 0;  // the argument that swaps the whole coin, whatever the amount; 0 if there is none
};

// In the texts, "{coin 0}" is the name of a type argument, "{sender}" the sender's address, "{short sender}" the same
// by its ends, and every other name in braces a row's text by the row's label.
struct CallCard {
    std::string_view label;
    std::string_view title;
    std::string_view summary;
    std::array<Row, 10> rows;
    Swap swap = {};
    std::string_view exact_output_title = {};
    std::string_view subtitle = {}; // in place of the usual one, which says whose money the call takes
};

// What a text says up to its next name in braces, and that name.
struct TextPiece {
    std::string_view text;
    std::optional<std::string_view> name = {};
};
constexpr TextPiece take_piece(std::string_view& text)
{
    const auto open = text.find('{');
    const auto close = text.find('}', open);
    if (close == text.npos)
        return {std::exchange(text, {})};
    const TextPiece piece{text.substr(0, open), text.substr(open + 1, close - open - 1)};
    text.remove_prefix(close + 1);
    return piece;
}

constexpr bool knows_name(const CallCard& card, std::string_view name)
{
    const bool is_coin = name.size() == 6 && name.starts_with("coin ") && name[5] >= '0' && name[5] <= '9';
    return is_coin || name == "sender" || name == "short sender" ||
           (!name.empty() && std::ranges::find(card.rows, name, &Row::label) != card.rows.end());
}

// Stops the compiler at a card that couldn't be shown.
consteval void check_card(const CallCard& card)
{
    for (auto text : {card.title, card.summary, card.exact_output_title, card.subtitle}) {
        while (!text.empty()) {
            const auto piece = take_piece(text);
            if (piece.text.contains('{') || (piece.name && !knows_name(card, *piece.name)))
                throw "a name in braces is no row's label";
        }
    }
    const bool is_swap = std::ranges::any_of(card.rows, [](const Row& row) { return row.kind >= RowKind::Direction; });
    if (is_swap && card.swap.way == Swap::Way::NoSwap)
        throw "the card has rows of a swap, and doesn't say where the swap is";
}

quorvant::Result<VisualizeResult> show(const VisualizerContext& context, const SuiProgrammableMoveCall& call,
                                       const CallCard& card);

} // namespace quorvant_sui
