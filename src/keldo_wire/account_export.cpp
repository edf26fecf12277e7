/*
 * Reads and writes the CBOR record by which a phone tells of an account, and checks that its parts
 * agree. Reading goes from the size limit over the single fields to validate(), which compares the
 * fields with each other and with what is known of the chain and key scheme. Writing uses the same
 * numbered keys but checks nothing. The address id is a digest of only those fields that identify
 * one receiving address.
 */
#include "keldo_wire/account_export.h"

#include "keldo_wire/account_export/kind.h"
#include "keldo_wire/account_export/watch_only.h"
#include "keldo_wire/urtypes/fields.h"

namespace keldo_wire::account_export
{
namespace
{

using urtypes::Fields;
using urtypes::keys;
using urtypes::MapRefusals;
using urtypes::Writer;

constexpr std::uint64_t version = 1;
constexpr std::size_t max_export = 32'768;
constexpr std::size_t max_label = 256;
constexpr std::size_t max_path = 256;
constexpr std::size_t max_value = 4096;
// Indices have to stay below this bit, so the highest one is 2147483647.
constexpr std::uint32_t hardened_bit = std::uint32_t{1} << 31;

constexpr MapRefusals refusals = {"expected account map", "unknown account field", "missing account field"};

// Makes a reader for one type of content, to be handed to Fields. It keeps only a view of the
// refusal, so pass a literal.
template<class Content>
auto field(std::string_view refusal)
{
    return [refusal](cbor::Value&& value) { return cbor::take<Content>(value, refusal); };
}

const auto text = field<cbor::Text>("expected text account field");
const auto flag = field<bool>("expected bool account field");
const auto bytes = field<cbor::Bytes>("expected bytes account field");
const auto number = field<cbor::Unsigned>("expected unsigned account field");

Result<ExportScope> scope_field(cbor::Value&& value)
{
    const auto scope = TRY(number(std::move(value))).value;
    // Checked before the cast, so that only the two named scopes can come out.
    if (scope > 1)
        return refuse(Kind::Cbor, "invalid export scope");
    return static_cast<ExportScope>(scope);
}

Result<std::uint32_t> index_field(cbor::Value&& value)
{
    const auto index = TRY(number(std::move(value))).value;
    if (index >= hardened_bit)
        return refuse(Kind::Cbor, "hardened account index");
    return static_cast<std::uint32_t>(index);
}

// A map within the map: key 1 names the record's type, key 2 holds its bytes. Whether they suit
// the account is left to validate().
Result<WatchOnlyBody> watch_only_field(cbor::Value&& value)
{
    auto fields = TRY(Fields::of(std::move(value), keys(1, 2), refusals));
    const auto name = TRY(fields.required(1, text));
    const auto type = TRY(qr::UrType::from_str(name));
    return WatchOnlyBody{type, TRY(fields.required(2, bytes))};
}

bool is_within(const std::string& content, std::size_t least, std::size_t most)
{
    return content.size() >= least && content.size() <= most;
}

} // namespace

Result<AccountExport> AccountExport::from_cbor(base::ByteView body)
{
    // Refused before decoding, so an oversized body costs no parsing.
    if (body.size() > max_export)
        return refuse(Kind::TooLarge, "account export");
    auto record = TRY(cbor::decode(body));
    auto fields = TRY(Fields::of(std::move(record), keys(1, 13), refusals));
    // Read before the other values, so that a foreign version is named as the reason rather than
    // one of its fields.
    if (TRY(fields.required(1, number)).value != version)
        return refuse(Kind::Cbor, "unsupported account export version");
    AccountExport account;
    account.scope = TRY(fields.required(2, scope_field));
    // The one optional field. Fields are found by key, so the order of these lines only decides
    // which refusal comes first when several are wrong.
    account.watch_only = TRY(fields.optional(12, watch_only_field));
    account.chain = TRY(fields.required(3, text));
    account.testnet = TRY(fields.required(4, flag));
    account.account_label = TRY(fields.required(5, text));
    account.account_index = TRY(fields.required(6, index_field));
    account.path = TRY(fields.required(7, text));
    account.index = TRY(fields.required(8, index_field));
    account.value = TRY(fields.required(9, text));
    account.is_public_key = TRY(fields.required(10, flag));
    account.public_key = TRY(fields.required(11, bytes));
    account.key_scheme = TRY(fields.required(13, text));
    TRY(account.validate());
    return account;
}

// Doesn't validate. A record filled in by hand should pass validate() first, or from_cbor() will
// refuse what is written here.
base::Bytes AccountExport::to_cbor() const
{
    std::optional<cbor::Value> body;
    if (watch_only)
        body = Writer().put(1, watch_only->ur_type.as_str()).put(2, watch_only->cbor).value();
    return Writer()
        .put(1, version)
        .put(2, static_cast<std::uint64_t>(scope))
        .put(3, chain)
        .put(4, testnet)
        .put(5, account_label)
        .put(6, account_index)
        .put(7, path)
        .put(8, index)
        .put(9, value)
        .put(10, is_public_key)
        .put(11, public_key)
        .put(12, body)
        .put(13, key_scheme)
        .encode();
}

Result<void> AccountExport::validate() const
{
    // Sizes count bytes, not characters. The indices are checked again here because a record
    // needn't have come through from_cbor().
    if (!is_within(account_label, 1, max_label) || !is_within(path, 0, max_path) || !is_within(value, 1, max_value) ||
        account_index >= hardened_bit || index >= hardened_bit)
        return refuse(Kind::Cbor, "account export field bounds");
    const AccountKind* const kind = find_kind(chain, key_scheme);
    // Stands before the general check, so that a testnet flag on an unknown chain is refused as a
    // network problem. From the next check on, `kind` isn't null.
    if (testnet && (kind == nullptr || !kind->has_testnet))
        return refuse(Kind::Cbor, "unsupported chain network");
    if (kind == nullptr || !kind->is_key(public_key) || is_public_key != kind->is_public_key)
        return refuse(Kind::Cbor, "inconsistent account chain or key scheme");

    // Bitcoin's path has to name a known purpose, which then helps to build the expected path.
    // Other chains may do without one.
    const auto* const purpose = find_bitcoin_purpose(path);
    if (chain == "bitcoin" && purpose == nullptr)
        return refuse(Kind::Cbor, path.contains('/') ? "bitcoin purpose" : "bitcoin path");
    // The path is built again from the other fields and must match exactly: with index 5, a path
    // for address 6 is refused. Kinds without an address index must carry 0.
    if (path != kind->path_of(purpose != nullptr ? purpose->step : "", testnet, account_index, index) ||
        (!kind->has_address_index() && index != 0))
        return refuse(Kind::Cbor, "account receiving path mismatch");

    // The body must be there for the scope WatchOnly and absent for Address.
    if (watch_only.has_value() != (scope == ExportScope::WatchOnly))
        return refuse(Kind::Cbor, "export scope and watch-only body disagree");
    return watch_only ? check_watch_only(*this, *kind) : Result<void>();
}

// Any change to the list, its order or its types gives every address a new id. The account index
// is missing because the path, which validate() ties to it, already covers it.
base::Digest AccountExport::address_id() const
{
    const cbor::Array identity = {
        cbor::Text("keldo-address-id-v2"), chain, testnet, key_scheme, path, cbor::Unsigned{index}, public_key, value,
    };
    return base::sha256(cbor::encode(identity));
}

// Carries nothing but the version, under the same key as in an export.
base::Bytes ExportRequest::to_cbor()
{
    return Writer().put(1, version).encode();
}

} // namespace keldo_wire::account_export
