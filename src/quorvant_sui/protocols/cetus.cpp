/*
 * Describes the calls of Cetus as tables of data, with no code that runs on a transaction. Shared
 * rows are combined into cards, cards are keyed by module and function, and the definition at the
 * end joins that table with the package addresses for lookup. A name in braces, such as {Min Out
 * A}, refers to the row with that label, so a label and the texts that use it must change
 * together.
 */
#include "quorvant_sui/protocol.h"

namespace quorvant_sui::protocols
{
namespace
{

using enum RowKind;

// Lookup doesn't ask which address a call names: an address here opens the whole table below, so
// pool_script_v3 is found under the first one as well as the last.
constexpr SuiAddress packages[] = {
    from_hex_literal("0x3a5aa90ffa33d09100d7b6941ea1c0ffe6ab66e77062ddd26320c1b073aabb10"),
    from_hex_literal("0x2d8c2e0fc6dd25b0214b3fa747e0fd27fd54608142cd2e4f64c1cd350cc4add4"),
    from_hex_literal("0xb2db7142fa83210a7d78d9c12ac49c043b3cbbd482224fea6e3da00aa5a5ae2d"),
    from_hex_literal("0xae9c208cf58fd5ba36737c9ee5dcfa7f152d0fb5a5a99eebb7c881ebc2fe59e0"),
};

constexpr Row pool{Object, "Pool Address", 1};
constexpr Row position{Target, "Position", 2};
constexpr Row user{Sender, "User Address"};
// For a row of this kind the number is a place among the type arguments, the same one that {coin
// 0} names in the texts.
constexpr Row coin_a{Type, "Pool Coin A", 0};
constexpr Row coin_b{Type, "Pool Coin B", 1};
// Which of the pool's coins goes in depends on the way of the swap, so this row and the next carry
// no place.
constexpr Row input_coin{InputCoin, "Input Coin"};
constexpr Row output_coin{OutputCoin, "Output Coin"};

// The place is a parameter because it moves: 3 in close_position, but 4 in remove_liquidity, where
// the liquidity takes 3. The last number pairs the amount with type argument 0, the pool's coin A.
constexpr Row min_out_a(std::uint8_t place)
{
    return {Amount, "Min Out A", place, "min_amount_a", 0};
}
constexpr Row min_out_b(std::uint8_t place)
{
    return {Amount, "Min Out B", place, "min_amount_b", 1};
}

constexpr std::string_view swap_label = "CetusAMM Swap Command";
constexpr std::string_view swap_title = "CetusAMM Swap: {Amount} From {Input Coin} To {Output Coin}";
constexpr std::string_view exact_output_title = "CetusAMM: Swap {Input Coin} for {Amount}";

// The swaps of one pool differ in their way and in the argument where their numbers begin.
constexpr CallCard pool_swap(Swap::Way way, std::uint8_t numbers)
{
    const auto place = [numbers](int offset) { return static_cast<std::uint8_t>(numbers + offset); };
    // With numbers at 3, the exact-input flag is argument 3, the amount 4, its limit 5 and the
    // price limit 6. The four must stay next to each other in this order for a swap to use this
    // card.
    return {
        .label = swap_label,
        .title = swap_title,
        .summary = "Swap {Input Coin} to {Output Coin} ({Limit})",
        .rows = {pool, user, Row{SwapAmount, "Amount", place(1), "amount"}, input_coin,
                 Row{SwapLimit, "Limit", place(2), "amount_limit"}, output_coin,
                 Row{PriceLimit, "Sqrt Price Limit", place(3), "sqrt_price_limit"}},
        .swap = {.way = way, .exact_input = numbers},
        .exact_output_title = exact_output_title,
    };
}

// Two functions in different modules share this card, so both must keep these places. The rows
// don't follow the order of the arguments: the flag shown before the amounts is argument 8, and
// the amounts are 6 and 7.
constexpr CallCard open_position{
    .label = "CetusAMM Open Position With Liquidity Command",
    .title = "CetusAMM Open Position With Liquidity",
    .summary = "Open position with {Fix Coin} fixed (A: {Amount A}, B: {Amount B})",
    .rows = {pool, user, coin_a, coin_b, Row{FixedCoin, "Fix Coin", 8, "is_fix_a"},
             Row{Amount, "Amount A", 6, "amount_a", 0}, Row{Amount, "Amount B", 7, "amount_b", 1},
             Row{Tick, "Tick Lower Index", 2, "tick_lower_idx"}, Row{Tick, "Tick Upper Index", 3, "tick_upper_idx"}},
};

constexpr CallCard collect_fee{
    .label = "CetusAMM Collect Fee Command",
    .title = "CetusAMM Collect Fee",
    .summary = "Collect fee from pool {coin 0}/{coin 1}",
    .rows = {pool, user, coin_a, coin_b},
};

constexpr CallCard collect_reward{
    .label = "CetusAMM Collect Reward Command",
    .title = "CetusAMM Collect Reward ({coin 2})",
    .summary = "Collect rewards ({coin 2}) from pool {coin 0}/{coin 1}",
    .rows = {pool, user, coin_a, coin_b, Row{Type, "Reward Coin", 2}},
};

// Entries are built during compilation, where the constructor runs check_card on their cards. A
// function name may come back under another module with other places: swap_a2b begins its numbers
// at 3 in pool_script and at 4 in pool_script_v2. The router's swap takes its direction from
// argument 4, not from its name. Lookup returns the first match, so a module and function listed
// twice would hide the second entry.
constexpr KnownCall calls[] = {
    {"pool_script", "swap_a2b", pool_swap(Swap::Way::AToB, 3)},
    {"pool_script", "swap_b2a", pool_swap(Swap::Way::BToA, 3)},
    {"pool_script", "swap_a2b_with_partner", pool_swap(Swap::Way::AToB, 4)},
    {"pool_script", "swap_b2a_with_partner", pool_swap(Swap::Way::BToA, 4)},
    {"pool_script", "close_position",
     CallCard{
         .label = "CetusAMM Close Position Command",
         .title = "CetusAMM Close Position",
         .summary = "Close position and withdraw at least {Min Out A} and {Min Out B}",
         .rows = {pool, user, coin_a, coin_b, min_out_a(3), min_out_b(4)},
     }},
    {"pool_script", "remove_liquidity",
     CallCard{
         .label = "CetusAMM Remove Liquidity Command",
         .title = "CetusAMM Remove Liquidity",
         .summary = "Remove liquidity {Liquidity} from {coin 0}/{coin 1} (min {Min Out A}, {Min Out B})",
         .rows = {pool, user, coin_a, coin_b, Row{Liquidity, "Liquidity", 3, "liquidity"}, min_out_a(4), min_out_b(5)},
     }},
    {"pool_script", "open_position_with_liquidity_with_all", open_position},
    {"pool_script_v2", "swap_a2b", pool_swap(Swap::Way::AToB, 4)},
    {"pool_script_v2", "swap_b2a", pool_swap(Swap::Way::BToA, 4)},
    {"pool_script_v2", "swap_a2b_with_partner", pool_swap(Swap::Way::AToB, 5)},
    {"pool_script_v2", "swap_b2a_with_partner", pool_swap(Swap::Way::BToA, 5)},
    {"pool_script_v2", "add_liquidity_by_fix_coin",
     CallCard{
         .label = "CetusAMM Add Liquidity (Fix Coin) Command",
         .title = "CetusAMM Add Liquidity (Fix Coin)",
         .summary = "Add liquidity with {Fix Coin} fixed (A: {Amount A}, B: {Amount B})",
         .rows = {pool, user, coin_a, coin_b, Row{FixedCoin, "Fix Coin", 7, "is_fix_a"},
                  Row{Amount, "Amount A", 5, "amount_a", 0}, Row{Amount, "Amount B", 6, "amount_b", 1}, position},
     }},
    {"pool_script_v2", "open_position_with_liquidity_by_fix_coin", open_position},
    {"pool_script_v2", "collect_fee", collect_fee},
    {"pool_script_v2", "collect_reward", collect_reward},
    {"pool_script_v3", "collect_fee", collect_fee},
    {"pool_script_v3", "collect_reward", collect_reward},
    {"router", "swap",
     CallCard{
         .label = swap_label,
         .title = swap_title,
         .summary = "Swap {Input Coin} to {Output Coin} ({Limit}, Price Limit: {Sqrt Price Limit})",
         .rows = {user, Row{SwapAmount, "Amount", 6, "amount"}, input_coin, Row{NoSwapLimit, "Limit"}, output_coin,
                  Row{PriceLimit, "Sqrt Price Limit", 7, "sqrt_price_limit"}, Row{WholeCoin, "Use All Coin"}},
         .swap = {.way = Swap::Way::Argument, .exact_input = 5, .a_to_b = 4, .whole_coin = 8},
         .exact_output_title = exact_output_title,
     }},
    {"router", "check_coin_threshold",
     CallCard{
         .label = "Cetus Router Check Coin Threshold",
         .title = "Cetus Router: Check Coin Threshold {Threshold}",
         .summary = "Check {coin 0} balance threshold {Threshold}",
         .rows = {user, Row{Type, "Coin"}, Row{Amount, "Threshold", 1, "threshold", 0}},
     }},
    {"utils", "transfer_coin_to_sender",
     CallCard{
         .label = "Cetus Utils Transfer Coin To Sender",
         .title = "Cetus Utils: Transfer {coin 0} to Sender",
         .summary = "Transfer {coin 0} to sender",
         .rows = {user, Row{Type, "Coin"}, Row{CoinAmount, "Amount", 0, "coin", 0}},
         .subtitle = "To {short sender}",
     }},
};

} // namespace
} // namespace quorvant_sui::protocols

// The header's extern gives this const object external linkage, and constinit has it ready before
// code that runs at startup could look it up.
constinit const quorvant_sui::Protocol quorvant_sui::protocols::cetus{VisualizerKind::Dex, "Cetus", packages, calls};
