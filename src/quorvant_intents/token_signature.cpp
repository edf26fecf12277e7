/*
 * Sorts the token metadata of a request into entries to use and entries rejected with a reason.
 * `try_extract_from_chain_metadata` hands them one by one to `accept`, which checks sizes, chain,
 * value and signature in turn, and last whether a curated token would be overridden. The row that
 * a `Scheme` selects supplies the algorithm, prehash, key scope and environment variable.
 * Allowlists hold scoped keys, so adding and looking up both have to go through
 * `scoped_signer_key`.
 */
#include "quorvant_intents/token_signature.h"

#include "base/json_record.h"
#include "base/log.h"
#include "base/text.h"
#include "quorvant_intents/text.h"

#include <algorithm>

#include <fmt/format.h>

namespace quorvant_intents::token_signature
{
namespace
{

namespace json = base::json;
using base::ByteView;
using quorvant::SignatureMetadata;
using quorvant::SignerAllowlist;
using tokens::Provenance;
using tokens::TokenMeta;

constexpr std::size_t max_entries = 256;
constexpr std::size_t max_asset_bytes = 128;
constexpr std::size_t max_value_bytes = 1024;
constexpr std::size_t max_symbol_bytes = 32;

struct SchemeRow {
    quorvant::SignatureAlgorithm algorithm;
    base::Digest (*prehash)(ByteView network, ByteView asset, ByteView value);
    std::string_view scope;
    const char* variable;
};

// In the order of `Scheme`.
constexpr SchemeRow schemes[] = {
    {quorvant::SignatureAlgorithm::Ed25519, quorvant::near_token_metadata_prehash, "near-token-metadata",
     "QUORVANT_NEAR_TOKEN_SIGNERS"},
    {quorvant::SignatureAlgorithm::Secp256k1, quorvant::ethereum_token_metadata_prehash, "ethereum-token-metadata",
     "QUORVANT_ETH_TOKEN_SIGNERS"},
    {quorvant::SignatureAlgorithm::Ed25519, quorvant::solana_token_metadata_prehash, "solana-token-metadata",
     "QUORVANT_SOL_TOKEN_SIGNERS"},
};

constexpr const SchemeRow& row(Scheme scheme)
{
    return schemes[static_cast<std::size_t>(scheme)];
}

void warn(std::string_view message)
{
    base::log::write(base::log::Level::Warn, message);
}

// Ties a key to the chain whose tokens it vouches for, so that it can't vouch for those of another one.
base::Bytes scoped_signer_key(Scheme scheme, ByteView key)
{
    // Near and Solana both use Ed25519, so the same key could be listed for either. The scope text
    // of the row is what tells the two apart.
    return quorvant::near_token_metadata_scope(base::bytes_of(row(scheme).scope), key);
}

void insert_env_signers(SignerAllowlist& allowlist, Scheme scheme)
{
    for (const auto& key : quorvant::signer_keys_of_environment(row(scheme).algorithm, row(scheme).variable))
        allowlist.insert(scoped_signer_key(scheme, key));
}

struct TokenMetadataValue {
    std::string symbol;
    std::uint8_t decimals = 0;
    static const json::Record record;
};
constexpr json::Field value_fields[] = {
    json::readable<&TokenMetadataValue::symbol>("symbol"),
    json::readable<&TokenMetadataValue::decimals>("decimals"),
};
constinit const json::Record TokenMetadataValue::record{"TokenMetadataValue", value_fields, true};

template<class T>
using Checked = std::expected<T, std::string>; // or the reason to reject the entry

Checked<Scheme> scheme_of(std::string_view asset, const quorvant::NearTokenMetadata& entry)
{
    // Must come before the cast below, where a number above 3 would give a `Scheme` past the end
    // of `schemes`.
    if (entry.origin_chain && (*entry.origin_chain < 0 || *entry.origin_chain > 3))
        return std::unexpected(fmt::format("unrecognized origin_chain {}", *entry.origin_chain));
    if (!entry.origin_chain && entry.signature)
        base::log::write(base::log::Level::Debug,
                         fmt::format("Token metadata for '{}': signed entry omits origin_chain, defaulting to NEAR "
                                     "ed25519; a secp256k1 signature needs origin_chain set explicitly",
                                     asset));
    // A missing chain, 0 and 1 all give Near, at index 0; 2 gives Ethereum, at index 1, and 3
    // gives Solana, at index 2.
    return static_cast<Scheme>(std::max(entry.origin_chain.value_or(0), 1) - 1);
}

Checked<TokenMeta> read_value(std::string_view text)
{
    auto value = json::from_text<TokenMetadataValue>(text);
    if (!value)
        return std::unexpected("invalid value JSON: " + value.error());
    if (value->decimals > tokens::max_decimals)
        return std::unexpected(fmt::format("decimals {} out of range", value->decimals));
    if (value->symbol.empty() || value->symbol.size() > max_symbol_bytes)
        return std::unexpected(fmt::format("symbol length {} out of range", value->symbol.size()));
    // A difference from the cleaned copy means that a character was replaced. A backslash is
    // therefore refused as well, while a real `?` stays equal and passes.
    if (charset_safe(value->symbol) != value->symbol)
        return std::unexpected("symbol contains characters outside printable ASCII");
    // The provenance is provisional: `accept` replaces it once the signature has been looked at.
    return TokenMeta{std::move(value->symbol), Provenance::Unsigned, value->decimals};
}

// What the request's metadata is judged by.
struct Policy {
    SettlementNetwork network;
    // Held by reference, so a `Policy` must not outlive the caller's allowlist.
    const SignerAllowlist& allowlist;
    bool is_strict;
};

// A signature that fails to verify rejects the entry in either mode, while a good one by an
// unknown key does so only in strict mode. A missing signature needs no test of `is_strict` here,
// because `accept` has turned such an entry away before.
Checked<Provenance> provenance_of(std::string_view asset, const quorvant::NearTokenMetadata& entry, Scheme scheme,
                                  const Policy& policy)
{
    if (!entry.signature)
        return Provenance::Unsigned;
    const auto signer = validate_token_metadata_signature(policy.network, asset, entry.value, scheme, *entry.signature,
                                                          policy.allowlist);
    if (!signer)
        return std::unexpected("token metadata signature validation failed: " + signer.error());
    if (*signer == SignerIdentity::Authorized)
        return Provenance::Signed;
    if (policy.is_strict)
        return std::unexpected("signer is not an authorized curator for this origin chain");
    warn(fmt::format("Token metadata for '{}': signed by a key this deployment does not recognize; accepted as "
                     "unverified",
                     asset));
    return Provenance::UnrecognizedSigner;
}

Checked<TokenMeta> accept(std::string_view asset, const quorvant::NearTokenMetadata& entry, const Policy& policy)
{
    const auto refuse_size = [](std::string_view what, std::size_t size, std::size_t limit) {
        return std::unexpected(fmt::format("{}exceeds size limit ({} bytes > {})", what, size, limit));
    };
    // Sizes come first, so that an oversized value doesn't reach the JSON reader or the prehash.
    // The limits themselves are allowed: a value of 1024 bytes passes, one of 1025 doesn't.
    if (asset.size() > max_asset_bytes)
        return refuse_size("asset id ", asset.size(), max_asset_bytes);
    if (entry.value.size() > max_value_bytes)
        return refuse_size("", entry.value.size(), max_value_bytes);
    const auto scheme = TRY(scheme_of(asset, entry));
    if (!entry.signature && policy.is_strict)
        return std::unexpected("this deployment requires signed entries");
    auto meta = TRY(read_value(entry.value));
    meta.provenance = TRY(provenance_of(asset, entry, scheme, policy));
    // Returns before the seed is looked up, so an authorized signature is what lets an entry
    // replace curated decimals.
    if (meta.provenance == Provenance::Signed)
        return meta;
    // Having a seed is enough to reject the entry, even if the proposed decimals equal the curated
    // ones.
    if (const auto curated = tokens::seeded_decimals(asset))
        return std::unexpected(
            fmt::format("{} would override a curated seed (proposed decimals {}, curated {})",
                        meta.provenance == Provenance::Unsigned ? "unsigned entry" : "unrecognized signer",
                        meta.decimals, *curated));
    return meta;
}

// Enough of an id to find it by.
std::string shortened(std::string_view asset)
{
    if (asset.size() <= max_asset_bytes)
        return std::string(asset);
    // Counts characters and not bytes, so that the cut doesn't fall inside one. What is missing
    // from `rest` is the part to keep: an ASCII id of 200 bytes leaves 168 and gives its first 32
    // and the dots.
    auto rest = asset;
    for (int i = 0; i < 32 && !rest.empty(); ++i)
        base::take_character(rest);
    return std::string(asset.substr(0, asset.size() - rest.size())) + "...";
}

} // namespace

const SignerAllowlist& authorized_token_metadata_signers()
{
    // Filled by the first call; C++ runs this once even if several threads arrive together.
    // Callers share the one list through the returned reference.
    static const auto allowlist = [] {
        SignerAllowlist all;
        for (const auto scheme : {Scheme::Near, Scheme::Ethereum, Scheme::Solana})
            insert_env_signers(all, scheme);
        return all;
    }();
    return allowlist;
}

bool insert_token_metadata_signer(SignerAllowlist& allowlist, Scheme scheme, std::string_view key)
{
    const auto parsed = quorvant::parse_signer_key(row(scheme).algorithm, key);
    if (parsed)
        allowlist.insert(scoped_signer_key(scheme, *parsed));
    return parsed.has_value();
}

std::expected<SignerIdentity, std::string>
validate_token_metadata_signature(SettlementNetwork network, std::string_view asset, std::string_view value,
                                  Scheme scheme, const SignatureMetadata& signature, const SignerAllowlist& allowlist)
{
    const auto expected = quorvant::name(row(scheme).algorithm);
    const auto algorithm = signature.find("algorithm");
    if (!algorithm)
        return std::unexpected("Missing algorithm");
    // The algorithm named in the signature is compared with the scheme's own and doesn't choose
    // it. A secp256k1 signature on an entry without `origin_chain` ends here, since that entry
    // counts as Near.
    if (*algorithm != expected)
        return std::unexpected(fmt::format("Unsupported algorithm: {}. Only {} is supported for this origin chain.",
                                           *algorithm, expected));
    const auto network_id = network == SettlementNetwork::Mainnet ? "NEAR_MAINNET" : "NEAR_TESTNET";
    // The network goes into the prehash beside asset and value, so mainnet and testnet signatures
    // are checked against different input.
    const auto prehash = row(scheme).prehash(base::bytes_of(network_id), base::bytes_of(asset), base::bytes_of(value));
    const auto key = TRY(quorvant::verify_signer(row(scheme).algorithm, signature, prehash));
    // Reached only once the signature has been verified, so `Unrecognized` stands for a good
    // signature by an unlisted key and not for a bad one.
    return allowlist.contains(scoped_signer_key(scheme, key)) ? SignerIdentity::Authorized
                                                              : SignerIdentity::Unrecognized;
}

Extraction try_extract_from_chain_metadata(const std::optional<quorvant::ChainMetadata>& metadata,
                                           SettlementNetwork network, const SignerAllowlist& allowlist, bool is_strict)
{
    const auto* near = metadata ? std::get_if<quorvant::NearMetadata>(&*metadata) : nullptr;
    // No metadata, metadata of another chain and an empty list end alike, with neither a registry
    // nor rejections.
    if (near == nullptr || near->token_metadata.empty())
        return {};
    // Too many entries lose the whole set and not just the surplus: 257 give no registry and a
    // single rejection under `all assets`.
    if (near->token_metadata.size() > max_entries) {
        auto reason = fmt::format("{} entries exceeds the limit of {}", near->token_metadata.size(), max_entries);
        warn("Ignoring all NEAR token metadata: " + reason);
        return {{}, {{"all assets", std::move(reason)}}};
    }

    Extraction out;
    tokens::NearTokenRegistry accepted;
    for (const auto& [asset, entry] : near->token_metadata) {
        auto meta = accept(asset, entry, {network, allowlist, is_strict});
        if (meta) {
            accepted.emplace(asset, *std::move(meta));
            continue;
        }
        warn(fmt::format("Skipping token metadata for '{}': {}", shortened(asset), meta.error()));
        // Moves the reason out, so the log line above has to come first.
        out.rejected.push_back({shortened(asset), std::move(meta).error()});
    }
    const auto unverified = std::ranges::count_if(
        accepted, [](const auto& entry) { return entry.second.provenance != Provenance::Signed; });
    if (unverified > 0)
        warn(fmt::format("Accepted {} unverified token metadata entr{}: provenance unverified -- each also carries an "
                         "`unverified-token-metadata` diagnostic on its rendered amount, so this log is a count, not "
                         "the only place this surfaces",
                         unverified, unverified == 1 ? "y" : "ies"));
    // An unset registry, and not an empty one, tells the caller that nothing was accepted.
    if (!accepted.empty())
        out.registry = std::move(accepted);
    return out;
}

} // namespace quorvant_intents::token_signature
