/*
 * Keeps the shared accounts in one JSON file and lets callers merge, page through, rename and
 * export them. The operations on the store take the lock, load the whole catalog and work on that
 * copy in memory; those that change something save it under a higher revision, so a failure before
 * the save leaves the file as it was. Loading decodes each entry and works out its address from
 * its public key again, and one bad entry fails the whole load. The catalog's keys are the hex
 * form of an export's address identifier, which is how a later sync finds an account again.
 */
#include "keldo_cli/account_sync.h"

#include "base/hex.h"
#include "base/json_record.h"
#include "base/text.h"
#include "keldo_cli/text.h"
#include "keldo_decode/addresses.h"

#include <limits>

#include <fmt/format.h>

namespace keldo_cli::account_sync
{

namespace json = base::json;

namespace
{

// `save` holds to this bound as `load` does, so a catalog isn't written that would be too large to
// read back.
constexpr std::size_t max_file = 32 << 20;
constexpr std::size_t max_accounts = 4096;
// Counted in hex digits, so the CBOR behind it has at most 32 KiB.
constexpr std::size_t max_export_hex = 64 << 10;
// Bounds the serialized entries of one page together; 512 KiB is half of `browser::max_message`.
constexpr std::size_t max_page = 512 << 10;

// Another process may hold the catalog for a moment. Accounts that the phone's owner has already approved wait much
// longer for it than the check that comes before anybody is asked.
constexpr std::chrono::seconds check_patience{5};
constexpr std::chrono::seconds merge_patience{90};

constexpr FolderRules rules = {
    .denied = writable_by_others,
    .link = "catalog home must be a directory",
    .no_directory = "catalog home must be a directory",
    .directory_mode = "{path} has mode {mode:03o}; it must not be writable by group or others (chmod 700)",
    .file_link = "catalog state must be a regular file",
    .no_file = "catalog state must be a regular file",
    .file_mode = "{path} has mode {mode:03o}; it must not be accessible to group or others (chmod 600)",
    .too_large = "address catalog exceeds size bound",
};

constexpr json::Field bluetooth_fields[] = {
    json::field<&Bluetooth::peer_fingerprint>("peer_fingerprint"),
};

// The strings are the keys in `accounts.json`, so a changed one no longer matches the catalogs
// already on disk.
constexpr json::Field stored_account_fields[] = {
    json::field<&StoredAccount::export_hex>("export_hex"),
    json::field<&StoredAccount::source>("source"),
    json::field<&StoredAccount::phone_display_name>("phone_display_name"),
    json::field<&StoredAccount::vault_label>("vault_label"),
    json::field<&StoredAccount::vault_group>("vault_group"),
    json::field<&StoredAccount::display_name_override>("display_name_override"),
};

constexpr json::Field catalog_fields[] = {
    json::field<&Catalog::version>("version"),
    json::field<&Catalog::revision>("revision"),
    json::field<&Catalog::accounts>("accounts"),
};

constexpr json::Field receipt_fields[] = {
    json::field<&MergeReceipt::status>("status"),     json::field<&MergeReceipt::revision>("revision"),
    json::field<&MergeReceipt::received>("received"), json::field<&MergeReceipt::added>("added"),
    json::field<&MergeReceipt::updated>("updated"),   json::field<&MergeReceipt::unchanged>("unchanged"),
    json::field<&MergeReceipt::total>("total"),
};

// The display name override stays out: it is the user's own, so a sync neither compares nor
// replaces it.
PublicAccountMetadata metadata_of(const StoredAccount& account)
{
    return {account.phone_display_name, account.vault_label, account.vault_group};
}

void set_metadata(StoredAccount& account, const PublicAccountMetadata& metadata)
{
    account.phone_display_name = metadata.display_name;
    account.vault_label = metadata.vault_label;
    account.vault_group = metadata.vault_group;
}

// A QR source has nothing to check. The fingerprint must be in lowercase because sources are
// compared as text, where another spelling would count as another phone.
Outcome<void> check_source(const ImportSource& source)
{
    const auto* const phone = std::get_if<Bluetooth>(&source);
    if (phone != nullptr && (phone->peer_fingerprint.size() != 64 || !base::is_lowercase_hex(phone->peer_fingerprint)))
        return refuse("invalid paired peer fingerprint");
    return {};
}

// Reads and checks one entry.
Outcome<AccountExport> decode(const StoredAccount& stored)
{
    // The source, the names and the length are checked before the hex text is turned into bytes
    // and parsed.
    TRY(check_source(stored.source));
    TRY(metadata_of(stored).validate());
    if (stored.display_name_override)
        TRY(keldo_wire::account_sync::validate_display_name(*stored.display_name_override));
    if (stored.export_hex.size() > max_export_hex)
        return refuse("stored account exceeds bound");
    const auto body = base::unhex(stored.export_hex);
    if (!body)
        return refuse("invalid saved account encoding");
    auto account = TRY(AccountExport::from_cbor(*body));
    // The catalog holds single receiving addresses. An export that tells more is refused even if
    // it is otherwise valid, and `page_entry` relies on that when it writes the scope as a
    // constant.
    if (account.scope != keldo_wire::account_export::ExportScope::Address || account.watch_only)
        return refuse("sync catalog contains broader disclosure");
    TRY(during("saved address catalog entry", verify_receiving(account)));
    return account;
}

std::string id_of(const AccountExport& account)
{
    return base::hex(account.address_id());
}

// In the first version of the file, the accounts' keys mean nothing, so the accounts get new ones.
Outcome<void> migrate(Catalog& catalog)
{
    // The new map is built beside the old one, and two old entries that turn out to be the same
    // account make the migration fail instead of one silently replacing the other. This changes
    // memory alone; the file stays in its first version until something is saved.
    std::map<std::string, StoredAccount> accounts;
    for (auto& [key, stored] : catalog.accounts) {
        auto id = id_of(TRY(decode(stored)));
        if (!accounts.emplace(std::move(id), std::move(stored)).second)
            return refuse("duplicate saved account identity");
    }
    catalog.accounts = std::move(accounts);
    catalog.version = 2;
    return {};
}

// An account with a label that can be shown.
AccountExport neutral(AccountExport account)
{
    account.account_label = text::neutralize_label(account.account_label);
    return account;
}

// The key must be the one that the entry's own export yields. Otherwise an ID that a user picks
// could lead to another account's address.
Outcome<void> check_entry(const std::string& id, StoredAccount& stored)
{
    const auto account = TRY(decode(stored));
    if (id_of(account) != id)
        return refuse("saved account identity mismatch");
    // The cleaned export replaces the stored one in memory and reaches the file with the next
    // save. `merge_shared` cleans incoming labels in the same way, so that the two hex texts can
    // be compared directly.
    const auto shown = neutral(account);
    if (shown.account_label != account.account_label)
        stored.export_hex = base::hex(shown.to_cbor());
    return {};
}

// One account of a sync, with the phone's names for it if the sync tells them.
struct Incoming {
    std::string export_hex;
    // Null when the sync carries no names. This and `source` point into the arguments of
    // `merge_shared`, so an Incoming must not outlive that call.
    const PublicAccountMetadata* metadata = nullptr;
    const ImportSource& source;

