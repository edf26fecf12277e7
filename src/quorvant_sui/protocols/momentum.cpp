/*
 * Describes the calls of one DeFi protocol's Move packages as constant tables, with no functions
 * of its own. Each entry of `calls` pairs a module and function name with a card, whose title and
 * summary hold placeholders and whose rows tell where a shown value comes from. A few rows are
 * defined once and shared by several cards. The tables and the package list meet in the Protocol
 * object at the end, so an entry has no effect except through that object.
 */
#include "quorvant_sui/protocol.h"

namespace quorvant_sui::protocols
{
namespace
{

using enum RowKind;

// One `calls` table goes with all of these packages, so the argument positions on a card have to
// fit the function in each of them.
constexpr SuiAddress packages[] = {
    from_hex_literal("0x70285592c97965e811e0c6f98dccc3a9c2b4ad854b3594faab9597ada267b860"),
    from_hex_literal("0x9c12f3aa14a449a0a23c066589e269086f021a98939f21158cfacb16d19787c3"),
    from_hex_literal("0x60e8683e01d5611cd13a69aca2b0c9aace7c6b559734df1b4a7ad9d6bddf007b"),
    from_hex_literal("0xc84b1ef2ac2ba5c3018e2b8c956ba5d0391e0e46d1daa1926d5a99a6a42526b4"),
    from_hex_literal("0xcf60a40f45d46fc1e828871a647c1e25a0915dec860d2662eb10fdb382c3c1d1"),
};

constexpr Row pool{Object, "Pool Address"};
// Argument 1 in the cards that collect fees or rewards and that add or remove liquidity.
// `close_position` takes its position as argument 0, so it has to spell out a row of its own.
constexpr Row position{Target, "Position", 1};
constexpr Row user{Sender, "User Address"};
// In a Type row the number counts type arguments, not arguments. The texts use the same numbering,
// as {coin 0} and {coin 1}.
constexpr Row coin_a{Type, "Pool Coin A", 0};
constexpr Row coin_b{Type, "Pool Coin B", 1};

// Rows needn't follow the order of the arguments: `add_liquidity` lists the minimums from
// arguments 4 and 5 before the coins from 2 and 3. The last number of an amount row picks the type
// argument of its coin, so `min_amount_y`, argument 5, is counted in coin 1. `flash_swap` also
// names the arguments that decide its meaning: 1 for the direction and 2 for whether the amount in
// argument 3 is an exact input.
constexpr KnownCall calls[] = {
    {"collect", "fee",
     CallCard{
         .label = "Momentum Collect Fee Command",
         .title = "Momentum Collect Fee",
         .summary = "Collect fee from pool {coin 0}/{coin 1}",
         .rows = {pool, position, user, coin_a, coin_b},
     }},
    {"collect", "reward",
     CallCard{
         .label = "Momentum Collect Reward Command",
         .title = "Momentum Collect Reward ({coin 2})",
         .summary = "Collect rewards ({coin 2}) from pool {coin 0}/{coin 1}",
         .rows = {pool, position, user, coin_a, coin_b, Row{Type, "Reward Coin", 2}},
     }},
    {"liquidity", "add_liquidity",
     CallCard{
         .label = "Momentum Add Liquidity Command",
         .title = "Momentum Add Liquidity to pair {coin 0}/{coin 1}",
         .summary = "Add liquidity to pair {coin 0}/{coin 1} by {sender}",
         .rows = {pool, user, coin_a, coin_b, Row{Amount, "Min Amount X", 4, "min_amount_x", 0},
                  Row{Amount, "Min Amount Y", 5, "min_amount_y", 1}, position,
                  Row{CoinAmount, "Amount X", 2, "coin_x", 0}, Row{CoinAmount, "Amount Y", 3, "coin_y", 1}},
     }},
    {"liquidity", "open_position",
     CallCard{
         .label = "Momentum Open Position Command",
         .title = "Momentum Open Position",
         .summary = "Open position in pool {coin 0}/{coin 1}",
         .rows = {pool, user, coin_a, coin_b},
     }},
    {"liquidity", "close_position",
     CallCard{
         .label = "Momentum Close Position Command",
         .title = "Momentum Close Position",
         .summary = "Close position for {sender}",
         .rows = {Row{Target, "Position", 0}, user},
     }},
    {"liquidity", "remove_liquidity",
     CallCard{
         .label = "Momentum Remove Liquidity Command",
         .title = "Momentum Remove Liquidity from pair {coin 0}/{coin 1}",
         .summary = "Remove liquidity from pair {coin 0}/{coin 1} to {sender}",
         .rows = {pool, position, user, coin_a, coin_b, Row{WideNumber, "Liquidity", 2, "liquidity"},
                  Row{Amount, "Min Amount X", 3, "min_amount_x", 0}, Row{Amount, "Min Amount Y", 4, "min_amount_y", 1}},
     }},
    {"trade", "flash_swap",
     CallCard{
         .label = "Momentum Flash Swap Command",
         .title = "Momentum Flash Swap",
         .summary = "Flash swap in pool {coin 0}/{coin 1}",
         .rows = {pool, user, coin_a, coin_b, Row{Direction, "Direction"}, Row{SwapAmount, "Amount", 3, "amount"},
                  Row{PriceLimit, "Sqrt Price Limit", 4, "sqrt_price_limit"}},
         .swap = {.way = Swap::Way::Argument, .exact_input = 2, .a_to_b = 1},
     }},
    {"trade", "repay_flash_swap",
     CallCard{
         .label = "Momentum Repay Flash Swap Command",
         .title = "Momentum Repay Flash Swap",
         .summary = "Repay flash swap in pool {coin 0}/{coin 1}",
         .rows = {pool, user, coin_a, coin_b, Row{CoinAmount, "Repaid A", 2, "balance_x", 0},
                  Row{CoinAmount, "Repaid B", 3, "balance_y", 1}},
     }},
    {"trade", "swap_receipt_debts",
     CallCard{
         .label = "Momentum Swap Receipt Debts Command",
         .title = "Momentum Swap Receipt Debts",
         .summary = "Compute swap receipt debts",
         .rows = {user},
     }},
};

} // namespace
} // namespace quorvant_sui::protocols

// `constinit` makes the build fail if the object would need code at startup, so its use never
// depends on the order in which files are initialized.
constinit const quorvant_sui::Protocol quorvant_sui::protocols::momentum{VisualizerKind::Dex, "Momentum", packages,
                                                                         calls};
