/*
 * Builds sample requests for Solana accounts, each a message with a single instruction. `sample`
 * finds the row of the table, where a placeholder stands for the account; `message` copies the
 * row's keys, puts the real key in its place and adds the instruction's data, which the row's
 * function makes. `build` checks the key before it calls `message`, because the key becomes both
 * the signer and the address.
 */
#include "keldo_wire/urtypes/solana.h"

#include "keldo_cli/payload/request.h"
#include "keldo_cli/synthetic/scenario.h"
#include "keldo_keys/signature.h"
#include "trenvik/message.h"

#include <algorithm>
#include <concepts>
#include <iterator>

namespace keldo_cli::synthetic::solana
{
namespace
{

using base::Bytes;
using trenvik::Address;

constexpr Address account_itself = filled<32>(0xff); // stands for the user's account in the table below
constexpr Address system_program = {};
constexpr Address token_program = trenvik::address("TokenkegQfeZyiNwAJbNbGKPFXCWuBvf9Ss623VQ5DA");
constexpr Address swig_program = trenvik::address("swigypWHEksbC64pWKwah1WTeh9JXwx8H1rJHLdbQMB");

void put(Bytes& out, std::unsigned_integral auto number)
{
    base::append(out, base::little_endian(number));
}
void put(Bytes& out, const Address& address)
{
    base::append(out, address);
}

// Appends the parts from left to right without padding; the type of a number fixes its width.
// `transfer` gives 4 + 8 = 12 bytes: 02 00 00 00 40 42 0f 00 00 00 00 00.
Bytes joined(const auto&... parts)
{
    Bytes out;
    (put(out, parts), ...);
    return out;
}

using U8 = std::uint8_t;
using U16 = std::uint16_t;
using U32 = std::uint32_t;
using U64 = std::uint64_t;

Bytes transfer(const Address&)
{
    return joined(U32{2}, U64{1'000'000});
}

// The last byte is the token's decimals, so the amount reads as 1.5 tokens.
Bytes transfer_checked(const Address&)
{
    return joined(U8{12}, U64{1'500'000}, U8{6});
}

// A wallet whose first authority is the account, which may spend a limited number of lamports.
Bytes create_wallet(const Address& account)
{
    // `message` replaces the placeholder only among the keys, so the account's key goes into the
    // data here directly.
    constexpr U8 wallet_bump = 254, system_bump = 253;
    return joined(U16{0}, U16{1}, U16{32}, wallet_bump, system_bump, filled<32>(0x55), account, U16{1}, U16{8}, U32{16},
                  U64{1'000'000});
}

Bytes remove_authority(const Address&)
{
    return joined(U16{2}, U16{0}, U32{0}, U32{1}, U32{2});
}

// The header counts the signers, then the read-only keys among the signers and among the others.
// With {1, 0, 2} and five keys, key 0 signs, 1 and 2 are writable, 3 and 4 are read-only.
// `accounts` holds indexes into `keys`, in the order that the program expects.
struct Sample {
    std::string_view scenario;
    trenvik::MessageHeader header;
    std::vector<Address> keys;
    Bytes accounts;
    Bytes (*data)(const Address& account);
};

// The last key is the program.
const Sample* sample(std::string_view scenario)
{
    // Static, because `sample` returns a pointer into the table.
    static const std::vector<Address> wallet_keys = {account_itself, filled<32>(0x66), filled<32>(0x77), system_program,
                                                     swig_program};
    static const Sample samples[] = {
        {"sol-transfer", {1, 0, 1}, {account_itself, filled<32>(0x11), system_program}, {0, 1}, transfer},
        {"sol-token-transfer",
         {1, 0, 2},
         {account_itself, filled<32>(0x11), filled<32>(0x22), filled<32>(0x33), token_program},
         {1, 3, 2, 0},
         transfer_checked},
        {"swig-create", {1, 0, 2}, wallet_keys, {0, 1, 2, 3}, create_wallet},
        {"swig-remove-authority", {1, 0, 2}, wallet_keys, {0, 1, 2, 3}, remove_authority},
    };
    const auto* const found = std::ranges::find(samples, scenario, &Sample::scenario);
    return found == std::end(samples) ? nullptr : found;
}

Bytes message(const Sample& sample, const Address& account)
{
    trenvik::Message out;
    out.header = sample.header;
    out.account_keys = sample.keys;
    // Works on the copy, so the shared table keeps its placeholder for the next call.
    std::ranges::replace(out.account_keys, account_itself, account);
    out.instructions = {{static_cast<U8>(sample.keys.size() - 1), sample.accounts, sample.data(account)}};
    return trenvik::write(out);
}

} // namespace

Outcome<UrMessage> build(std::string_view scenario_id, const AccountExport& account, const RequestId& request_id)
{
    const auto* const found = sample(scenario_id);
    const auto key = base::exact<32>(account.public_key);
    if (found == nullptr || !key)
        return refuse("unknown Solana synthetic scenario");
    if (const auto valid = keldo_keys::check_key(keldo_keys::Scheme::Ed25519, *key); !valid)
        return refuse(valid.error());
    keldo_wire::urtypes::SolSignRequest request;
    request.request_id = request_id;
    request.sign_data = message(*found, *key);
    request.derivation_path = TRY(payload::parse_path(account.path, std::nullopt));
    // A Solana address is the public key itself.
    request.address = account.public_key;
    request.origin = "Keldo synthetic QA (offline)";
    return UrMessage{keldo_wire::qr::UrType::SolSignRequest, request.to_cbor()};
}

} // namespace keldo_cli::synthetic::solana
