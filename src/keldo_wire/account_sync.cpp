/*
 * Reads, checks and writes batches of exported addresses in two versions, the second adding
 * display metadata for each entry. Decoding limits the size, parses the CBOR, picks the reader by
 * version, and ends in the same validate() that a batch built in memory can be put through.
 * Entries travel as byte strings that each hold a complete encoded export. In version 2 entries
 * and metadata are matched by position alone, so any reordering must be done to both lists.
 */
#include "keldo_wire/account_sync.h"

#include "base/hex.h"
#include "base/text.h"
#include "keldo_wire/urtypes/fields.h"

#include <algorithm>
#include <array>
#include <set>

namespace keldo_wire::account_sync
{
namespace
{

using urtypes::Fields;
using urtypes::keys;
using urtypes::Writer;

constexpr std::size_t max_sync = 131'072;
constexpr std::size_t max_entries = 128;
constexpr std::size_t max_name = 80;
constexpr std::size_t group_size = 32;

// How many bytes a sync may take besides its entries, and an entry besides its own record.
constexpr std::size_t sync_overhead = 16;
// The head of a byte string takes at most five bytes for any length that fits in a sync.
constexpr std::size_t entry_overhead = 5;

constexpr urtypes::MapRefusals refusals = {"expected sync map", "unexpected address sync fields",
                                           "unexpected address sync fields"};

constexpr std::uint64_t version_1 = 1;
constexpr std::uint64_t version_2 = 2;

// Refuses by size before parsing, so the work spent on a batch is bounded by max_sync.
Result<cbor::Value> decode(base::ByteView body)
{
    if (body.size() > max_sync)
        return refuse(Kind::TooLarge, "address sync batch");
    return cbor::decode(body);
}

// Passes a field through unconverted, which lets the readers judge the version before they
// interpret the rest.
Result<cbor::Value> any(cbor::Value&& value)
{
    return std::move(value);
}

// Compares whole values, so a version of another CBOR type is simply not equal and needs no
// refusal of its own.
bool is_version(const cbor::Value& value, std::uint64_t version)
{
    return value == cbor::Value(cbor::Unsigned{version});
}

Result<void> check_count(std::size_t count)
{
    if (count < 1 || count > max_entries)
        return refuse(Kind::Cbor, "address sync entry count out of range");
    return {};
}

Result<std::vector<AccountExport>> read_entries(cbor::Value& value, std::string_view not_a_list)
{
    const auto items = TRY(cbor::take<cbor::Array>(value, not_a_list));
    // Counting first means that a list with too many items is refused before a single export is
    // decoded.
    TRY(check_count(items.size()));
    std::vector<AccountExport> entries;
    for (const auto& item : items) {
        const auto* const body = item.as<cbor::Bytes>();
        if (body == nullptr)
            return refuse(Kind::Cbor, "expected encoded address export");
        entries.push_back(TRY(AccountExport::from_cbor(*body)));
    }
    return entries;
}

// Repeats the count check of read_entries because validate() also serves batches that were never
// decoded. The size is added up from fresh encodings of the entries and stops at the first one
// that passes the limit.
Result<void> check_entries(const std::vector<AccountExport>& entries)
{
    TRY(check_count(entries.size()));
    std::size_t size = sync_overhead;
    std::set<base::Digest> ids;
    for (const auto& entry : entries) {
        TRY(entry.validate());
        if (entry.scope != account_export::ExportScope::Address)
            return refuse(Kind::Cbor, "address sync is address-only");
        // insert() reports false for an id that is already in the set, which is how a repeated
        // address shows up.
        if (!ids.insert(entry.address_id()).second)
            return refuse(Kind::Cbor, "duplicate address sync entry");
        // Two entries of 300 bytes count as 16 + 305 + 305 = 626.
        size += entry.to_cbor().size() + entry_overhead;
        if (size > max_sync)
            return refuse(Kind::TooLarge, "address sync batch");
    }
    return {};
}

Result<AddressSync> read_version_1(cbor::Value&& value)
{
    auto fields = TRY(Fields::of(std::move(value), keys(1, 2), refusals));
    const auto version = TRY(fields.required(1, any));
    auto entries = TRY(fields.required(2, any));
    // Judged before the entries are read, so a foreign version is reported as such and not as a
    // malformed entry.
    if (!is_version(version, version_1))
        return refuse(Kind::Cbor, "unsupported address sync version");
    AddressSync sync{TRY(read_entries(entries, "expected address sync entries"))};
    TRY(sync.validate());
    return sync;
}

Result<AddressSyncV2> read_version_2(cbor::Value&& value)
{
    auto fields = TRY(Fields::of(std::move(value), keys(1, 3), refusals));
    const auto version = TRY(fields.required(1, any));
    auto entries = TRY(fields.required(2, any));
    auto metadata = TRY(fields.required(3, any));
    if (!is_version(version, version_2))
        return refuse(Kind::Cbor, "unsupported address sync version");
    AddressSyncV2 sync{TRY(read_entries(entries, "expected sync array")), {}};
    auto items = TRY(cbor::take<cbor::Array>(metadata, "expected sync array"));
    // Compared before the items are parsed, since a list of another length could not be matched to
    // the entries.
    if (items.size() != sync.entries.size())
        return refuse(Kind::Cbor, "metadata entry count mismatch");
    for (auto& item : items)
        sync.metadata.push_back(TRY(PublicAccountMetadata::parse(std::move(item))));
    TRY(sync.validate());
    return sync;
}

// Only looks at the value, which the caller still has to move into a reader. Key and number must
// match together in one map entry; a value that isn't a map gives false.
bool says_version_1(const cbor::Value& value)
{
    const auto* const entries = value.as<cbor::Map>();
    const cbor::Entry version = {cbor::Unsigned{1}, cbor::Unsigned{version_1}};
    return entries != nullptr && std::ranges::find(*entries, version) != entries->end();
}

bool is_group(std::string_view text)
{
    return text.size() == group_size && base::is_lowercase_hex(text);
}

bool is_misleading(char32_t character)
{
    const bool separator = character == 0x2028 || character == 0x2029; // a name may hold these
    return base::is_control_or_bidi(character) && !separator;
}

} // namespace

Result<AddressSync> AddressSync::from_cbor(base::ByteView body)
{
    auto value = TRY(decode(body));
    return read_version_1(std::move(value));
}

Result<void> AddressSync::validate() const
{
    return check_entries(entries);
}

Result<PublicAccountMetadata> PublicAccountMetadata::parse(cbor::Value&& value)
{
    PublicAccountMetadata metadata;
    // The position in this array is the wire key less one: 1 is the display name, 2 the vault's
    // label, 3 its group. Reordering it would change the format.
    const std::array fields = {&metadata.display_name, &metadata.vault_label, &metadata.vault_group};
    for (auto& entry : TRY(cbor::take<cbor::Map>(value, "expected public metadata map"))) {
        const auto* const key = entry.key.as<cbor::Unsigned>();
        auto* const text = entry.value.as<cbor::Text>();
        if (key == nullptr || text == nullptr)
            return refuse(Kind::Cbor, "invalid public metadata field");
        // Keeps the index below in range; key 0 would otherwise wrap around when one is
        // subtracted.
        if (key->value < 1 || key->value > fields.size())
            return refuse(Kind::Cbor, "unknown public metadata field");
        *fields[key->value - 1] = std::move(*text);
    }
    TRY(metadata.validate());
    return metadata;
}

Result<void> PublicAccountMetadata::validate() const
{
    if (display_name)
        TRY(validate_display_name(*display_name));
    if (vault_label)
        TRY(validate_display_name(*vault_label));
    // Label and group come together or not at all. A group alone, a label alone, or a group that
    // isn't 32 lowercase hex digits is refused.
    if (vault_group.has_value() != vault_label.has_value() || (vault_group && !is_group(*vault_group)))
        return refuse(Kind::Cbor, "invalid public vault attribution");
    return {};
}

base::Bytes AddressSyncV2::to_cbor() const
{
    // Mirrors read_version_2: field 2 gets each export as a byte string, field 3 the descriptions
    // in the same order.
    cbor::Array exports, descriptions;
    for (const auto& entry : entries)
        exports.emplace_back(entry.to_cbor());
    for (const auto& [display_name, vault_label, vault_group] : metadata)
        descriptions.push_back(Writer().put(1, display_name).put(2, vault_label).put(3, vault_group).value());
    return Writer().put(1, version_2).put(2, std::move(exports)).put(3, std::move(descriptions)).encode();
}

Result<void> AddressSyncV2::validate() const
{
    TRY(check_entries(entries));
    if (metadata.size() != entries.size())
        return refuse(Kind::Cbor, "metadata entry count mismatch");
    for (const auto& description : metadata)
        TRY(description.validate());
    // check_entries has measured the exports without their metadata, so only the full encoding
    // shows whether the batch fits. It comes last because it encodes everything again.
    if (to_cbor().size() > max_sync)
        return refuse(Kind::TooLarge, "address sync batch");
    return {};
}

Result<SharedAddressSync> SharedAddressSync::from_cbor(base::ByteView body)
{
    auto value = TRY(decode(body));
    // Whatever isn't version 1 goes to the version 2 reader, which also supplies the refusal for
    // versions that neither knows.
    if (says_version_1(value))
        return TRY(read_version_1(std::move(value)));
    return TRY(read_version_2(std::move(value)));
}

Result<void> SharedAddressSync::validate() const
{
    return std::visit([](const auto& sync) { return sync.validate(); }, *this);
}

const std::vector<AccountExport>& SharedAddressSync::entries() const
{
    return std::visit([](const auto& sync) -> const std::vector<AccountExport>& { return sync.entries; }, *this);
}

base::Bytes AddressSyncRequest::to_cbor()
{
    return Writer().put(1, version_1).encode();
}

base::Bytes AddressSyncRequestV2::to_cbor()
{
    // Both requests share one UR type, so this number is what tells them apart.
    return Writer().put(1, version_2).encode();
}

Result<void> validate_display_name(std::string_view name)
{
    // Trimming must leave the length unchanged, which refuses white space at either end. An empty
    // name is refused here too, as the loop would never see it.
    bool valid = !name.empty() && base::trim(name).size() == name.size();
    std::size_t length = 0;
    // Each turn takes one character off the front of the view, so the limit counts characters and
    // not bytes: 80 letters of two bytes each pass, an 81st doesn't.
    while (valid && !name.empty())
        valid = !is_misleading(base::take_character(name)) && ++length <= max_name;
    if (!valid)
        return refuse(Kind::Cbor, "invalid display name");
    return {};
}

} // namespace keldo_wire::account_sync
