/*
 * Computes the hash that a metadata signature covers, and checks such signatures against the key
 * they name. The chain-specific functions each pick a scope and a context and hand them to
 * `metadata_signing_prehash_v1`. A caller passes the resulting digest to `verify_signer`, which
 * reads key and signature from hex and returns the key. Keys from the environment go through the
 * same `parse_signer_key`, so both sides can be compared byte by byte.
 */
#include "quorvant/metadata_signing.h"

#include "base/log.h"
#include "base/result.h"
#include "base/secp256k1.h"
#include "base/text.h"
#include "quorvant/encodings.h"

#include <cstdlib>
#include <ranges>

#include <fmt/format.h>
#include <sodium.h>

namespace quorvant
{
namespace
{

// Part of every hash made here; with another text, signatures made earlier no longer verify.
constexpr std::string_view domain = "quorvant-metadata-v1";

base::ByteArray<8> length_of(base::ByteView part)
{
    // Eight bytes with the lowest first: the 20 characters of `domain` give 14 00 00 00 00 00 00
    // 00 in hex.
    return base::little_endian<std::uint64_t>(part.size());
}

base::Digest token_metadata_prehash(std::string_view scope, base::ByteView first, base::ByteView second,
                                    base::ByteView payload)
{
    return metadata_signing_prehash_v1(base::bytes_of(scope), near_token_metadata_scope(first, second), payload);
}

using Checked = std::expected<base::Bytes, std::string>;

Checked read_hex(std::string_view text, std::string_view refusal)
{
    auto bytes = encodings::decode_hex(text);
    if (!bytes)
        return std::unexpected(fmt::format("{}: {}", refusal, bytes.error().message()));
    return *std::move(bytes);
}

// Puts no colon behind the refusal, unlike `read_hex`, since the array error starts with its own
// "length:" or "hex:". The result reads "Invalid signature length: expected 64 bytes, got 63".
template<std::size_t N>
std::expected<base::ByteArray<N>, std::string> read_hex_array(std::string_view text, std::string_view refusal)
{
    const auto bytes = encodings::decode_hex_array<N>(text);
    if (!bytes)
        return std::unexpected(fmt::format("{} {}", refusal, bytes.error().message()));
    return *bytes;
}

// Whether the bytes have the form of a point, on the curve or not.
bool is_point(base::ByteView key)
{
    // The size is tested before `key[0]` is read, so an empty key is refused without touching its
    // first byte. 33 bytes are a compressed point, 65 an uncompressed one.
    return (key.size() == 33 && (key[0] == 2 || key[0] == 3)) || (key.size() == 65 && key[0] == 4);
}

Checked verify_ed25519(const SignatureMetadata& signature, std::string_view key_text, const base::Digest& prehash)
{
    const auto bytes = TRY(read_hex_array<64>(signature.value, "Invalid signature"));
    auto key = TRY(parse_signer_key(SignatureAlgorithm::Ed25519, key_text));
    // The digest itself is the signed message here; Ed25519 does its own hashing on top. libsodium
    // reads 64 bytes of signature and 32 of key without being told their sizes, which the two
    // parsers above have ensured.
    if (crypto_sign_verify_detached(bytes.data(), prehash.data(), prehash.size(), key.data()) != 0)
        return std::unexpected("Signature verification failed: not made by this key");
    return key;
}

Checked verify_secp256k1(const SignatureMetadata& signature, std::string_view key_text, const base::Digest& prehash)
{
    const auto der = TRY(read_hex(signature.value, "Invalid signature hex"));
    // The hex holds a DER structure of varying length, so no fixed size is asked for; `verify`
    // takes the compact form.
    const auto compact = base::secp256k1::parse_der_signature(der);
    if (!compact)
        return std::unexpected("Invalid DER signature: malformed");
    auto key = TRY(parse_signer_key(SignatureAlgorithm::Secp256k1, key_text));
    if (!base::secp256k1::verify(*compact, prehash, key))
        return std::unexpected("Signature verification failed: not made by this key");
    return key;
}

} // namespace

std::string_view name(SignatureAlgorithm algorithm)
{
    return algorithm == SignatureAlgorithm::Ed25519 ? "ed25519" : "secp256k1";
}

std::expected<base::Bytes, std::string> parse_signer_key(SignatureAlgorithm algorithm, std::string_view key)
{
    if (algorithm == SignatureAlgorithm::Ed25519) {
        const auto bytes = TRY(read_hex_array<32>(key, "Invalid public key"));
        // libsodium's check also refuses points of small order and points outside the main
        // subgroup.
        if (crypto_core_ed25519_is_valid_point(bytes.data()) != 1)
            return std::unexpected("Invalid public key: not a point of the curve");
        return base::copy(bytes);
    }
    const auto point = TRY(read_hex(key, "Invalid public key hex"));
    // Only the forms that `is_point` knows get as far as the curve check: 65 bytes that start with
    // 6 stop here as malformed.
    if (!is_point(point))
        return std::unexpected("Invalid public key point: malformed");
    const auto parsed = base::secp256k1::parse_public_key(point);
    if (!parsed)
        return std::unexpected("Invalid verifying key: not on the curve");
    // Returns the parsed point and not the bytes as given, so one key has one form however it was
    // written. `SignerAllowlist` compares raw bytes and relies on that.
    return base::copy(*parsed);
}

std::vector<base::Bytes> signer_keys_of_environment(SignatureAlgorithm algorithm, const char* variable)
{
    std::vector<base::Bytes> keys;
    const char* const list = std::getenv(variable);
    // `getenv` gives null for an unset variable, and a `string_view` can't be made from null. An
    // empty list stands in and yields no keys.
    for (const auto piece : std::views::split(std::string_view(list != nullptr ? list : ""), ',')) {
        const auto text = base::trim(std::string_view(piece));
        // Passes over a trailing comma or a doubled one without a warning.
        if (text.empty())
            continue;
        if (auto key = parse_signer_key(algorithm, text))
            keys.push_back(*std::move(key));
        else
            base::log::write(base::log::Level::Warn, fmt::format("Ignoring invalid pubkey in {}", variable));
    }
    return keys;
}

std::expected<base::Bytes, std::string> verify_signer(SignatureAlgorithm algorithm, const SignatureMetadata& signature,
                                                      const base::Digest& prehash)
{
    const auto key = signature.find("public_key");
    if (!key)
        return std::unexpected("Missing public_key");
    return algorithm == SignatureAlgorithm::Ed25519 ? verify_ed25519(signature, *key, prehash)
                                                    : verify_secp256k1(signature, *key, prehash);
}

base::Digest metadata_signing_prehash_v1(base::ByteView scope, base::ByteView context, base::ByteView payload)
{
    base::Sha256 hash;
    // The length in front of each part fixes where it ends. Scope "ab" with context "c" and scope
    // "a" with context "bc" would otherwise feed the same bytes to the hash. Signers must use the
    // same order and lengths.
    for (const auto part : {base::bytes_of(domain), scope, context, payload})
        hash.update(length_of(part)).update(part);
    return hash.finish();
}

base::Digest solana_metadata_prehash(const base::ByteArray<32>& program_id, base::ByteView payload)
{
    return metadata_signing_prehash_v1(base::bytes_of("solana"), program_id, payload);
}

base::Digest ethereum_metadata_prehash(std::uint64_t chain_id, const base::ByteArray<20>& address,
                                       base::ByteView payload)
{
    // The chain id is big-endian, unlike the lengths. Its 8 bytes and the 20 of the address always
    // make 28, so the two need no lengths between them.
    auto context = base::copy(base::big_endian(chain_id));
    base::append(context, address);
    return metadata_signing_prehash_v1(base::bytes_of("ethereum"), context, payload);
}

base::Bytes near_token_metadata_scope(base::ByteView first, base::ByteView second)
{
    // Parts of 4 and 10 bytes give 8 + 4 + 8 + 10 = 30 bytes. The hash then puts the length of
    // these 30 in front once more.
    base::Bytes context;
    for (const auto part : {first, second}) {
        base::append(context, length_of(part));
        base::append(context, part);
    }
    return context;
}

base::Digest near_token_metadata_prehash(base::ByteView first, base::ByteView second, base::ByteView payload)
{
    return token_metadata_prehash("near-token-metadata", first, second, payload);
}

base::Digest solana_token_metadata_prehash(base::ByteView first, base::ByteView second, base::ByteView payload)
{
    // The pair is joined just as for NEAR. Only the scope differs, which keeps a signature for one
    // chain from holding for the same pair and payload on another.
    return token_metadata_prehash("solana-token-metadata", first, second, payload);
}

base::Digest ethereum_token_metadata_prehash(base::ByteView first, base::ByteView second, base::ByteView payload)
{
    return token_metadata_prehash("ethereum-token-metadata", first, second, payload);
}

} // namespace quorvant
