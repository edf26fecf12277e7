#pragma once

#include "quorvant/chain_metadata.h"
#include "quorvant/metadata_signing.h"
#include "quorvant_ethereum/abi/json_abi.h"

#include <cstdint>
#include <expected>
#include <map>
#include <optional>
#include <string>

namespace quorvant_ethereum
{

// The ABIs that one request brought along, by the contracts that they describe.
struct AbiRegistry {
    struct Contract {
        abi::JsonAbi abi;
        bool is_proxy = false;
        std::optional<Address> implementation; // the contract behind a proxy; `contracts` may have its ABI
    };

    std::map<Address, Contract> contracts;
    bool is_verified = false; // by signatures of known keys; else the names in it are whatever the sender likes

    const Contract* find(const Address& address) const;
    const Contract* find_implementation(const Contract& proxy) const;
};

// Takes the ABIs that may be used: with an allowlist those that one of its keys signed, without one also those that
// nobody signed. A defective one is skipped with a warning. Nothing when none is left.
std::optional<AbiRegistry> try_extract_from_chain_metadata(const std::optional<quorvant::ChainMetadata>& metadata,
                                                           std::uint64_t chain_id,
                                                           const std::optional<quorvant::SignerAllowlist>& signers);

// Checks that a signature binds an ABI to a contract. The refusal is the reason.
std::expected<void, std::string> validate_abi_signature(const quorvant::SignatureMetadata& signature,
                                                        std::uint64_t chain_id, const Address& address,
                                                        std::string_view abi,
                                                        const std::optional<quorvant::SignerAllowlist>& signers);

} // namespace quorvant_ethereum
