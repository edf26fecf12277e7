/*
 * Holds the display tables for a lending protocol's calls, all of them in one Move module. Each
 * card combines a few shared rows with rows for its own arguments, and two small constexpr helpers
 * build the kinds of row that recur under different labels. The titles and summaries take their
 * values from the rows by label, or from a type argument by number, so labels and texts depend on
 * each other. The Protocol object at the end joins the table with the list of packages.
 */
#include "quorvant_sui/protocol.h"

namespace quorvant_sui::protocols
{
namespace
{

using enum RowKind;

// The cards make no distinction between these packages. A function whose arguments are in another
// order in one of them can't be described by the single entry it has below.
constexpr SuiAddress packages[] = {
    from_hex_literal("0xe37cc7bb50fd9b6dbd3873df66fa2c554e973697f50ef97707311dc78bd08444"),
    from_hex_literal("0xd2a67633ccb8de063163e25bcfca242929caf5cf1a26c2929dab519ee0b8f331"),
    from_hex_literal("0x7e26d792cb2aefea95590ebc6a75bd90406f5bcf77b98563259f41b428a1fe07"),
    from_hex_literal("0x21f544aff826a48e6bd5364498454d8487c4a90f84995604cd5c947c06b596c3"),
    from_hex_literal("0x43d25be6a55db4e7cc08dd914b8326e7d56fb64c67f0fb961a349e2872f4cc08"),
    from_hex_literal("0xdf6df8a1e16c58b66d5c432cc6a5a8981c9982f111723ec0894d152be57b3e7e"),
    from_hex_literal("0x34171e8092d831c1cb71d70b04389f9a0fec8af56f69e760b58d613d764c6945"),
    from_hex_literal("0x2d2a5129b8f07061d697c1b1729a06e696bf3b19c865a869055efba83759b04b"),
    from_hex_literal("0xdf48a8edf980a895be1719a74801308ebf634fb4d759017f7650d96196bd14e8"),
    from_hex_literal("0x16273556ccb509904a6c31b3a2d3c73cf763665a945b41798ceae92de95893dc"),
    from_hex_literal("0x3d4353f3bd3565329655e6b77bc2abfd31e558b86662ebd078ae453d416bc10f"),
};

// Every entry below uses this one name, so the table covers functions of no other module.
constexpr std::string_view lending_market = "lending_market";

// Shared by all cards, together with the next two rows. Their labels are also lookup names: the
// summaries contain {Pool Address}, so renaming the label of `pool` means changing those texts
// too.
constexpr Row market{Object, "Lending Market"};
constexpr Row user{Sender, "User Address"};
// A Type row without a number, unlike the rows from `coin`, which ask for type argument 1. What
// the texts call the pool is thus a type and not the address of an object.
constexpr Row pool{Type, "Pool Address"};

// Builds the row for the coin's type. Only the label varies, so that each card can name the coin
// by its part in the call, such as "Repay Coin".
constexpr Row coin(std::string_view label)
{
    // Type argument 1, the same one that the texts write as {coin 1} and that the amount rows give
    // as their last number.
    return {Type, label, 1};
}
// Builds the row for a reserve's index. The defaults fit calls that take it as argument 1 under
// the usual name, such as `repay`. Others override them: `claim_rewards` reads argument 3,
// `reserve_id`, and `rebalance_staker` keeps position 1 but has another parameter name.
constexpr Row reserve(std::string_view label, std::uint8_t position = 1,
                      std::string_view parameter = "reserve_array_index")
{
    // Of kind Number, so the index is shown as a plain count with no coin, in contrast to the
    // amount rows.
    return {Number, label, position, parameter};
}

// A placeholder must match a row's label exactly: {Repay Amount} in the title of `repay` is the
// row that reads argument 4. The row kind tells what the argument is. `CoinAmount` and
// `CTokenCoinAmount` stand for coins passed in, `Amount` and `CTokenAmount` for plain numbers, and
// the cToken kinds keep shares apart from the underlying coin, whose type they still name. Rows
// may leave argument order: `claim_rewards_and_deposit` shows argument 5 first, then 3, 4, 6 and
// finally 1. Cards without a coin row, such as `create_obligation`, can't use {coin 1} and mention
// only the pool type.
constexpr KnownCall calls[] = {
    {lending_market, "borrow_request",
     CallCard{
         .label = "Suilend Borrow Request",
         .title = "Suilend: Borrow Request {Borrowed Amount}",
         .summary = "Borrow {Borrowed Amount} from reserve #{Borrowed Reserve Index} via {Pool Address}",
         .rows = {market, user, market, pool, coin("Borrowed Coin"), reserve("Borrowed Reserve Index"),
                  Row{Amount, "Borrowed Amount", 4, "amount", 1}},
     }},
    {lending_market, "claim_rewards",
     CallCard{
         .label = "Suilend Claim Rewards",
         .title = "Suilend: Claim Rewards ({Claim Reward Side}) {coin 1}",
         .summary = "Claim {Claim Reward Side} rewards from reserve #{Claim Rewards Reserve Index} (reward #{Claim "
                    "Reward Index}) via {Pool Address}",
         .rows = {market, user, market, pool, coin("Reward Coin"),
                  reserve("Claim Rewards Reserve Index", 3, "reserve_id"),
                  Row{Number, "Claim Reward Index", 4, "reward_index"},
                  Row{RewardSide, "Claim Reward Side", 5, "is_deposit_reward"}},
     }},
    {lending_market, "claim_rewards_and_deposit",
     CallCard{
         .label = "Suilend Claim Rewards and Deposit Command",
         .title = "Suilend: Claim Rewards and Deposit ({coin 1})",
         .summary = "Claim {Reward Side} rewards from reserve #{Reward Reserve Index} (reward #{Reward Index}) and "
                    "deposit to reserve #{Deposit Reserve Index} via {Pool Address}",
         .rows = {market, user, market, pool, coin("Claim and Deposit Coin"),
                  Row{RewardSide, "Reward Side", 5, "is_deposit_reward"},
                  reserve("Reward Reserve Index", 3, "reward_reserve_id"),
                  Row{Number, "Reward Index", 4, "reward_index"},
                  reserve("Deposit Reserve Index", 6, "deposit_reserve_id"), Row{Id, "Obligation", 1, "obligation_id"}},
     }},
    {lending_market, "create_obligation",
     CallCard{
         .label = "Suilend Create Obligation",
         .title = "Suilend: Create Obligation",
         .summary = "Create new obligation via {Pool Address}",
         .rows = {market, user, market, pool},
     }},
    {lending_market, "deposit_ctokens_into_obligation",
     CallCard{
         .label = "Suilend Deposit cTokens",
         .title = "Suilend: Deposit cTokens ({coin 1})",
         .summary = "Deposit cTokens of {coin 1} into obligation from reserve #{Deposit cTokens Reserve Index} via "
                    "{Pool Address}",
         .rows = {market, user, market, pool, coin("CToken (underlying)"), reserve("Deposit cTokens Reserve Index"),
                  Row{Target, "Obligation Owner Cap", 2},
                  Row{CTokenCoinAmount, "Deposit cTokens Amount", 4, "deposit", 1}},
     }},
    {lending_market, "deposit_liquidity_and_mint_ctokens",
     CallCard{
         .label = "Suilend Deposit Liquidity",
         .title = "Suilend: Deposit Liquidity and Mint cTokens ({coin 1})",
         .summary = "Deposit liquidity of {coin 1} into reserve #{Deposit Liquidity and Mint cTokens Reserve Index} "
                    "via {Pool Address}",
         .rows = {market, user, market, pool, coin("Deposit Liquidity and Mint cTokens Coin"),
                  reserve("Deposit Liquidity and Mint cTokens Reserve Index"),
                  Row{CoinAmount, "Deposit Liquidity Amount", 3, "deposit", 1}},
     }},
    {lending_market, "fulfill_liquidity_request",
     CallCard{
         .label = "Suilend Fulfill Liquidity",
         .title = "Suilend: Fulfill Liquidity Request ({coin 1})",
         .summary = "Fulfill liquidity request for reserve #{Fulfill Liquidity Reserve Index} via {Pool Address}",
         .rows = {market, user, market, pool, coin("Fulfill Liquidity Coin"),
                  reserve("Fulfill Liquidity Reserve Index")},
     }},
    {lending_market, "rebalance_staker",
     CallCard{
         .label = "Suilend Rebalance Staker",
         .title = "Suilend: Rebalance Staker",
         .summary = "Rebalance SUI staker for reserve #{Rebalance Staker SUI Reserve Index} via {Pool Address}",
         .rows = {user, market, pool, reserve("Rebalance Staker SUI Reserve Index", 1, "sui_reserve_array_index")},
     }},
    {lending_market, "redeem_ctokens_and_withdraw_liquidity_request",
     CallCard{
         .label = "Suilend Redeem cTokens",
         .title = "Suilend: Redeem cTokens and Withdraw Liquidity ({coin 1})",
         .summary = "Redeem cTokens of {coin 1} and withdraw liquidity from reserve #{Redeem cTokens and Withdraw "
                    "Liquidity Reserve Index} via {Pool Address}",
         .rows = {user, market, pool, coin("Redeem cTokens and Withdraw Liquidity Coin"),
                  reserve("Redeem cTokens and Withdraw Liquidity Reserve Index"),
                  Row{CTokenCoinAmount, "Redeem cTokens Amount", 3, "ctokens", 1}},
     }},
    {lending_market, "refresh_reserve_price",
     CallCard{
         .label = "Suilend Refresh Reserve Price",
         .title = "Suilend: Refresh Reserve Price",
         .summary = "Refresh price for reserve #{Refresh Price Reserve Index} via {Pool Address}",
         .rows = {user, market, pool, reserve("Refresh Price Reserve Index")},
     }},
    {lending_market, "repay",
     CallCard{
         .label = "Suilend Repay Command",
         .title = "Suilend: Repay {Repay Amount}",
         .summary = "Repay {Repay Amount} via {Pool Address} (reserve #{Repay Reserve Index})",
         .rows = {user, market, pool, coin("Repay Coin"), Row{CoinAmount, "Repay Amount", 4, "repay_coins", 1},
                  reserve("Repay Reserve Index"), Row{Id, "Obligation", 2, "obligation_id"}},
     }},
    {lending_market, "unstake_sui_from_staker",
     CallCard{
         .label = "Suilend Unstake SUI",
         .title = "Suilend: Unstake SUI from Staker",
         .summary = "Unstake SUI from staker (reserve #{Unstake SUI from Staker Reserve Index}) via {Pool Address}",
         .rows = {user, market, pool, reserve("Unstake SUI from Staker Reserve Index", 1, "sui_reserve_array_index")},
     }},
    {lending_market, "withdraw_ctokens",
     CallCard{
         .label = "Suilend Withdraw cTokens",
         .title = "Suilend: Withdraw cTokens ({coin 1})",
         .summary = "Withdraw {Withdraw cTokens Amount} from reserve #{Withdraw cTokens Reserve Index} via "
                    "{Pool Address}",
         .rows = {user, market, pool, coin("Withdraw cTokens Coin"),
                  Row{CTokenAmount, "Withdraw cTokens Amount", 4, "amount", 1},
                  reserve("Withdraw cTokens Reserve Index")},
     }},
};

} // namespace
} // namespace quorvant_sui::protocols

// Holds for the program's whole life, as do the two arrays it is built from. `constinit` rejects
// any entry that can't be evaluated during compilation. The unqualified `packages` and `calls` are
// found in this namespace because the name being defined is qualified with it.
constinit const quorvant_sui::Protocol quorvant_sui::protocols::suilend{VisualizerKind::Lending, "Suilend", packages,
                                                                        calls};
