/*
 * Describes instructions as data instead of code: a constant table gives for each its number,
 * name, title, the arguments in its data and the accounts that get a label. Arguments that recur
 * are declared once and shared by the rows. The table stays private here, and the exported program
 * object is the way to it.
 */
#include "trenvik/system_program.h"

namespace trenvik::system_program
{
namespace
{

using enum layout::Kind;

constexpr layout::Argument lamports{"lamports", Word64};
constexpr layout::Argument space{"space", Word64};
constexpr layout::Argument owner{"owner", Key};
constexpr layout::Argument authority{"authority", Key};
constexpr layout::Argument base_key{"base", Key};
constexpr layout::Argument seed{"seed", Text};

// A number in braces in a title is a place in the row's own list of arguments, from 0: {4} of
// CreateAccountWithSeed is owner, behind base, seed, lamports and space. An argument put in before
// it would shift that place. The number behind a label is an account's position; rows 0 and 13
// have payer and new account the other way round.
constexpr layout::Instruction instructions[] = {
    {0, "CreateAccount", "Create Account", {lamports, space, owner}, {{{"New Account", 1}, {"Payer", 0}}}},
    {1, "Assign", "Assign (owner: {0})", {owner}, {{{"Assigned Account", 0}}}},
    {2, "Transfer", "Transfer: {0} lamports", {lamports}, {{{"From", 0}, {"To", 1}}}},
    {3,
     "CreateAccountWithSeed",
     "Create Account With Seed (owner: {4})",
     {base_key, seed, lamports, space, owner},
     {{{"New Account", 1}, {"Payer", 0}, {"Base Account", 2}}}},
    {4, "AdvanceNonceAccount", "Advance Nonce Account", {}, {{{"Nonce Account", 0}, {"Nonce Authority", 2}}}},
    {5,
     "WithdrawNonceAccount",
     "Withdraw Nonce Account ({0} lamports)",
     {lamports},
     {{{"From", 0}, {"To", 1}, {"Nonce Authority", 4}}}},
    {6, "InitializeNonceAccount", "Initialize Nonce Account", {authority}, {{{"Nonce Account", 0}}}},
    {7,
     "AuthorizeNonceAccount",
     "Authorize Nonce Account",
     {authority},
     {{{"Nonce Account", 0}, {"Nonce Authority", 1}}}},
    {8, "Allocate", "Allocate (space: {0})", {space}, {{{"Account", 0}}}},
    {9,
     "AllocateWithSeed",
     "Allocate With Seed (owner: {3})",
     {base_key, seed, space, owner},
     {{{"Account", 0}, {"Base Account", 1}}}},
    {10,
     "AssignWithSeed",
     "Assign With Seed (base: {0}, seed: {1}, owner: {2})",
     {base_key, seed, owner},
     {{{"Assigned Account", 0}, {"Base Account", 1}}}},
    {11,
     "TransferWithSeed",
     "Transfer With Seed (from_owner: {2})",
     {{lamports, {"from_seed", Text}, {"from_owner", Key}}},
     {{{"From", 0}, {"Base Account", 1}, {"To", 2}}}},
    {12, "UpgradeNonceAccount", "Upgrade Nonce Account", {}, {{{"Nonce Account", 0}}}},
    {13,
     "CreateAccountAllowPrefund",
     "Create Account (Allow Prefund)",
     {lamports, space, owner},
     {{{"New Account", 0}, {"Payer", 1}}}},
};

} // namespace

const layout::Program program{instructions, 4};

} // namespace trenvik::system_program
