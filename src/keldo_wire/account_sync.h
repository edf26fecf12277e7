#pragma once

#include "base/bytes.h"
#include "keldo_wire/account_export.h"
#include "keldo_wire/cbor.h"
#include "keldo_wire/error.h"

#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

// Batches of receiving addresses that the phone sends for the shared address catalog.
namespace keldo_wire::account_sync
{

using account_export::AccountExport;

// Addresses alone: no entry carries a watch-only record, and no address is there twice.
struct AddressSync {
    static constexpr qr::UrType ur_type = qr::UrType::KeldoAddressSync;

    std::vector<AccountExport> entries;

    static Result<AddressSync> from_cbor(base::ByteView body);
    Result<void> validate() const;
};

// How the phone presents an account: its name, and the vault that it belongs to.
struct PublicAccountMetadata {
    std::optional<std::string> display_name;
    std::optional<std::string> vault_label;
    std::optional<std::string> vault_group; // 32 hex digits, present with a vault's label

    static Result<PublicAccountMetadata> parse(cbor::Value&& value);
    Result<void> validate() const;
    bool operator==(const PublicAccountMetadata&) const = default;
};

// An address sync with metadata for every entry, in the order of the entries.
struct AddressSyncV2 {
    std::vector<AccountExport> entries;
    std::vector<PublicAccountMetadata> metadata;

    base::Bytes to_cbor() const;
    Result<void> validate() const;
};

// A sync of either version.
struct SharedAddressSync : std::variant<AddressSync, AddressSyncV2> {
    using variant::variant;
    static constexpr qr::UrType ur_type = qr::UrType::KeldoAddressSync;

    static Result<SharedAddressSync> from_cbor(base::ByteView body);
    Result<void> validate() const;
    const std::vector<AccountExport>& entries() const;
};

struct AddressSyncRequest {
    static constexpr qr::UrType ur_type = qr::UrType::KeldoAddressSyncRequest;
    using Answer = AddressSync;

    static base::Bytes to_cbor();
};

// Asks for addresses with the names that the phone has for the accounts. An older phone may answer without the names.
struct AddressSyncRequestV2 {
    static constexpr qr::UrType ur_type = qr::UrType::KeldoAddressSyncRequest;
    using Answer = SharedAddressSync;

    static base::Bytes to_cbor();
};

// At most 80 characters without white space around them and without any that could mislead the eye.
Result<void> validate_display_name(std::string_view name);

} // namespace keldo_wire::account_sync
