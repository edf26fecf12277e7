/*
 * Builds a registry of contract ABIs from the mappings that come with a request. Each mapping
 * passes through read_contract, which checks its size and signature before it parses the JSON. A
 * mapping that fails is skipped with a warning and doesn't affect the others. The list of signers
 * decides how strict this is: with one, each ABI needs a signature by a listed key; without one,
 * unsigned ABIs are accepted too, and a warning gives the number accepted.
 */
#include "quorvant_ethereum/abi_metadata.h"

#include "base/log.h"
#include "base/result.h"

#include <utility>
#include <variant>

#include <fmt/format.h>

namespace quorvant_ethereum
{
namespace
{

using quorvant::Abi;
using quorvant::SignerAllowlist;

constexpr std::size_t max_abi_bytes = 1'048'576;

void warn(std::string_view message)
{
    base::log::write(base::log::Level::Warn, message);
}

std::string policy_note(const SignerAllowlist& signers)
{
    // An empty list is not the same as no list: it still demands signatures, and no key can
    // satisfy it.
    if (signers.size() == 0)
        return ": no authorized signers configured (empty allowlist)";
    return fmt::format(" ({} authorized signer(s))", signers.size());
}

std::expected<void, std::string> check_provenance(const Abi& abi, std::uint64_t chain_id, const Address& address,
                                                  const std::optional<SignerAllowlist>& signers)
{
    // Comes first, so that an oversized text is neither hashed nor parsed. A text of exactly the
    // limit passes.
    if (abi.value.size() > max_abi_bytes)
        return std::unexpected(fmt::format("exceeds size limit ({} bytes > {})", abi.value.size(), max_abi_bytes));
    // A signature that is there must be valid even if no list is configured. Leaving out the list
    // doesn't make a broken signature acceptable.
    if (abi.signature) {
        const auto valid = validate_abi_signature(*abi.signature, chain_id, address, abi.value, signers);
        if (!valid)
            return std::unexpected("signature validation failed: ABI signature validation failed: " + valid.error());
    } else if (signers) {
        return std::unexpected("this deployment requires signed ABI mappings" + policy_note(*signers));
    }
    return {};
}

// Problems with the address only cause a warning. The contract stays in the registry as a proxy
// without an implementation, and its own ABI remains usable.
std::optional<Address> implementation_of(const Abi& proxy)
{
    if (!proxy.implementation_address) {
        warn("Proxy ABI has no implementation_address; falling back to the proxy's own ABI");
        return std::nullopt;
    }
    const auto address = parse_address(*proxy.implementation_address);
    if (!address) {
        warn(fmt::format("Proxy ABI has invalid implementation_address '{}': {}; falling back to the proxy's own ABI",
                         *proxy.implementation_address, address.error().message()));
        return std::nullopt;
    }
    return *address;
}

std::expected<AbiRegistry::Contract, std::string> read_contract(const Abi& abi, std::uint64_t chain_id,
                                                                const Address& address,
                                                                const std::optional<SignerAllowlist>& signers)
{
    // Must stay ahead of the parsing, so that a text that fails the policy never reaches the JSON
    // parser.
    TRY(check_provenance(abi, chain_id, address, signers));
    AbiRegistry::Contract contract;
    contract.is_proxy = abi.abi_type == Abi::Proxy;
    if (contract.is_proxy)
        contract.implementation = implementation_of(abi);
    auto functions = abi::parse_json_abi(abi.value);
    if (!functions)
        return std::unexpected("Invalid ABI JSON: " + functions.error());
    contract.abi = *std::move(functions);
    return contract;
}

} // namespace

const AbiRegistry::Contract* AbiRegistry::find(const Address& address) const
{
    const auto entry = contracts.find(address);
    // The pointer leads into the registry's map, so it must not be used after the registry or the
    // entry is gone.
    return entry == contracts.end() ? nullptr : &entry->second;
}

const AbiRegistry::Contract* AbiRegistry::find_implementation(const Contract& proxy) const
{
    // Follows a single step, even if the implementation is itself a proxy. Null means either that
    // the proxy names no implementation or that the registry has no ABI for it.
    return proxy.implementation ? find(*proxy.implementation) : nullptr;
}

std::optional<AbiRegistry> try_extract_from_chain_metadata(const std::optional<quorvant::ChainMetadata>& metadata,
                                                           std::uint64_t chain_id,
                                                           const std::optional<SignerAllowlist>& signers)
{
    // Null if there is no metadata or if it belongs to another chain.
    const auto* ethereum = metadata ? std::get_if<quorvant::EthereumMetadata>(&*metadata) : nullptr;
    if (ethereum == nullptr)
        return std::nullopt;
    // Whether a list was given settles this for the whole registry, because with a list
    // check_provenance lets no other ABI in.
    AbiRegistry registry{.contracts = {}, .is_verified = signers.has_value()};
    std::size_t without_signer = 0;
    for (const auto& [key, abi] : ethereum->abi_mappings) {
        const auto address = parse_address(key);
        if (!address) {
            warn(fmt::format("Skipping ABI mapping with invalid address '{}': {}", key, address.error().message()));
            continue;
        }
        auto contract = read_contract(abi, chain_id, *address, signers);
        if (!contract) {
            warn(fmt::format("Skipping ABI mapping for '{}': {}", key, contract.error()));
            continue;
        }
        // If two keys parse to the same address, the one that comes later in the mappings replaces
        // the earlier.
        registry.contracts.insert_or_assign(*address, *std::move(contract));
        // Without a list even a validly signed ABI is counted, since its key was compared with
        // nothing.
        without_signer += signers ? 0 : 1;
    }
    if (without_signer != 0)
        warn(fmt::format("Accepted {} ABI mapping(s) with no verified signer: provenance unestablished",
                         without_signer));
    // A registry in which no mapping was accepted is reported like missing metadata, so callers
    // have one case to handle.
    if (registry.contracts.empty())
        return std::nullopt;
    return registry;
}

std::expected<void, std::string> validate_abi_signature(const quorvant::SignatureMetadata& signature,
                                                        std::uint64_t chain_id, const Address& address,
                                                        std::string_view abi,
                                                        const std::optional<SignerAllowlist>& signers)
{
    const auto algorithm = signature.find("algorithm");
    if (!algorithm)
        return std::unexpected("Missing algorithm");
    if (*algorithm != "secp256k1")
        return std::unexpected(fmt::format("Unsupported algorithm: {}. Only secp256k1 is supported.", *algorithm));
    // The chain, the address and the ABI's exact text all go into the prehash, so the caller must
    // pass the text as it was received, not parsed and written anew.
    const auto prehash = quorvant::ethereum_metadata_prehash(chain_id, address, base::bytes_of(abi));
    const auto key = TRY(quorvant::verify_signer(quorvant::SignatureAlgorithm::Secp256k1, signature, prehash));
    // Without a list any key will do, and success then says only that the signature verified.
    if (signers && !signers->contains(key))
        return std::unexpected("signer not in allowlist");
    return {};
}

} // namespace quorvant_ethereum
