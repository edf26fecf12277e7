/*
 * Converts an exported account to a receipt with plain strings and numbers, and back again. The
 * constructor turns the scope into a word and byte strings into hex, while `account()` checks the
 * receipt's own words first and then reverses each step. Both directions share `copy_common` for
 * the fields that need no conversion. The two tables tie members to their JSON keys, and the
 * `record` constants hand those tables to the JSON code.
 */
#include "keldo_cli/receipt.h"

#include "base/hex.h"
#include "base/json_record.h"

namespace keldo_cli
{
namespace
{

namespace json = base::json;
using keldo_wire::account_export::AccountExport;
using keldo_wire::account_export::ExportScope;

constexpr json::Field watch_only_fields[] = {
    json::field<&Receipt::WatchOnly::ur_type>("ur_type"),
    json::field<&Receipt::WatchOnly::cbor_hex>("cbor_hex"),
};

// Keys are written out apart from the members, so renaming a member leaves the JSON as it is,
// while changing a string here changes what other programs read.
constexpr json::Field fields[] = {
    json::field<&Receipt::version>("version"),
    json::field<&Receipt::source>("source"),
    json::field<&Receipt::scope>("scope"),
    json::field<&Receipt::chain>("chain"),
    json::field<&Receipt::testnet>("testnet"),
    json::field<&Receipt::network>("network"),
    json::field<&Receipt::account_label>("account_label"),
    json::field<&Receipt::account_index>("account_index"),
    json::field<&Receipt::path>("path"),
    json::field<&Receipt::index>("index"),
    json::field<&Receipt::value>("value"),
    json::field<&Receipt::is_public_key>("is_public_key"),
    json::field<&Receipt::public_key_hex>("public_key_hex"),
    json::field<&Receipt::key_scheme>("key_scheme"),
    json::field<&Receipt::watch_only>("watch_only"),
};

// What an account and its receipt have in common, in either direction.
template<class From, class To>
void copy_common(const From& from, To& to)
{
    // The same assignments compile for both directions, so a field belongs here only if both types
    // have it under one name and each form can be assigned to the other. Scope, public key and
    // watch-only data differ in form, and the callers convert them.
    to.chain = from.chain;
    to.testnet = from.testnet;
    to.account_label = from.account_label;
    to.account_index = from.account_index;
    to.path = from.path;
    to.index = from.index;
    to.value = from.value;
    to.is_public_key = from.is_public_key;
    to.key_scheme = from.key_scheme;
}

// Bad digits give the caller's words, so that the message names the field at fault.
Outcome<base::Bytes> unhex(std::string_view digits, std::string_view refusal)
{
    auto bytes = base::unhex(digits);
    if (!bytes)
        return refuse(refusal);
    return *std::move(bytes);
}

} // namespace

// `constinit` makes the compiler reject a record that would need initialising at run time, so both
// can be used from other static initialisers.
constinit const json::Record Receipt::WatchOnly::record{"WatchReceipt", watch_only_fields};
constinit const json::Record Receipt::record{"Receipt", fields};

// `version` keeps its default of 1, the one value that `account()` accepts. The label in `from` is
// stored unchecked, and `account()` later refuses any but its two known sources.
Receipt::Receipt(const AccountExport& account, std::string_view from)
    : source(from),
      scope(account.scope == ExportScope::Address ? "address" : "watch_only"),
      network(account.testnet ? "testnet" : "mainnet"),
      public_key_hex(base::hex(account.public_key))
{
    copy_common(account, *this);
    if (const auto& body = account.watch_only)
        watch_only = {std::string(body->ur_type.as_str()), base::hex(body->cbor)};
}

Outcome<AccountExport> Receipt::account() const
{
    if (version != 1)
        return refuse("unsupported account receipt version");
    if (source != "bluetooth_paired" && source != "qr_unauthenticated")
        return refuse("unknown receipt source");
    // `network` repeats `testnet` in words. A receipt with `testnet` true and "mainnet"
    // contradicts itself and is refused.
    if (network != (testnet ? "testnet" : "mainnet"))
        return refuse("receipt network mismatch");
    // This has to come before the conversion below, which would take every word other than
    // "address" for watch-only.
    if (scope != "address" && scope != "watch_only")
        return refuse("unknown disclosure scope");

    AccountExport account;
    account.scope = scope == "address" ? ExportScope::Address : ExportScope::WatchOnly;
    if (watch_only) {
        const auto type = TRY(keldo_wire::qr::UrType::from_str(watch_only->ur_type));
        account.watch_only = {type, TRY(unhex(watch_only->cbor_hex, "invalid watch-only hex"))};
    }
    account.public_key = TRY(unhex(public_key_hex, "invalid public-key hex"));
    copy_common(*this, account);
    return account;
}

} // namespace keldo_cli
