/*
 * Turns a chain, a key scheme, a path and the bytes of a public key into the text by which the
 * account receives. `receiving_identity` finds the chain and scheme in `account_export::kinds` and
 * uses the position found there as an index into `rules`, whose function checks the key and
 * encodes it. Bitcoin then chooses once more in the same way, with the path selecting an entry of
 * `bitcoin_scripts`. Both tables run parallel to tables in `account_export`, so an entry added on
 * one side needs its partner at the same position on the other. No state is kept between calls.
 */
#include "keldo_decode/addresses.h"

#include "base/base58.h"
#include "base/bech32.h"
#include "base/hash.h"
#include "base/hex.h"
#include "keldo_decode/cosmos.h"
#include "keldo_decode/near.h"
#include "keldo_decode/sui.h"
#include "keldo_keys/signature.h"
#include "keldo_wire/account_export/kind.h"
#include "quorvant_ethereum/address.h"

#include <algorithm>
#include <initializer_list>

namespace keldo_decode::addresses
{
namespace
{

namespace account_export = keldo_wire::account_export;
using base::secp256k1::CompressedKey;

// Holds views of the arguments of `receiving_identity`, so it must not outlive that call.
struct Account {
    bool is_testnet;
    std::string_view path;
    base::ByteView public_key;
};

std::string with_version(std::initializer_list<std::uint8_t> version, base::ByteView hash)
{
    base::Bytes payload(version);
    base::append(payload, hash);
    return base::base58check(payload);
}

// Bitcoin. The first step of the path tells the kind of address.

std::string witness_address(const Account& account, std::uint8_t version, base::ByteView program)
{
    auto words = base::to_five_bits(program);
    // The version is a word of its own and must stay out of the regrouping into five bits. A
    // 20-byte hash has 160 bits, which make 32 words, so 33 are encoded.
    words.insert(words.begin(), version);
    // BIP 350 keeps the old checksum for version 0 and requires Bech32m from version 1 on. With
    // the wrong one, wallets reject the address.
    return base::bech32({account.is_testnet ? "tb" : "bc", std::move(words),
                         version == 0 ? base::Bech32Checksum::Bech32 : base::Bech32Checksum::Bech32m});
}

Result<std::string> key_hash_address(const Account& account, const CompressedKey& key)
{
    // The hash covers the 33-byte compressed form. The uncompressed form of the same key would
    // give a different address.
    return with_version({std::uint8_t(account.is_testnet ? 0x6f : 0x00)}, base::hash160(key));
}

Result<std::string> nested_witness_address(const Account& account, const CompressedKey& key)
{
    // A witness program as a script: version 0, then a push of 0x14 = 20 bytes, the key hash. The
    // address holds the hash of these 22 bytes, not the key hash itself.
    base::Bytes script{0x00, 0x14};
    base::append(script, base::hash160(key));
    return with_version({std::uint8_t(account.is_testnet ? 0xc4 : 0x05)}, base::hash160(script));
}

Result<std::string> witness_key_hash_address(const Account& account, const CompressedKey& key)
{
    return witness_address(account, 0, base::hash160(key));
}

// The key tweaked by its own hash, as for every address without a script tree.
Result<std::string> taproot_address(const Account& account, const CompressedKey& key)
{
    auto even = key;
    // BIP 341 knows a key by its x coordinate alone and takes the point with even y. A key that
    // begins with 3 must therefore be switched to 2 before the tweak is added, or the sum would be
    // another point.
    even[0] = 2;
    const auto x = base::ByteView(key).subspan(1);
    const auto tag = base::sha256(base::bytes_of("TapTweak"));
    // The tag's hash goes in twice before the data, which is the tagged hash of BIP 340.
    const auto output = base::secp256k1::add(even, base::sha256({tag, tag, x}));
    if (!output)
        return unsupported_account("invalid secp256k1 public key");
    return witness_address(account, 1, base::ByteView(*output).subspan(1));
}

struct BitcoinScript {
    std::string_view purpose;
    Result<std::string> (*address)(const Account& account, const CompressedKey& key);
};

// `bitcoin` indexes this table with a position in `account_export::bitcoin_purposes`, so the order
// matters.
constexpr BitcoinScript bitcoin_scripts[] = {
    {"44'", key_hash_address},
    {"49'", nested_witness_address},
    {"84'", witness_key_hash_address},
    {"86'", taproot_address},
};
// Compares lengths as well as steps, so a missing, extra or swapped entry stops the build.
static_assert(std::ranges::equal(bitcoin_scripts, account_export::bitcoin_purposes, {}, &BitcoinScript::purpose,
                                 &account_export::BitcoinPurpose::step));

Result<std::string> bitcoin(const Account& account)
{
    const auto key = TRY(secp(account.public_key));
    const auto* purpose = account_export::find_bitcoin_purpose(account.path);
    if (purpose == nullptr)
        return unsupported_account("Unsupported Bitcoin script");
    // The distance from the start of the other table is the index: 2 for a purpose of 84', hence a
    // version 0 witness address.
    return bitcoin_scripts[purpose - account_export::bitcoin_purposes].address(account, key);
}

// The other chains.

Result<std::string> zcash(const Account& account)
{
    const auto key = TRY(secp(account.public_key));
    const auto hash = base::hash160(key);
    // Two version bytes in place of Bitcoin's one make the text begin with t1, or with tm on the
    // testnet.
    return account.is_testnet ? with_version({0x1d, 0x25}, hash) : with_version({0x1c, 0xb8}, hash);
}

Result<base::ByteArray<20>> ethereum_account(const Account& account)
{
    const auto key = TRY(secp(account.public_key));
    // The parsed key is dereferenced without a check, which relies on `secp` having accepted it
    // just before.
    return base::secp256k1::ethereum_address(*base::secp256k1::parse_public_key(key));
}

Result<std::string> ethereum(const Account& account)
{
    return quorvant_ethereum::checksummed(TRY(ethereum_account(account)));
}

Result<std::string> tron(const Account& account)
{
    // The same 20 bytes as the key's Ethereum address, but behind 0x41 and in base58check instead
    // of hex.
    return with_version({0x41}, TRY(ethereum_account(account)));
}

Result<std::string> cosmos(const Account& account)
{
    return cosmos::secp256k1_address("cosmos", TRY(secp(account.public_key)));
}

Result<base::ByteView> ml_dsa65(base::ByteView public_key)
{
    // Only the length is checked, and the result is a view of the caller's bytes, not a copy.
    if (public_key.size() != keldo_keys::ml_dsa_65_key_size)
        return unsupported_account("expected an ML-DSA-65 public key");
    return public_key;
}

Result<std::string> cosmos_ml_dsa65(const Account& account)
{
    return cosmos::ml_dsa65_address("cosmos", TRY(ml_dsa65(account.public_key)));
}

Result<std::string> solana(const Account& account)
{
    // The address is the key itself in base58, with neither a hash nor a checksum.
    return base::base58(TRY(ed25519(account.public_key)));
}

Result<std::string> sui(const Account& account)
{
    return base::prefixed_hex(sui::address(TRY(ed25519(account.public_key))));
}

Result<std::string> sui_p256(const Account& account)
{
    // The lookup needs no null check: this function is reached only through the rule for this same
    // pair, which was found on the way here.
    if (!account_export::find_kind("sui", "secp256r1")->has_path(account.path))
        return unsupported_account("invalid Sui P-256 path");
    return base::prefixed_hex(TRY(sui::address_p256(account.public_key)));
}

// The leading byte keeps key types apart: 0 for Ed25519 and 2 for ML-DSA-65.
std::string near_key(std::uint8_t type, base::ByteView public_key)
{
    base::Bytes key{type};
    base::append(key, public_key);
    return near::public_key_display(key);
}

Result<std::string> near(const Account& account)
{
    return near_key(0, TRY(ed25519(account.public_key)));
}

Result<std::string> near_ml_dsa65(const Account& account)
{
    return near_key(2, TRY(ml_dsa65(account.public_key)));
}

// The chain and the scheme serve only the assertion below. At run time a rule is chosen by
// position alone.
struct Rule {
    std::string_view chain;
    std::string_view key_scheme;
    Result<std::string> (*identity)(const Account& account);
};

// One for each of `account_export::kinds`, in the same order.
constexpr Rule rules[] = {
    {"bitcoin", "secp256k1", bitcoin},
    {"zcash", "secp256k1", zcash},
    {"ethereum", "secp256k1", ethereum},
    {"tron", "secp256k1", tron},
    {"cosmos", "secp256k1", cosmos},
    {"cosmos", "ml-dsa-65-cosmos-sdk-import", cosmos_ml_dsa65},
    {"cosmos", "ml-dsa-65-pqhd", cosmos_ml_dsa65},
    {"near", "ml-dsa-65-pqhd", near_ml_dsa65},
    {"near", "ml-dsa-65-nep649-draft", near_ml_dsa65},
    {"near", "ed25519", near},
    {"solana", "ed25519", solana},
    {"sui", "ed25519", sui},
    {"sui", "secp256r1", sui_p256},
};
// Without this, two swapped rules would still compile, and an account of one chain would be given
// the address format of another.
static_assert(std::ranges::equal(rules, account_export::kinds, [](const Rule& rule, const auto& kind) {
    return rule.chain == kind.chain && rule.key_scheme == kind.key_scheme;
}));

} // namespace

Result<CompressedKey> secp(base::ByteView public_key)
{
    // Tested before the key is parsed, so that a key of the wrong length and 33 bytes that are no
    // valid key get different messages.
    if (public_key.size() != 33)
        return unsupported_account("expected a compressed secp256k1 public key");
    const auto key = base::secp256k1::compress(public_key);
    if (!key)
        return unsupported_account("invalid secp256k1 public key");
    return *key;
}

Result<base::ByteArray<32>> ed25519(base::ByteView public_key)
{
    const auto key = base::exact<32>(public_key);
    if (!key)
        return unsupported_account("expected a 32-byte Ed25519 public key");
    return *key;
}

Result<std::string> receiving_identity(std::string_view chain, bool is_testnet, std::string_view key_scheme,
                                       std::string_view path, base::ByteView public_key)
{
    const auto* kind = account_export::find_kind(chain, key_scheme);
    // A testnet account of a kind without a testnet is refused here, because most of the functions
    // in `rules` don't look at `is_testnet` and would return the mainnet text.
    if (kind == nullptr || (is_testnet && !kind->has_testnet))
        return unsupported_account("Unsupported receiving identity");
    return rules[kind - account_export::kinds].identity({is_testnet, path, public_key});
}

} // namespace keldo_decode::addresses
