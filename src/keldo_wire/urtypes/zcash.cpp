/*
 * Reads the Zcash records: a PCZT, and a list of accounts with their viewing keys. Only the PCZT
 * is also written. A PCZT is checked for size and magic alone, and a viewing key is kept as text
 * without being parsed.
 */
#include "keldo_wire/urtypes/zcash.h"

#include "keldo_wire/urtypes/fields.h"

#include <limits>

namespace keldo_wire::urtypes
{
namespace
{

constexpr std::string_view magic = "PCZT";
constexpr std::uint64_t ufvk_tag = 49203;

} // namespace

Result<ZcashPczt> ZcashPczt::from_cbor(base::ByteView body)
{
    auto fields = TRY(Fields::read(body, {1}));
    ZcashPczt record;
    record.pczt = TRY(fields.required(1, bytes));
    if (record.pczt.size() > max_size)
        return refuse(Kind::TooLarge, "PCZT");
    if (!base::text_of(record.pczt).starts_with(magic))
        return refuse(Kind::Cbor, "missing PCZT magic");
    return record;
}

base::Bytes ZcashPczt::to_cbor() const
{
    // These two bytes and the byte string's header, at most five for a length below 2^32, are the
    // seven that max_size leaves free.
    base::Bytes body{0xa1, 0x01}; // a map of one entry, with the key 1
    cbor::put_bytes(body, pczt);
    return body;
}

Result<ZcashUfvk> ZcashUfvk::from_value(cbor::Value&& value)
{
    auto fields = TRY(Fields::of(std::move(value), keys(1, 3)));
    ZcashUfvk account;
    account.ufvk = TRY(fields.required(1, text));
    // Without this limit a larger index would wrap in the 32-bit field: 4294967296 would become
    // account 0.
    account.account_index =
        TRY(fields.required(2, at_most(std::numeric_limits<std::uint32_t>::max(), "account index")));
    account.name = TRY(fields.optional(3, text));
    return account;
}

Result<ZcashAccounts> ZcashAccounts::from_cbor(base::ByteView body)
{
    auto fields = TRY(Fields::read(body, keys(1, 2)));
    ZcashAccounts record;
    record.seed_fingerprint = TRY(fields.required(1, bytes));
    record.accounts =
        TRY(fields.required(2, list_of(tagged(ufvk_tag, "expected tag 49203 UFVK", ZcashUfvk::from_value))));
    return record;
}

} // namespace keldo_wire::urtypes
