/*
 * Reads account and key records from CBOR into plain structures. An account holds a list of
 * outputs; each is a tag around a script tag, which in turn wraps a tagged key with its own coin
 * information and path. Decoded values are moved down from one reader to the next, and the first
 * error ends the reading.
 */
#include "keldo_wire/urtypes/account.h"

#include "keldo_wire/urtypes/fields.h"

#include <algorithm>
#include <array>
#include <limits>

namespace keldo_wire::urtypes
{
namespace
{

constexpr std::uint64_t hdkey_tag = 303;
constexpr std::uint64_t coininfo_tag = 305;
constexpr std::uint64_t output_tag = 308;

constexpr std::uint32_t max_u32 = std::numeric_limits<std::uint32_t>::max();

// The tags of the script kinds, in their order.
constexpr std::array<std::uint64_t, 3> script_tags = {403, 404, 409};

// An absent coin type or network counts as 0. Both are checked as 64-bit numbers before they are
// narrowed, so neither cast can lose bits.
Result<CoinInfo> untagged_coin_info(cbor::Value&& value)
{
    auto fields = TRY(Fields::of(std::move(value), keys(1, 2)));
    const auto coin_type = TRY(fields.optional(1, unsigned_integer)).value_or(0);
    const auto network = TRY(fields.optional(2, unsigned_integer)).value_or(0);
    if (coin_type >= std::uint64_t{1} << 31)
        return refuse(Kind::Cbor, "coin type must be below 2^31");
    if (network > max_u32)
        return refuse(Kind::Cbor, "coin network");
    return CoinInfo{static_cast<std::uint32_t>(coin_type), static_cast<std::uint32_t>(network)};
}

// Only the length is checked: 33 bytes suit a compressed secp256k1 key, 32 an Ed25519 key. Whether
// the bytes form a valid key is left open.
Result<base::Bytes> key_data(cbor::Value&& value)
{
    auto content = TRY(bytes(std::move(value)));
    if (content.size() != 32 && content.size() != 33)
        return refuse(Kind::Cbor, "hdkey key-data length");
    return content;
}

Result<std::uint32_t> fingerprint(cbor::Value&& value)
{
    return at_most(max_u32, "fingerprint")(std::move(value));
}

Result<AccountDescriptor> script_expression(cbor::Value&& value)
{
    auto* const script = value.as<cbor::Tag>();
    if (script == nullptr)
        return refuse(Kind::Cbor, "expected script tag");
    const auto known = std::ranges::find(script_tags, script->number());
    if (known == script_tags.end())
        return refuse(Kind::Cbor, "unsupported script tag");
    // The position in `script_tags` becomes the kind, so tag 404, at position 1, gives the kind
    // with value 1. A new tag needs its place in both lists.
    const auto kind = static_cast<ScriptKind>(known - script_tags.begin());
    const auto key = tagged(hdkey_tag, "expected tag 303 hdkey", HdKey::from_value);
    return AccountDescriptor{kind, TRY(key(std::move(script->inner())))};
}

} // namespace

Result<CoinInfo> CoinInfo::from_value(cbor::Value&& value)
{
    return tagged(coininfo_tag, "expected tag 305 coininfo", untagged_coin_info)(std::move(value));
}

// Expects the bare map. Where a key is nested in an output, `script_expression` has taken off tag
// 303 before.
Result<HdKey> HdKey::from_value(cbor::Value&& value)
{
    auto fields = TRY(Fields::of(std::move(value), {3, 4, 5, 6, 8, 9}));
    HdKey key;
    // The qualified name is needed because the plain one would find the member of `HdKey` here.
    key.key_data = TRY(fields.required(3, urtypes::key_data));
    key.chain_code = TRY(fields.optional(4, exactly<32>("hdkey chain-code length")));
    key.use_info = TRY(fields.optional(5, CoinInfo::from_value));
    key.origin = TRY(fields.required(6, KeyPath::from_value));
    key.parent_fingerprint = TRY(fields.optional(8, fingerprint));
    key.name = TRY(fields.optional(9, text));
    return key;
}

Result<HdKey> HdKey::from_cbor(base::ByteView body)
{
    return from_value(TRY(cbor::decode(body)));
}

Result<AccountDescriptor> AccountDescriptor::from_value(cbor::Value&& value)
{
    return tagged(output_tag, "expected tag 308 crypto-output", script_expression)(std::move(value));
}

// The outer map carries no tag, while each descriptor in its list must have tag 308.
Result<CryptoAccount> CryptoAccount::from_cbor(base::ByteView body)
{
    auto fields = TRY(Fields::read(body, keys(1, 2)));
    CryptoAccount account;
    account.master_fingerprint = TRY(fields.required(1, fingerprint));
    account.descriptors = TRY(fields.required(2, list_of(AccountDescriptor::from_value)));
    return account;
}

} // namespace keldo_wire::urtypes
