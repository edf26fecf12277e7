/*
 * Proves that the watch-only record inside an account export speaks of the same account as the
 * export around it. The size and type of the record are settled first, then one checker for that
 * type decodes it and compares names, origin, network and keys. Bitcoin and Zcash records hold an
 * account-level key, so their checkers derive the receiving key and compare that; the others hold
 * the exported key itself. The first disagreement ends the check with a refusal.
 */
#include "keldo_wire/account_export/watch_only.h"

#include "base/bip32.h"
#include "keldo_wire/urtypes/account.h"
#include "keldo_wire/urtypes/post_quantum.h"
#include "keldo_wire/urtypes/zcash.h"
#include "keldo_wire/zcash/viewing_key.h"

namespace keldo_wire::account_export
{
namespace
{

using base::bip32::ExtendedKey;

constexpr std::size_t max_body = 16'384;
constexpr std::size_t seed_fingerprint_size = 32;

// Takes the two last steps of a path, "/0/index", from the account's key. Neither step is
// hardened, which is why the public key and chain code are enough. Nothing comes back if either
// derivation fails.
std::optional<base::secp256k1::CompressedKey> receiving_key(const ExtendedKey& account, std::uint32_t index)
{
    const auto external = base::bip32::child(account, 0);
    const auto address = external ? base::bip32::child(*external, index) : std::nullopt;
    return address ? std::optional(address->key) : std::nullopt;
}

Result<void> check_name(const std::optional<std::string>& name, const AccountExport& account)
{
    // A record may leave out its name, but a name that is there must equal the export's label
    // exactly.
    if (name && *name != account.account_label)
        return refuse(Kind::Cbor, "watch-only account label mismatch");
    return {};
}

Result<void> check_origin(const urtypes::HdKey& key, std::string_view path, const AccountExport& account,
                          const AccountKind& kind)
{
    TRY(check_name(key.name, account));
    if (key.origin.to_string() != path)
        return refuse(Kind::Cbor, "watch-only origin mismatch");
    // A record without use info is compared as a default CoinInfo, not waved through. The coin
    // type must be the chain's own even on a test network: a Bitcoin testnet account has 1 as the
    // coin in its path but 0 here, and only the network field tells the two apart.
    const auto use = key.use_info.value_or(urtypes::CoinInfo{});
    if (use.coin_type != kind.coin || use.network != (account.testnet ? 1 : 0))
        return refuse(Kind::Cbor, "watch-only coin or network mismatch");
    return {};
}

// Checks the watch-only record of an account that has one address.
Result<void> check_hd_key(const AccountExport& account, const AccountKind& kind)
{
    const auto key = TRY(urtypes::HdKey::from_cbor(account.watch_only->cbor));
    TRY(check_origin(key, account.path, account, kind));
    // The record's origin is the full path of the account, so its key must be the exported key
    // with nothing left to derive. A chain code is refused for Ed25519, whose usual derivation has
    // hardened children only, and required for the other key forms.
    const bool same_key = key.key_data == account.public_key;
    if (kind.key == KeyForm::Ed25519 && (!same_key || key.chain_code))
        return refuse(Kind::Cbor, "ed25519 watch-only key mismatch");
    if (kind.key != KeyForm::Ed25519 && (!same_key || !key.chain_code))
        return refuse(Kind::Cbor, "fixed watch-only key mismatch");
    return {};
}

Result<void> check_bitcoin(const AccountExport& account, const AccountKind& kind)
{
    const auto body = TRY(urtypes::CryptoAccount::from_cbor(account.watch_only->cbor));
    if (body.descriptors.size() != 1)
        return refuse(Kind::Cbor, "expected one selected descriptor");
    const auto& [script, key] = body.descriptors.front();
    // The path's first step must be one of the listed purposes, since the result is used at once.
    // Purpose 49' is listed without a script kind, so its records are refused below.
    const auto expected = find_bitcoin_purpose(account.path)->watch_only;
    if (!expected)
        return refuse(Kind::Cbor, "unsupported watch-only bitcoin script");
    if (script != *expected || key.origin.source_fingerprint != body.master_fingerprint)
        return refuse(Kind::Cbor, "bitcoin watch-only descriptor mismatch");

    // Cuts the change and address steps off, as the descriptor's key sits at the account level. In
    // "m/84'/0'/2'/0/7" the inner search finds the slash before 7, the outer one the slash before
    // 0, and "m/84'/0'/2'" remains.
    const std::string_view path = account.path;
    const auto chain = path.rfind('/', path.rfind('/') - 1);
    TRY(check_origin(key, path.substr(0, chain), account, kind));
    if (!key.chain_code)
        return refuse(Kind::Cbor, "missing watch-only chain code");
    const auto account_key = base::secp256k1::compress(key.key_data);
    if (!account_key)
        return refuse(Kind::Cbor, "invalid watch-only public key");
    // Ties the account key to the export: its child at the export's address index must be the very
    // public key that the export names.
    const auto derived = receiving_key({*account_key, *key.chain_code}, account.index);
    if (!derived)
        return refuse(Kind::Cbor, "receiving public derivation");
    if (!base::equal(*derived, account.public_key))
        return refuse(Kind::Cbor, "watch-only receiving public key mismatch");
    return {};
}

Result<void> check_zcash(const AccountExport& account)
{
    const auto body = TRY(urtypes::ZcashAccounts::from_cbor(account.watch_only->cbor));
    if (body.accounts.size() != 1)
        return refuse(Kind::Cbor, "expected one selected zcash account");
    const auto& [text, account_index, name] = body.accounts.front();
    if (body.seed_fingerprint.size() != seed_fingerprint_size || account_index != account.account_index)
        return refuse(Kind::Cbor, "zcash watch-only account mismatch");
    TRY(check_name(name, account));

    // Parsing is told the network, so a viewing key for the other one is refused here.
    const auto key = zcash::ViewingKey::parse(text, account.testnet ? zcash::Network::Test : zcash::Network::Main);
    if (!key)
        return refuse(Kind::Cbor, "invalid zcash viewing key or network");
    if (!key->sapling || !key->orchard)
        return refuse(Kind::Cbor, "incomplete zcash viewing key");
    if (!key->transparent)
        return refuse(Kind::Cbor, "missing transparent viewing key");
    // The transparent part is the one that can be compared with the export's public key, by
    // deriving the receiving key at the address index.
    const auto derived = receiving_key(*key->transparent, account.index);
    if (!derived)
        return refuse(Kind::Cbor, "zcash public derivation");
    if (!base::equal(*derived, account.public_key))
        return refuse(Kind::Cbor, "zcash receiving public key mismatch");
    return {};
}

Result<void> check_post_quantum(const AccountExport& account)
{
    const auto key = TRY(urtypes::PqPublicKey::from_cbor(account.watch_only->cbor));
    if (key.public_key != account.public_key || key.path.to_string() != account.path)
        return refuse(Kind::Cbor, "PQ public key or origin mismatch");
    return check_name(key.name, account);
}

} // namespace

Result<void> check_watch_only(const AccountExport& account, const AccountKind& kind)
{
    // The limit comes before any decoding, so an oversized body costs no parsing.
    const auto& [type, body] = *account.watch_only;
    if (body.size() > max_body)
        return refuse(Kind::TooLarge, "watch-only export");
    // A kind without a watch-only type equals no type at all, so each record for it is refused, as
    // for Sui with secp256r1.
    if (type != kind.watch_only)
        return refuse(Kind::Cbor, "inappropriate watch-only export type");
    switch (type) {
    case qr::UrType::CryptoAccount:
        return check_bitcoin(account, kind);
    case qr::UrType::ZcashAccounts:
        return check_zcash(account);
    case qr::UrType::CryptoHdKey:
        return check_hd_key(account, kind);
    // The type equals the kind's by now, and the table of kinds leaves only the post-quantum
    // record for this branch.
    default:
        return check_post_quantum(account);
    }
}

} // namespace keldo_wire::account_export
