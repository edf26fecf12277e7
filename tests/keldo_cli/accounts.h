/*
 * Makes Solana accounts whose address matches their public key: the key is the SHA-256 of the
 * path, so the same number gives the same key again, and the label has no part in it.
 */
#pragma once

#include "base/base58.h"
#include "base/hash.h"
#include "keldo_wire/account_sync.h"

#include <fmt/format.h>

namespace test
{

// One of any number of accounts with good addresses.
inline keldo_wire::account_export::AccountExport account(std::uint32_t number, std::string label = "Savings")
{
    keldo_wire::account_export::AccountExport account;
    account.chain = "solana";
    account.account_label = std::move(label);
    account.account_index = number;
    account.path = fmt::format("m/44'/501'/{}'/0'", number);
    account.public_key = base::copy(base::sha256({base::bytes_of(account.path)}));
    account.value = base::base58(account.public_key);
    account.key_scheme = "ed25519";
    return account;
}

} // namespace test
