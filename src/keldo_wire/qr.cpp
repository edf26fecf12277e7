#include "keldo_wire/qr.h"

#include <algorithm>
#include <array>

namespace keldo_wire::qr
{
namespace
{

// In the order of UrType's members.
constexpr std::array<std::string_view, 32> type_names = {
    "bytes",
    "crypto-psbt",
    "psbt",
    "crypto-account",
    "crypto-hdkey",
    "keldo-hypercore-request",
    "keldo-hypercore-signature",
    "eth-sign-request",
    "eth-signature",
    "sol-sign-request",
    "sol-signature",
    "cosmos-sign-request",
    "cosmos-signature",
    "sui-sign-request",
    "sui-signature",
    "near-sign-request",
    "near-signature",
    "tron-sign-request",
    "tron-signature",
    "zcash-pczt",
    "zcash-accounts",
    "zcash-unified-full-viewing-key",
    "keldo-pair",
    "keldo-pq-signature",
    "keldo-log-export",
    "keldo-pq-public-key",
    "keldo-account-export",
    "keldo-account-request",
    "keldo-near-nep413-request",
    "keldo-near-nep413-signature",
    "keldo-address-sync",
    "keldo-address-sync-request",
};
static_assert(type_names[UrType::KeldoAddressSyncRequest] == "keldo-address-sync-request");

} // namespace

std::string_view UrType::as_str() const
{
    return type_names[member_];
}

Result<UrType> UrType::from_str(std::string_view name)
{
    if (name == "sui-sign-hash-request")
        return refuse(Kind::Ur, "sui-sign-hash-request refused: signing a bare hash is blind signing");
    const auto found = std::ranges::find(type_names, name);
    if (found == type_names.end())
        return refuse(Kind::Ur, "unknown type");
    return static_cast<Member>(found - type_names.begin());
}

} // namespace keldo_wire::qr
