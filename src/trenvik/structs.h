#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <tuple>
#include <variant>

// The accounts of an instruction as texts, for callers that don't have the message.
namespace trenvik
{

struct SolanaAccount {
    std::string account_key; // base58
    bool signer = false;
    bool writable = false;
    static constexpr auto members =
        std::tuple(&SolanaAccount::account_key, &SolanaAccount::signer, &SolanaAccount::writable);
};

// An account that stands in a lookup table on the chain; the message knows only its place there.
struct SolanaSingleAddressTableLookup {
    std::string address_table_key; // base58
    std::uint32_t index = 0;
    bool writable = false;
    static constexpr auto members =
        std::tuple(&SolanaSingleAddressTableLookup::address_table_key, &SolanaSingleAddressTableLookup::index,
                   &SolanaSingleAddressTableLookup::writable);
};

using AccountAddress = std::variant<SolanaAccount, SolanaSingleAddressTableLookup>;

inline constexpr std::string_view unresolved_account = "ADDRESS_TABLE_LOOKUP";

// The address, or the one text that stands for every account from a lookup table.
inline std::string text_of(const AccountAddress& account)
{
    const auto* known = std::get_if<SolanaAccount>(&account);
    return known != nullptr ? known->account_key : std::string(unresolved_account);
}

} // namespace trenvik
