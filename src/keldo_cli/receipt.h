#pragma once

#include "base/json.h"
#include "keldo_cli/failure.h"
#include "keldo_wire/account_export.h"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace keldo_cli
{

// An account that a phone shared, as `receive` prints and saves it for other programs.
struct Receipt {
    struct WatchOnly {
        std::string ur_type;
        std::string cbor_hex;

        static const base::json::Record record;
    };

    std::uint8_t version = 1;
    std::string source; // "bluetooth_paired" or "qr_unauthenticated"
    std::string scope;  // "address" or "watch_only"
    std::string chain;
    bool testnet = false;
    std::string network; // "mainnet" or "testnet"
    std::string account_label;
    std::uint32_t account_index = 0;
    std::string path;
    std::uint32_t index = 0;
    std::string value;
    bool is_public_key = false;
    std::string public_key_hex;
    std::string key_scheme;
    std::optional<WatchOnly> watch_only;

    Receipt() = default;
    Receipt(const keldo_wire::account_export::AccountExport& account, std::string_view from);

    // The account that the receipt describes. Only the receipt's own form is checked, not the account.
    Outcome<keldo_wire::account_export::AccountExport> account() const;

    static const base::json::Record record;
};

} // namespace keldo_cli
