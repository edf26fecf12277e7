/*
 * Holds the fixed table that ties a program's address to its name, its kind and the way it is
 * shown, and finds rows in it. Rows come in three sorts: those with a display function of their
 * own, those that share one display function and differ by document and layout, and those with a
 * name but no display function. The table is built at compile time and nothing changes it later,
 * so pointers and spans into it stay valid for as long as the program runs. Callers have to test
 * the display function before they use it, since a row that was found may lack one.
 */
#include "quorvant_solana/programs.h"

#include "quorvant_solana/presets.h"
#include "quorvant_solana/presets/layouts.h"

#include <algorithm>

namespace quorvant_solana
{
namespace
{

using enum VisualizerKind;
using trenvik::address;

// A program that is shown by the document in data/idl that describes it. Some of these documents are still missing.
consteval Program described(std::string_view id, std::string_view name, VisualizerKind kind, std::string_view idl,
                            const presets::Layout* layout = nullptr, decltype(Program::details) details = nullptr)
{
    // The layout decides whether the program can be shown: with one, the row gets the shared
    // by_document function, and without one it gets none, although it still names its document.
    // Jupiter with its plain layout is thus displayed, while Jupiter Swap is known by name and
    // document alone. The two flags are left at false, so a program that is built in or natively
    // decoded needs a row written out in full. Such rows list their values by position, in the
    // order of the members of Program, so a member added before the flags would shift them. The
    // initialisers here have to follow that order too.
    return {.id = address(id),
            .name = name,
            .kind = kind,
            .show = layout != nullptr ? presets::by_document : nullptr,
            .idl = idl,
            .layout = layout,
            .details = details};
}

// clang-format off
constexpr Program table[] = {
    // The chain's own and the most used programs; the last column is whether the intermediate output decodes them itself.
    {address("11111111111111111111111111111111"), "System Program", Payments, presets::system, true, true},
    {address("ATokenGPvbdGVxr1b2hvZbsiqW5xWH25efTNsLJA8knL"), "Associated Token Account Program", Payments, presets::associated_token_account, true, true},
    {address("AddressLookupTab1e1111111111111111111111111"), "Address Lookup Table Program", Payments, nullptr, true, true},
    {address("BPFLoader1111111111111111111111111111111111"), "BPF Loader", Payments, nullptr, true, false},
    {address("BPFLoader2111111111111111111111111111111111"), "BPF Loader 2", Payments, nullptr, true, true},
    {address("BPFLoaderUpgradeab1e11111111111111111111111"), "BPF Loader Upgradeable", Payments, nullptr, true, true},
    {address("ComputeBudget111111111111111111111111111111"), "Compute Budget Program", Payments, presets::compute_budget, true, true},
    {address("Config1111111111111111111111111111111111111"), "Config Program", Payments, nullptr, true, false},
    {address("Ed25519SigVerify111111111111111111111111111"), "Ed25519 Signature Verify Program", Payments, nullptr, true, false},
    {address("KeccakSecp256k11111111111111111111111111111"), "Secp256k1 Signature Verify Program", Payments, nullptr, true, false},
    {address("Memo1UhkJRfHyvLMcVucJwxXeuD728EqVDDwQDxFMNo"), "Memo Program v1", Payments, nullptr, true, true},
    {address("MemoSq4gqABAXKb96qnH8TysNcWxMyWCqXgDLGmfcHr"), "Memo Program", Payments, nullptr, true, true},
    {address("SPoo1Ku8WFXoNDMHPsrGSTSG1Y47rzgn41SLUNakuHy"), "SPL Stake Pool Program", StakingPools, nullptr, true, false},
    {address("Secp256r1SigVerify1111111111111111111111111"), "Secp256r1 Signature Verify Program", Payments, nullptr, true, false},
    {address("Stake11111111111111111111111111111111111111"), "Stake Program", Payments, nullptr, true, true},
    {address("TokenkegQfeZyiNwAJbNbGKPFXCWuBvf9Ss623VQ5DA"), "SPL Token Program", Payments, presets::spl_token, true, true},
    {address("TokenzQdBNbLqP5VEhdkAS6EPFLC1PHnBqCXEpPxuEb"), "SPL Token-2022 Program", Payments, presets::token_2022, true, true},
    {address("Vote111111111111111111111111111111111111111"), "Vote Program", Payments, nullptr, true, true},
    {address("hausS13jsjafwWwGqZTUQRmWyvyxn9EQpqMwV1PBBmk"), "Metaplex Auction House Program", Payments, nullptr, true, false},
    {address("metaqbxxUerdq28cj1RbAWkYQm3ybzjb6a8bt518x1s"), "Metaplex Token Metadata Program", Payments, nullptr, true, false},
    {address("namesLPneVptA9Z5rqUDD9tMTWEJwofgaYwp8cawRkX"), "SPL Name Service Program", Payments, nullptr, true, false},

    // Wallets that hold other instructions.
    described("SQDS4ep65T869zMMBKyuUq6aD6EgTu8psMjkvj52pCf", "Squads Multisig", Payments, "squads_multisig_program", &presets::plain, presets::squads_multisig),
    {address("swigypWHEksbC64pWKwah1WTeh9JXwx8H1rJHLdbQMB"), "Swig Wallet", Payments, presets::swig_wallet},

    // Lending, swaps and markets.
    described("BUNDDh4P5XviMm1f3gCvnq2qKx6TGosAGnoUK12e7cXU", "Neutral Trade", Lending, "ntbundle", &presets::neutral_trade),
    described("DF1ow4tspfHX9JwWJsAb9epbkA8hmpSEAtxXy1V27QBH", "DFlow Aggregator", Dex, "swap_orchestrator", &presets::dflow, presets::dflow_aggregator),
    described("ExponentnaRg3CQbW6dqQNZKXp7gtZ9DGMp1cwC4HAS7", "Exponent Finance", Dex, "exponent_core", &presets::plain),
    described("FUTARELBfJfQ8RDGhg1wdhddq1odMAJUePHFuBYfUxKq", "MetaDAO Futarchy", Dex, "futarchy", &presets::metadao),
    described("FarmsPZpWu9i7Kky8tPN37rs2TpmMrAZrC7S7vJa91Hr", "Kamino Farms", Lending, "farms", &presets::short_and_sorted),
    described("JUP6LkbZbjS1jKKwapdHNy74zcZ3tLUZoi5QNyVTaV4", "Jupiter", Dex, "jupiter_v6", &presets::plain, presets::jupiter_swap),
    described("KLend2g3cP87fffoy8q1mQqGKjrxjC8boSyAYavgmjD", "Kamino Borrow", Lending, "kamino_lending", &presets::plain),
    described("KvauGMspG5k6rtzrqqn7WNn3oZdyKqLKwK2XWQ8FLjd", "Kamino Vault", Lending, "kamino_vault", &presets::short_and_sorted),
    described("LBUZKhRxPF3XUpBCjp4YzTKgLccjZhTSDM9YuVaPwxo", "Meteora DLMM", Dex, "lb_clmm", &presets::market),
    described("LiMoM9rMhrdYrfzUCxQppvxCSG1FcrUK9G8uLq4A1GF", "Kamino Limit Orders", Dex, "limo", &presets::short_and_sorted),
    described("MFv2hWf31Z9kbCa1snEPYctwafyhdvnV7FZnsebVacA", "Marginfi", Lending, "marginfi", &presets::marginfi),
    described("PERPHjGBqRHArX4DySjwM6UJHiR3sWAatqfdBS2qQJu", "Jupiter Perpetuals", Dex, "perpetuals", &presets::plain),
    described("VLTX1ishMBbcX3rdBWGssxawAo1Q2X2qxYFYqiGodVg", "MetaDAO Conditional Vault", Dex, "conditional_vault", &presets::metadao),
    described("cpamdpZCGKUy5JxQXB4dcpGPiikHawvSWAd6mEn1sGG", "Meteora DAMM V2", Dex, "cp_amm", &presets::sorted_market),
    described("dRiftyHA39MWEi3m9aunc5MzRF1JYuBsbn6VPcn33UH", "Drift", Dex, "drift", &presets::drift),
    described("jup3YeL8QhtSx1e253b2FDvsMNC87fDrgQZivbrndc9", "Jupiter Lend Earn", Lending, "lending", &presets::jupiter_lend, presets::jupiter_earn),
    described("jupr81YtYssSyPt8jbnGuiWon5f6x9TcDEFxYe3Bdzi", "Jupiter Borrow", Lending, "vaults", &presets::plain),
    described("onreuGhHHgVzMWSkj2oQDLDtvvGvoepBPkqyaubFcwe", "Onre App", Dex, "onreapp", &presets::onre_app),
    described("whirLbMiicVdio4qvUfM5KAg6Ct8VwpYzGff3uctyCc", "Orca Whirlpool", Dex, "whirlpool", &presets::whirlpool),

    // Known by their documents alone.
    described("2wT8Yq49kHgDzXuPxZSaeLaH1qbmGXtEyPy64bL7aD3c", "Lifinity Swap V2", Dex, "lifinity_amm_v2"),
    described("6LtLpnUFNByNXLyCoK9wA2MykKAmQNZKBdY8s47dehDc", "Kamino", Lending, "yvaults"),
    described("CPMMoo8L3F4NbTegBCKVNunggL7H1ZpdTHKxQB5qKP1C", "Raydium", Dex, "raydium_cp_swap"),
    described("JSW99DKmxNyREQM14SQLDykeBvEUG63TeohrvmofEiw", "Ape Pro", Payments, "jupiter_smart_wallet"),
    described("JUP4Fb2cqiRUcaTHdrPC8h2gNsA2ETXiPDD33WcGuJB", "Jupiter Swap", Dex, "jupiter_v4"),
    described("cndyAnrLdpjq1Ssp1z8xxDsB8dxe7u4HL5Nxi2K5WXZ", "Metaplex Candy Machine", Dex, "nft_candy_machine"),
    described("j1o2qRpjcyUwEvwtcfhEQefh773ZgjxcVRry7LDqg5X", "Jupiter Limit", Dex, "limit_order_2"),
    described("opnb2LAfJYbRMAHHvqjCwQxanZn7ReEHp1k81EohpZb", "Openbook", Dex, "openbook_v2"),
    described("swapNyd8XiQwJ6ianp9snpu4brUqFxadzvHebnAXjJZ", "Stabble", Dex, "stable_swap"),
};
// clang-format on

} // namespace

// Gives a view of the table itself and not a copy, in the order in which the rows are written.
// That order is by group and not by address, so a caller can't search it by halves.
std::span<const Program> programs()
{
    return table;
}

// A row that comes back proves only that the address is listed. The Vote Program, for example, is
// found and has a name but no display function, which is enough for a caller that wants to label
// an instruction it can't decode.
const Program* find_program(const Address& id)
{
    // Goes through the rows one by one and compares whole addresses, so the order of the table
    // doesn't matter to the lookup. Should an address be listed twice, the earlier row would win
    // and the later one would never be found here.
    const auto* row = std::ranges::find(table, id, &Program::id);
    // The search gives the end of the table when nothing matches. That pointer must not be read,
    // so it becomes null before it leaves.
    return row == std::end(table) ? nullptr : row;
}

} // namespace quorvant_solana
