/*
 * Maps a chain and key scheme to a row of the header's table, and uses that row to check public
 * keys and to write or recognise derivation paths. Both lookups return pointers into constexpr
 * tables, so a result needs no freeing and null means no match. Building a path and testing one go
 * through the same template filler, which keeps the two in agreement.
 */
#include "keldo_wire/account_export/kind.h"

#include "base/secp256k1.h"
#include "keldo_keys/p256_derive.h"
#include "keldo_keys/path_form.h"
#include "keldo_keys/signature.h"

#include <algorithm>

#include <fmt/format.h>

namespace keldo_wire::account_export
{
namespace
{

constexpr std::uint32_t test_coin = 1; // the coin type of every chain's test network

} // namespace

const AccountKind* find_kind(std::string_view chain, std::string_view key_scheme)
{
    const auto kind = std::ranges::find_if(
        kinds, [&](const auto& known) { return known.chain == chain && known.key_scheme == key_scheme; });
    return kind == std::end(kinds) ? nullptr : kind;
}

const BitcoinPurpose* find_bitcoin_purpose(std::string_view path)
{
    // For "m/84'/0'/0'/0/5" the steps begin after the first slash, and the text up to the next
    // one, "84'", is what the table is searched for.
    const auto slash = path.find('/');
    const auto steps = slash == path.npos ? "" : path.substr(slash + 1);
    const auto purpose = std::ranges::find(bitcoin_purposes, steps.substr(0, steps.find('/')), &BitcoinPurpose::step);
    return purpose == std::end(bitcoin_purposes) ? nullptr : purpose;
}

bool AccountKind::is_key(base::ByteView bytes) const
{
    using enum KeyForm;
    switch (key) {
    case Secp256k1:
        return bytes.size() == 33 && base::secp256k1::compress(bytes);
    case P256:
        return keldo_keys::p256_derive::parse_p256_public_key(bytes).has_value();
    case Ed25519:
        return bytes.size() == 32;
    case MlDsa65:
        return bytes.size() == keldo_keys::ml_dsa_65_key_size;
    }
    return false;
}

std::string AccountKind::path_of(std::string_view purpose, bool testnet, std::uint32_t account,
                                 std::uint32_t address) const
{
    // Letters that a template lacks are ignored: Ethereum's has no I, so account 3 gives
    // "m/44'/60'/0'/0/3" whatever the address index.
    return fill(purpose, testnet ? test_coin : coin, fmt::to_string(account), fmt::to_string(address));
}

bool AccountKind::has_path(std::string_view text) const
{
    // The purpose brings its own quote because P stands bare in the template, while C and A are
    // followed by one. Bitcoin's form becomes "m/#'/0'/#'/0/#".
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
