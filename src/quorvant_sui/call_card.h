#pragma once

#include "quorvant_sui/visualizer.h"

#include <array>
#include <cstdint>
#include <string_view>

// Most calls of the lending and exchange protocols are shown in one way, from a description of what differs.
namespace quorvant_sui
{

// How an argument, a type argument or the sender becomes a row.
enum class RowKind : std::uint8_t {
    None,
    Sender,
    Object,       // an object of the transaction's inputs
    Target,       // the same, but a command before this one may have made it
    Id,           // the id of an object, as a number
    Type,         // a type argument
    Amount,       // of the coin that a type argument names
    CTokenAmount, // of shares in a reserve of that coin
    CoinAmount,   // of the coin that is passed, if it is proven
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
    std::uint8_t coin = 0;           // the type argument that is an amount's coin
};

// Where a swap says what it does. Coin A is the first type argument and coin B the second.
struct Swap {
    enum class Way : std::uint8_t { NoSwap, AToB, BToA, Argument };

    Way way = Way::NoSwap;
    std::uint8_t exact_input = 0; // the argument that says which side the amount is of
    std::uint8_t a_to_b = 0;      // the argument that says the way
    std::uint8_t whole_coin = 0;  // the argument that makes the amount void; 0 where there is none
};

// In titles and summaries, "{coin 0}" is the name of a type argument, "{sender}" the sender's address, and every other
// name in braces a row's text by the row's label.
struct CallCard {
    std::string_view label;
    std::string_view title;
    std::string_view summary;
    std::array<Row, 10> rows;
    Swap swap = {};
    std::string_view exact_output_title = {};
};

quorvant::Result<VisualizeResult> show(const VisualizerContext& context, const SuiProgrammableMoveCall& call,
                                       const CallCard& card);

} // namespace quorvant_sui
