#pragma once

#include "trenvik/layout.h"

// The program that makes accounts and moves SOL.
namespace trenvik::system_program
{

inline constexpr Address id{};

enum Tag : std::uint32_t {
    CreateAccount = 0,
    Transfer = 2,
    CreateAccountWithSeed = 3,
    AdvanceNonceAccount = 4,
    WithdrawNonceAccount = 5,
    InitializeNonceAccount = 6,
    AuthorizeNonceAccount = 7,
    TransferWithSeed = 11,
    CreateAccountAllowPrefund = 13,
};

extern const layout::Program program;

} // namespace trenvik::system_program
