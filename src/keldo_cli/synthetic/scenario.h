#pragma once

#include "keldo_cli/failure.h"
#include "keldo_wire/account_export.h"
#include "keldo_wire/qr.h"
#include "keldo_wire/urtypes/fields.h"

#include <span>
#include <string_view>
#include <vector>

namespace keldo_cli::synthetic
{

using keldo_wire::account_export::AccountExport;
using keldo_wire::qr::UrMessage;
using keldo_wire::urtypes::RequestId;

// Makes the request of one scenario for an account of the scenario's chain, whose address fits its key.
using Build = Outcome<UrMessage>(std::string_view scenario_id, const AccountExport& account,
                                 const RequestId& request_id);

struct Scenario {
    std::string_view id;
    std::string_view name;
    std::string_view chain;
    std::string_view description;
    std::vector<std::string_view> expected; // what the phone must show
    bool requires_watch_only = false;
    Build* build;
};

std::span<const Scenario> scenarios();

// An address or hash that is nobody's: one byte over and over.
template<std::size_t Size>
constexpr base::ByteArray<Size> filled(std::uint8_t value)
{
    base::ByteArray<Size> bytes;
    bytes.fill(value);
    return bytes;
}

namespace ethereum
{
Build build;
}
namespace solana
{
Build build;
}
namespace cosmos
{
Build build;
}
namespace zcash
{
Build build;

// What the answer to this scenario has to fulfil, beyond the checks of every answer to a PCZT.
Outcome<void> verify(const UrMessage& request, const UrMessage& answer);
} // namespace zcash

} // namespace keldo_cli::synthetic
