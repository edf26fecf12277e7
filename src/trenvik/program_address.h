#pragma once

#include "trenvik/address.h"

namespace trenvik
{

// The programs that hold tokens: the first one, and the one with extensions.
inline constexpr auto spl_token_program = address("TokenkegQfeZyiNwAJbNbGKPFXCWuBvf9Ss623VQ5DA");
inline constexpr auto token_2022_program = address("TokenzQdBNbLqP5VEhdkAS6EPFLC1PHnBqCXEpPxuEb");

// Where a wallet keeps a token unless it is told otherwise.
Address get_associated_token_address_with_program_id(const Address& wallet, const Address& mint,
                                                     const Address& token_program);

} // namespace trenvik
