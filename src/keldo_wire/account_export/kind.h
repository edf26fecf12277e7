#pragma once

#include "base/bytes.h"
#include "keldo_wire/qr.h"
#include "keldo_wire/urtypes/account.h"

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
    bool has_testnet = false;

    bool has_address_index() const { return path.ends_with('I'); }
    bool is_key(base::ByteView bytes) const;
    std::string path_of(std::string_view purpose, bool testnet, std::uint32_t account, std::uint32_t address) const;

    // Whether a path is that of some account on the main network.
    bool has_path(std::string_view path) const;

private:
    std::string fill(std::string_view purpose, std::uint32_t coin_type, std::string_view account,
                     std::string_view address) const;
};

inline constexpr AccountKind kinds[] = {
    {"bitcoin", "secp256k1", KeyForm::Secp256k1, false, 0, "m/P/C'/A'/0/I", qr::UrType::CryptoAccount, true},
    {"zcash", "secp256k1", KeyForm::Secp256k1, false, 133, "m/44'/C'/A'/0/I", qr::UrType::ZcashAccounts, true},
    {"ethereum", "secp256k1", KeyForm::Secp256k1, false, 60, "m/44'/C'/0'/0/A", qr::UrType::CryptoHdKey},
    {"tron", "secp256k1", KeyForm::Secp256k1, false, 195, "m/44'/C'/0'/0/A", qr::UrType::CryptoHdKey},
    {"cosmos", "secp256k1", KeyForm::Secp256k1, false, 118, "m/44'/C'/0'/0/A", qr::UrType::CryptoHdKey},
    {"cosmos", "ml-dsa-65-cosmos-sdk-import", KeyForm::MlDsa65, false, 118, "m/44'/C'/0'/0/A",
     qr::UrType::KeldoPqPublicKey},
    {"cosmos", "ml-dsa-65-pqhd", KeyForm::MlDsa65, false, 118, "m/83696968'/505153'/C'/201'/A'/0'",
     qr::UrType::KeldoPqPublicKey},
    {"near", "ml-dsa-65-pqhd", KeyForm::MlDsa65, true, 397, "m/83696968'/505153'/C'/201'/A'/0'",
     qr::UrType::KeldoPqPublicKey},
    {"near", "ml-dsa-65-nep649-draft", KeyForm::MlDsa65, true, 397, "m/44'/C'/A'", qr::UrType::KeldoPqPublicKey},
    {"near", "ed25519", KeyForm::Ed25519, true, 397, "m/44'/C'/A'", qr::UrType::CryptoHdKey},
    {"solana", "ed25519", KeyForm::Ed25519, false, 501, "m/44'/C'/A'/0'", qr::UrType::CryptoHdKey},
    {"sui", "ed25519", KeyForm::Ed25519, false, 784, "m/44'/C'/A'/0'/0'", qr::UrType::CryptoHdKey},
    {"sui", "secp256r1", KeyForm::P256, false, 784, "m/74'/C'/A'/0/0", std::nullopt},
};

// The first step of a Bitcoin path, which tells the kind of its addresses.
struct BitcoinPurpose {
    std::string_view step;
    std::optional<urtypes::ScriptKind> watch_only; // the kind of script in a watch-only record, if there can be one
};

inline constexpr BitcoinPurpose bitcoin_purposes[] = {
    {"44'", urtypes::ScriptKind::PublicKeyHash},
    {"49'", std::nullopt},
    {"84'", urtypes::ScriptKind::WitnessPublicKeyHash},
    {"86'", urtypes::ScriptKind::Taproot},
};
const BitcoinPurpose* find_bitcoin_purpose(std::string_view path);

// Nothing when the chain has no such scheme.
const AccountKind* find_kind(std::string_view chain, std::string_view key_scheme);

} // namespace keldo_wire::account_export
