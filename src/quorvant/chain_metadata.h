#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <variant>
#include <vector>

// What a caller may send along with a request so that more of it can be shown. None of it is trusted as it stands: each
// entry may carry a signature that binds it to what it describes.
namespace quorvant
{

struct SignatureMetadata {
    std::string value; // hex
    std::vector<std::pair<std::string, std::string>> metadata;

    // The first value under a key.
    std::optional<std::string_view> find(std::string_view key) const;
};

struct Abi {
    enum Type : std::int32_t { Unspecified = 0, Ordinary = 1, Proxy = 2 };

    std::string value; // JSON
    std::optional<SignatureMetadata> signature;
    std::optional<std::string> implementation_address;
    std::optional<std::int32_t> abi_type;
};

struct EthereumMetadata {
    std::optional<std::string> network_id;
    std::map<std::string, Abi> abi_mappings; // by contract address
};

struct Idl {
    std::string value; // JSON
    std::optional<SignatureMetadata> signature;
    std::optional<std::string> program_name;
};

struct SolanaConfidentialTransferHint {
    std::optional<std::uint64_t> amount;
};

struct SolanaMetadata {
    std::map<std::string, Idl> idl_mappings;                                             // by program id
    std::optional<std::string> simulated_transaction_result;                             // base64
    std::map<std::uint32_t, SolanaConfidentialTransferHint> confidential_transfer_hints; // by instruction
};

struct NearTokenMetadata {
    std::string value; // JSON
    std::optional<SignatureMetadata> signature;
    std::optional<std::int32_t> origin_chain;
};

struct NearMetadata {
    std::optional<std::string> network_id;
    std::map<std::string, NearTokenMetadata> token_metadata; // by asset id
};

using ChainMetadata = std::variant<EthereumMetadata, SolanaMetadata, NearMetadata>;

} // namespace quorvant
