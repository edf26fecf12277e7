#pragma once

#include "trenvik/address.h"

#include <initializer_list>

namespace trenvik
{

// The programs that hold tokens: the first one, and the one with extensions.
inline constexpr auto spl_token_program = address("TokenkegQfeZyiNwAJbNbGKPFXCWuBvf9Ss623VQ5DA");
inline constexpr auto token_2022_program = address("TokenzQdBNbLqP5VEhdkAS6EPFLC1PHnBqCXEpPxuEb");

// The address that a program derives from seeds. It is no point of the curve, so that nobody can have its key.
Address find_program_address(std::initializer_list<base::ByteView> seeds, const Address& program);

// Where a wallet keeps a token unless it is told otherwise.
Address get_associated_token_address_with_program_id(const Address& wallet, const Address& mint,
                                                     const Address& token_program);

} // namespace trenvik
