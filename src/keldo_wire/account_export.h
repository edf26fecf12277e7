#pragma once

#include "base/bytes.h"
#include "base/hash.h"
#include "keldo_wire/error.h"
#include "keldo_wire/qr.h"

#include <cstdint>
#include <optional>
#include <string>

namespace keldo_wire::account_export
{

// How much an export tells of its account: one address, or what it takes to watch all of them.
enum class ExportScope : std::uint8_t { Address = 0, WatchOnly = 1 };

// A record that tells enough of an account to watch all of it. Its type depends on the chain.
struct WatchOnlyBody {
    qr::UrType ur_type;
    base::Bytes cbor;

    bool operator==(const WatchOnlyBody&) const = default;
};

// One receiving address of an account, as the phone tells it. An export that was read has been validated: its chain,
// key scheme, key, path and watch-only body agree.
struct AccountExport {
    static constexpr qr::UrType ur_type = qr::UrType::KeldoAccountExport;

    ExportScope scope = ExportScope::Address;
    std::string chain;
    bool testnet = false;
    std::string account_label;
    std::uint32_t account_index = 0;
    std::string path;
    std::uint32_t index = 0;
    std::string value; // the address, or the public key's text
    bool is_public_key = false;
    base::Bytes public_key;
    std::optional<WatchOnlyBody> watch_only;
    std::string key_scheme;

    static Result<AccountExport> from_cbor(base::ByteView body);
    base::Bytes to_cbor() const;
    Result<void> validate() const;

    // Stays the same for one receiving address, whatever its label and however much is told of its account.
    base::Digest address_id() const;
    bool operator==(const AccountExport&) const = default;
};

// Asks the phone for one export of the user's choice.
struct ExportRequest {
    static constexpr qr::UrType ur_type = qr::UrType::KeldoAccountRequest;
    using Answer = AccountExport;

    static base::Bytes to_cbor();
};

} // namespace keldo_wire::account_export
