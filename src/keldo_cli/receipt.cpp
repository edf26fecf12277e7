#include "keldo_cli/receipt.h"

#include "base/hex.h"
#include "base/json_record.h"

namespace keldo_cli
{
namespace
{

namespace json = base::json;

constexpr json::Field watch_only_fields[] = {
    json::field<&Receipt::WatchOnly::ur_type>("ur_type"),
    json::field<&Receipt::WatchOnly::cbor_hex>("cbor_hex"),
};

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

} // namespace

constinit const json::Record Receipt::WatchOnly::record{"WatchReceipt", watch_only_fields};
constinit const json::Record Receipt::record{"Receipt", fields};

Receipt::Receipt(const keldo_wire::account_export::AccountExport& account, std::string_view from)
    : source(from),
      scope(account.watch_only ? "watch_only" : "address"),
      chain(account.chain),
      testnet(account.testnet),
      network(testnet ? "testnet" : "mainnet"),
      account_label(account.account_label),
      account_index(account.account_index),
      path(account.path),
      index(account.index),
      value(account.value),
      is_public_key(account.is_public_key),
      public_key_hex(base::hex(account.public_key)),
      key_scheme(account.key_scheme)
{
    if (const auto& body = account.watch_only)
        watch_only = {std::string(body->ur_type.as_str()), base::hex(body->cbor)};
}

} // namespace keldo_cli
