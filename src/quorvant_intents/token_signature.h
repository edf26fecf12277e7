#pragma once

#include "quorvant/chain_metadata.h"
#include "quorvant/metadata_signing.h"
#include "quorvant_intents/account.h"
#include "quorvant_intents/tokens.h"

#include <cstdint>
#include <expected>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// Decides which of the token metadata that came with a request is used.
namespace quorvant_intents::token_signature
{

// Whose keys vouch for an entry: those of the chain that the token comes from.
enum class Scheme : std::uint8_t { Near, Ethereum, Solana };

enum class SignerIdentity : std::uint8_t { Authorized, Unrecognized };

struct RejectedTokenMetadata {
    std::string asset;
    std::string reason;
    bool operator==(const RejectedTokenMetadata&) const = default;
};

struct Extraction {
    std::optional<tokens::NearTokenRegistry> registry;
    std::vector<RejectedTokenMetadata> rejected;
};

// The keys that the environment names, as it was when they were first asked for.
const quorvant::SignerAllowlist& authorized_token_metadata_signers();

// Adds a key in hex; false if the text isn't a key.
bool insert_token_metadata_signer(quorvant::SignerAllowlist& allowlist, Scheme scheme, std::string_view key);

// Checks that a signature binds the metadata to the token, and says whether the allowlist has its key. An error says
// why the signature is refused.
std::expected<SignerIdentity, std::string>
validate_token_metadata_signature(SettlementNetwork network, std::string_view asset, std::string_view value,
                                  Scheme scheme, const quorvant::SignatureMetadata& signature,
                                  const quorvant::SignerAllowlist& allowlist);

// A strict caller takes nothing but what the keys of its own allowlist have signed.
Extraction try_extract_from_chain_metadata(const std::optional<quorvant::ChainMetadata>& metadata,
                                           SettlementNetwork network, const quorvant::SignerAllowlist& allowlist,
                                           bool is_strict);

} // namespace quorvant_intents::token_signature
