#include "keldo_wire/account_export/kind.h"

#include "base/secp256k1.h"
#include "keldo_keys/p256_derive.h"
#include "keldo_keys/path_form.h"

#include <algorithm>

#include <fmt/format.h>

namespace keldo_wire::account_export
{
namespace
{

using qr::UrType;
using enum KeyForm;

constexpr std::uint32_t test_coin = 1; // of every chain's test network

constexpr AccountKind kinds[] = {
    {"bitcoin", "secp256k1", Secp256k1, false, 0, "m/P/C'/A'/0/I", UrType::CryptoAccount},
    {"zcash", "secp256k1", Secp256k1, false, 133, "m/44'/C'/A'/0/I", UrType::ZcashAccounts},
    {"ethereum", "secp256k1", Secp256k1, false, 60, "m/44'/C'/0'/0/A", UrType::CryptoHdKey},
    {"tron", "secp256k1", Secp256k1, false, 195, "m/44'/C'/0'/0/A", UrType::CryptoHdKey},
    {"cosmos", "secp256k1", Secp256k1, false, 118, "m/44'/C'/0'/0/A", UrType::CryptoHdKey},
    {"cosmos", "ml-dsa-65-cosmos-sdk-import", MlDsa65, false, 118, "m/44'/C'/0'/0/A", UrType::KeldoPqPublicKey},
    {"cosmos", "ml-dsa-65-pqhd", MlDsa65, false, 118, "m/83696968'/505153'/C'/201'/A'/0'", UrType::KeldoPqPublicKey},
    {"near", "ml-dsa-65-pqhd", MlDsa65, true, 397, "m/83696968'/505153'/C'/201'/A'/0'", UrType::KeldoPqPublicKey},
    {"near", "ml-dsa-65-nep649-draft", MlDsa65, true, 397, "m/44'/C'/A'", UrType::KeldoPqPublicKey},
    {"near", "ed25519", Ed25519, true, 397, "m/44'/C'/A'", UrType::CryptoHdKey},
    {"solana", "ed25519", Ed25519, false, 501, "m/44'/C'/A'/0'", UrType::CryptoHdKey},
    {"sui", "ed25519", Ed25519, false, 784, "m/44'/C'/A'/0'/0'", UrType::CryptoHdKey},
    {"sui", "secp256r1", P256, false, 784, "m/74'/C'/A'/0/0", std::nullopt},
};

} // namespace

const AccountKind* find_kind(std::string_view chain, std::string_view key_scheme)
{
    const auto kind = std::ranges::find_if(
        kinds, [&](const auto& known) { return known.chain == chain && known.key_scheme == key_scheme; });
    return kind == std::end(kinds) ? nullptr : kind;
}

bool AccountKind::is_key(base::ByteView bytes) const
{
    switch (key) {
    case Secp256k1:
        return bytes.size() == 33 && base::secp256k1::compress(bytes);
    case P256:
        return keldo_keys::p256_derive::parse_p256_public_key(bytes).has_value();
    case Ed25519:
        return bytes.size() == 32;
    case MlDsa65:
        return bytes.size() == 1952;
    }
    return false;
}

std::string AccountKind::path_of(std::string_view purpose, bool testnet, std::uint32_t account,
                                 std::uint32_t address) const
{
    return fill(purpose, testnet ? test_coin : coin, fmt::to_string(account), fmt::to_string(address));
}

bool AccountKind::has_path(std::string_view text) const
{
    return keldo_keys::has_form(text, fill("#'", coin, "#", "#"));
}

std::string AccountKind::fill(std::string_view purpose, std::uint32_t coin_type, std::string_view account,
                              std::string_view address) const
{
    std::string out;
    for (const char c : path) {
        if (c == 'P')
            out += purpose;
        else if (c == 'C')
            out += fmt::to_string(coin_type);
        else if (c == 'A')
            out += account;
        else if (c == 'I')
            out += address;
        else
            out += c;
    }
    return out;
}

} // namespace keldo_wire::account_export
