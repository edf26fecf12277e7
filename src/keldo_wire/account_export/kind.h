#pragma once

#include "base/bytes.h"
#include "keldo_wire/qr.h"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace keldo_wire::account_export
{

enum class KeyForm { Secp256k1, P256, Ed25519, MlDsa65 };

// What the accounts of a chain look like under one key scheme.
struct AccountKind {
    std::string_view chain;
    std::string_view key_scheme;
    KeyForm key;
    bool is_public_key; // the account is known by its key instead of an address
    std::uint32_t coin;
    std::string_view path; // with P for the purpose, C for the coin, A for the account's index and I for the address's
    std::optional<qr::UrType> watch_only;

    bool has_address_index() const { return path.ends_with('I'); }
    bool is_key(base::ByteView bytes) const;
    std::string path_of(std::string_view purpose, bool testnet, std::uint32_t account, std::uint32_t address) const;

    // Whether a path is that of some account on the main network.
    bool has_path(std::string_view path) const;

private:
    std::string fill(std::string_view purpose, std::uint32_t coin_type, std::string_view account,
                     std::string_view address) const;
};

// Nothing when the chain has no such scheme.
const AccountKind* find_kind(std::string_view chain, std::string_view key_scheme);

} // namespace keldo_wire::account_export
