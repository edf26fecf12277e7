#include "keldo_cli/native_host/accounts.h"

#include "base/hash.h"
#include "base/hex.h"
#include "keldo_cli/account_sync.h"
#include "keldo_cli/native_host/signing.h"

#include <nlohmann/json.hpp>

namespace keldo_cli::native_host
{
namespace
{

base::Digest key_id(const AccountExport& account)
{
    constexpr base::ByteArray<1> end = {};
    return base::sha256({base::bytes_of(account.chain), end, base::bytes_of(account.path), end, account.public_key});
}

} // namespace

Outcome<base::json::Value> public_account(const AccountExport& account)
{
    TRY(signing::validate_account(account));
    auto shown = account_sync::describe(base::hex(key_id(account)), account);
    // A watch-only export holds the label a second time, and both have to be the same, so that export stays as it is.
    if (account.watch_only)
        shown["accountExportHex"] = base::hex(account.to_cbor());
    shown["scope"] = account.watch_only ? "watch_only" : "address";
    return shown;
}

base::json::Value sync_browser_account(const AccountExport& account)
{
    auto shown = public_account(account);
    if (!shown)
        return nullptr;
    (*shown)["id"] = "sync:" + base::hex(account.address_id());
    return *std::move(shown);
}

} // namespace keldo_cli::native_host