    // Between different kinds of source, Bluetooth replaces QR and not the reverse: a scanned code
    // for an account that a phone has sent changes nothing, even if its export differs. Within one
    // kind, the export and the names decide; another fingerprint alone is no change.
    bool changes(const StoredAccount& stored) const
    {
        if (source.index() != stored.source.index())
            return std::holds_alternative<Bluetooth>(source);
        return export_hex != stored.export_hex || (metadata != nullptr && *metadata != metadata_of(stored));
    }

    void write_to(StoredAccount& stored) const
    {
        // Names in the sync replace the stored ones. Without any, the stored names stay if the
        // source is the same, and are cleared if it is another, because they were the former
        // source's words.
        if (metadata != nullptr)
            set_metadata(stored, *metadata);
        else if (stored.source != source)
            set_metadata(stored, {});
        stored.export_hex = export_hex;
        stored.source = source;
    }
};

json::Value page_entry(const std::string& id, const StoredAccount& stored, const AccountExport& account,
                       const AccountStore::BrowserForm& browser_form)
{
    const auto* const phone = std::get_if<Bluetooth>(&stored.source);
    const auto optional = [](const std::optional<std::string>& text) { return json::write(text); };
    auto entry = describe(id, account);
    // The first name present wins: the user's own, then the phone's, then the account's label.
    // With an override "Savings" and a phone name "Main", the browser shows "Savings", and "Main"
    // once the override is removed.
    entry.update({
        {"displayName",
         stored.display_name_override.value_or(stored.phone_display_name.value_or(account.account_label))},
        {"phoneDisplayName", optional(stored.phone_display_name)},
        {"displayNameOverride", optional(stored.display_name_override)},
        {"vaultLabel", optional(stored.vault_label)},
        {"vaultGroup", optional(stored.vault_group)},
        {"scope", "address"},
        {"source", phone != nullptr ? "bluetooth_paired" : "qr_unauthenticated"},
        {"peerFingerprint", phone != nullptr ? json::Value(phone->peer_fingerprint) : json::Value()},
        {"browserAccount", browser_form(account)},
    });
    return entry;
}

} // namespace

const json::Record Qr::record{"Qr", {}, true};
const json::Record Bluetooth::record{"Bluetooth", bluetooth_fields};
const json::Record StoredAccount::record{"StoredAccount", stored_account_fields};
const json::Record Catalog::record{"Catalog", catalog_fields};
const json::Record MergeReceipt::record{"MergeReceipt", receipt_fields};

// The kinds stand in the order of the variant's alternatives, Qr and then Bluetooth. The pointer
// has no name and isn't read; its type alone picks this overload.
json::Choice json_choice(const ImportSource*)
{
    static constexpr std::string_view kinds[] = {"qr", "bluetooth"};
    return {"kind", kinds};
}

std::string MergeReceipt::to_json() const
{
    return json::write(*this).dump();
}

Outcome<std::string> receiving_address(const AccountExport& account)
{
    return keldo_decode::addresses::receiving_identity(account.chain, account.testnet, account.key_scheme, account.path,
                                                       account.public_key);
}

// Compares the texts exactly, so an address in another spelling than the derived one is refused
// too.
Outcome<void> verify_receiving(const AccountExport& account)
{
    if (TRY(receiving_address(account)) != account.value)
        return refuse(fmt::format("{} receiving address does not match its public key", account.chain));
    return {};
}

// The hex export is made from the cleaned account, so the label inside it agrees with the one
// shown beside it.
json::Value describe(std::string_view id, const AccountExport& account)
{
    const auto shown = neutral(account);
    return {
        {"id", id},
        {"chain", shown.chain},
        {"accountLabel", shown.account_label},
        {"accountIndex", shown.account_index},
        {"path", shown.path},
        {"index", shown.index},
        {"address", shown.value},
        {"publicKeyHex", base::hex(shown.public_key)},
        {"keyScheme", shown.key_scheme},
        {"testnet", shown.testnet},
        {"accountExportHex", base::hex(shown.to_cbor())},
    };
}

AccountStore::AccountStore(const Home& home) : folder_(home.directory(), rules) {}

// The folder comes first because the lock file lies in it. Callers keep the descriptor in a local
// variable until they return, so that their load and save happen under one lock.
Outcome<base::Descriptor> AccountStore::lock(std::chrono::milliseconds patience) const
{
    TRY(folder_.create());
    auto lock =
        TRY(folder_.make_lock("accounts.lock", "address catalog is busy in another process; retry sync", patience));
    // Runs with the lock already held, when no other holder can be at work on the catalog.
    folder_.sweep("accounts.json");
    return lock;
}

// Every entry is checked whenever the catalog is read: the browser pays to these addresses.
Outcome<Catalog> AccountStore::load() const
{
    // Before the first save there is no file, and an empty catalog at revision 0 stands for it.
    if (!TRY(folder_.has("accounts.json")))
        return Catalog();
    const auto content = TRY(folder_.read("accounts.json", max_file));
    auto catalog = json::from_text<Catalog>(base::text_of(content), json::Repeats::ReplaceEntry);
    if (!catalog)
        return std::unexpected(Failure(catalog.error()).in("invalid saved address catalog"));
    if ((catalog->version != 1 && catalog->version != 2) || catalog->accounts.size() > max_accounts)
        return refuse("unsupported or oversized address catalog");
    // Must come before the entries are checked, since `check_entry` compares each key with the
    // account's identifier and the old keys would fail.
    if (catalog->version == 1)
        TRY(migrate(*catalog));
    for (auto& [id, stored] : catalog->accounts)
        TRY(check_entry(id, stored));
    return *std::move(catalog);
}

// Raises the revision in the caller's catalog too; `merge_shared` reports that number in its
// receipt. At the largest value it refuses, because one more step would wrap to 0 and make a newer
// catalog look older.
Outcome<void> AccountStore::save(Catalog& catalog) const
{
    if (catalog.revision == std::numeric_limits<std::uint64_t>::max())
        return refuse("catalog revision exhausted");
    ++catalog.revision;
    const auto content = json::write(catalog).dump();
    if (content.size() > max_file)
        return refuse("address catalog exceeds size bound");
    return folder_.write("accounts.json", base::bytes_of(content), files::Existing::Replace);
}

Outcome<void> AccountStore::check() const
{
    // `this->` is needed here and below: inside its own initializer, `lock` already means the new
    // variable.
    const auto lock = TRY(this->lock(check_patience));
    TRY(load());
    return {};
}

Outcome<MergeReceipt> AccountStore::merge_shared(const SharedAddressSync& sync, const ImportSource& source) const
{
    TRY(sync.validate());
    TRY(check_source(source));
    const auto& entries = sync.entries();
    // The whole batch is verified before the lock is taken, so a bad sync neither waits for other
    // processes nor holds them up.
    for (const auto& account : entries)
        TRY(verify_receiving(account));

    const auto lock = TRY(this->lock(merge_patience));
    auto catalog = TRY(load());
    const auto* const named = std::get_if<keldo_wire::account_sync::AddressSyncV2>(&sync);
    MergeReceipt receipt;
    receipt.received = entries.size();
    for (std::size_t i = 0; i < entries.size(); ++i) {
        const auto account = neutral(entries[i]);
        const Incoming incoming{base::hex(account.to_cbor()), named != nullptr ? &named->metadata[i] : nullptr, source};
        // A new identifier gets an empty entry, which `is_new` marks for writing without a
        // comparison.
        const auto [stored, is_new] = catalog.accounts.try_emplace(id_of(account));
        const bool changed = is_new || incoming.changes(stored->second);
        if (changed)
            incoming.write_to(stored->second);
        // One counter goes up for each account, so the three add up to `received`. One new
        // account, one with a new label and one already stored alike give 1, 1 and 1, and the
        // revision rises by one.
        ++(is_new ? receipt.added : changed ? receipt.updated : receipt.unchanged);
    }
    // Checked after the loop because updates don't make the catalog larger: a full one still takes
    // them. On refusal, the changes are dropped with the copy in memory.
    if (catalog.accounts.size() > max_accounts)
        return refuse("address catalog is full");
    // A sync that brings nothing new leaves the file and its revision alone.
    if (receipt.added + receipt.updated > 0)
        TRY(save(catalog));
    receipt.revision = catalog.revision;
    receipt.total = catalog.accounts.size();
    return receipt;
}

Outcome<json::Value> AccountStore::list(std::size_t offset, std::size_t limit, const BrowserForm& browser_form) const
{
    if (limit < 1 || limit > 50)
        return refuse("catalog page limit must be between 1 and 50");
    const auto lock = TRY(this->lock());
    const auto catalog = TRY(load());
    const auto total = catalog.accounts.size();
    // An offset equal to the total is allowed and gives an empty page.
    if (offset > total)
        return refuse("catalog offset exceeds total");

    auto accounts = json::Value::array();
    std::size_t room = max_page;
    // The map is sorted by identifier, so pages follow on from each other while the catalog stays
    // the same. The revision in the result lets a caller notice a change between two pages.
    for (auto entry = std::next(catalog.accounts.begin(), static_cast<std::ptrdiff_t>(offset));
         entry != catalog.accounts.end() && accounts.size() < limit; ++entry) {
        const auto& [id, stored] = *entry;
        auto shown = page_entry(id, stored, TRY(decode(stored)), browser_form);
        const auto size = shown.dump().size();
        // An entry that no page could hold is an error. Merely ending the page there would return
        // the same `nextOffset` again and again.
        if (size > max_page)
            return refuse("account exceeds catalog page bound");
        // The entry moves to the next page. With entries of 300, 200 and 100 KiB, the room shrinks
        // from 512 to 212 and then 12 KiB, so the page ends after two and `nextOffset` is two
        // further.
        if (size > room)
            break;
        room -= size;
        accounts.push_back(std::move(shown));
    }
    const auto next = offset + accounts.size();
    return json::Value{{"revision", catalog.revision},
                       {"total", total},
                       {"accounts", std::move(accounts)},
                       {"nextOffset", next < total ? json::Value(next) : json::Value()}};
}

Outcome<void> AccountStore::set_display_name(std::string_view id, std::optional<std::string_view> name) const
{
    std::optional<std::string> wanted;
    if (name) {
        // Trimmed before it is validated, so that the check sees the name as it will be stored.
        wanted = base::trim(*name);
        TRY(keldo_wire::account_sync::validate_display_name(*wanted));
    }
    const auto lock = TRY(this->lock());
    auto catalog = TRY(load());
    const auto entry = catalog.accounts.find(std::string(id));
    if (entry == catalog.accounts.end())
        return refuse("unknown account");
    // Setting the same name again, or removing one that isn't there, writes nothing and keeps the
    // revision.
    if (entry->second.display_name_override == wanted)
        return {};
    entry->second.display_name_override = std::move(wanted);
    return save(catalog);
}

Outcome<AccountExport> AccountStore::public_export(std::string_view id) const
{
    const auto lock = TRY(this->lock());
    const auto catalog = TRY(load());
    const auto entry = catalog.accounts.find(std::string(id));
    if (entry == catalog.accounts.end())
        return refuse("unknown synced account ID");
    // `load` has already replaced a label that can't be shown, so the export returned here carries
    // the cleaned one.
    return decode(entry->second);
}

} // namespace keldo_cli::account_sync
