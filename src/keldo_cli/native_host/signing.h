#pragma once

#include "base/json.h"
#include "keldo_cli/failure.h"
#include "keldo_cli/payload/request.h"
#include "keldo_decode/review.h"
#include "keldo_wire/account_export.h"
#include "keldo_wire/qr.h"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// Signing for a web site: what it asks for becomes a request that the phone understands, and only an answer that the
// chosen account gave to exactly that request gets back to it.
namespace keldo_cli::native_host::signing
{

using keldo_wire::account_export::AccountExport;
using keldo_wire::qr::UrMessage;

// The names of what web sites can have signed.
std::vector<std::string_view> capabilities();

// What an extension asks for.
struct Prepare {
    std::string account_export_hex;
    std::string kind; // "transaction", "typedData", "nep413", "amino" or "direct"
    std::string payload_hex;
    std::string origin; // of the page, as the browser knows it
    std::optional<std::uint64_t> chain_id;
    std::optional<std::string> address;
    std::optional<std::string> near_account_id;

    static const base::json::Record record;
};

inline constexpr std::uint64_t lifetime = 300; // of a prepared request, in seconds

// A request that waits for its answer.
struct Prepared {
    std::string token; // the extension has to send it back with the answer
    payload::Request request;
    AccountExport account;
    keldo_decode::review::SignPayload signs;
    std::uint8_t recovery_base = 0; // an Ethereum signature's last byte is this plus the recovery id
    std::uint64_t expires_at = 0;   // seconds since 1970

    // Refuses what the review of the request refuses: the phone would show something else than what is signed.
    static Outcome<Prepared> make(const Prepare& asked, std::uint64_t now);

    // The signature with its key as the extension takes it.
    Outcome<base::json::Value> verify(UrMessage response) const;
};

// The bytes of a hex text without a prefix.
Outcome<base::Bytes> bytes(std::string_view hex);

// An account whose key can sign for web sites, and whose address is that key's.
Outcome<AccountExport> import(std::string_view hex);
Outcome<void> validate_account(const AccountExport& account);

// Cosmos accounts have an address for each chain's prefix; without one, the prefix is that of the export.
Outcome<std::string> address(const AccountExport& account, std::optional<std::string_view> prefix = {});

} // namespace keldo_cli::native_host::signing
