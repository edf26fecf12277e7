#pragma once

#include "base/descriptor.h"
#include "base/json.h"
#include "keldo_cli/folder.h"
#include "keldo_cli/home.h"
#include "keldo_wire/account_sync.h"

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <variant>

// The accounts that phones have shared with this desktop, one receiving address each: the command line and the browser
// use the same catalog.
namespace keldo_cli::account_sync
{

using keldo_wire::account_export::AccountExport;
using keldo_wire::account_sync::PublicAccountMetadata;
using keldo_wire::account_sync::SharedAddressSync;

// How an account got here. Nothing proves whose codes were scanned.
struct Qr {
    bool operator==(const Qr&) const = default;
    static const base::json::Record record;
};
struct Bluetooth {
    std::string peer_fingerprint; // of the paired phone, 64 hex digits

    bool operator==(const Bluetooth&) const = default;
    static const base::json::Record record;
};
using ImportSource = std::variant<Qr, Bluetooth>;

struct StoredAccount {
    std::string export_hex;
    ImportSource source;
    std::optional<std::string> phone_display_name;
    std::optional<std::string> vault_label;
    std::optional<std::string> vault_group;
    std::optional<std::string> display_name_override; // the user's own name for it on this desktop

    static const base::json::Record record;
};

struct Catalog {
    std::uint32_t version = 2;
    std::uint64_t revision = 0;                    // counts the changes
    std::map<std::string, StoredAccount> accounts; // by their address identifiers

    static const base::json::Record record;
};

struct MergeReceipt {
    std::string status = "complete";
    std::uint64_t revision = 0;
    std::size_t received = 0;
    std::size_t added = 0;
    std::size_t updated = 0;
    std::size_t unchanged = 0;
    std::size_t total = 0;

    std::string to_json() const;
    static const base::json::Record record;
};

// The address at which an account receives, worked out from its public key; for NEAR the key itself.
Outcome<std::string> receiving_address(const AccountExport& account);

// Whether the address that an account names is the one that its key yields.
Outcome<void> verify_receiving(const AccountExport& account);

// An account as the browser gets it, from the catalog or directly from a phone. Its label can be shown.
base::json::Value describe(std::string_view id, const AccountExport& account);

class AccountStore
{
public:
    explicit AccountStore(const Home& home);

    // Whether the catalog can be read and written. Ask it before a phone's owner has approved anything.
    Outcome<void> check() const;

    // All of it or nothing. What a paired phone has told is never changed by codes, which anybody can show.
    Outcome<MergeReceipt> merge_shared(const SharedAddressSync& sync, const ImportSource& source) const;

    // A page of the catalog as the browser takes it. The function gives the browser's own form of an account, or null.
    using BrowserForm = std::function<base::json::Value(const AccountExport& account)>;
    Outcome<base::json::Value> list(std::size_t offset, std::size_t limit, const BrowserForm& browser_form) const;

    // Without a name, the account is shown under the phone's name for it again.
    Outcome<void> set_display_name(std::string_view id, std::optional<std::string_view> name) const;

    Outcome<AccountExport> public_export(std::string_view id) const;

private:
    Outcome<base::Descriptor> lock(std::chrono::milliseconds patience = {}) const;
    Outcome<Catalog> load() const;
    Outcome<void> save(Catalog& catalog) const;

    Folder folder_;
};

} // namespace keldo_cli::account_sync
