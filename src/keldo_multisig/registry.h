#pragma once

#include "base/bytes.h"

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

// Accounts with several owners, one of which is a vault.
namespace keldo_multisig::registry
{

using VaultId = base::ByteArray<16>;

struct MultisigConfig {
    std::uint64_t chain_id = 0;
    std::string address;
    std::string version; // of the Safe's contract
    std::vector<std::string> owners;
    std::string owner_key;         // the path of the vault's own key
    std::uint32_t owner_index = 0; // its place among the owners
    std::uint32_t threshold = 0;   // how many owners have to sign
};

struct Registration {
    MultisigConfig config;
    VaultId vault_id{};
    bool cosigner_on_device = false; // another vault on the same device is an owner, too
};

struct MultisigRegistry {
    std::vector<Registration> registrations;

    // Addresses are the same whatever the case of their letters.
    const Registration* lookup(const VaultId& vault_id, std::uint64_t chain_id, std::string_view address) const;
};

} // namespace keldo_multisig::registry
