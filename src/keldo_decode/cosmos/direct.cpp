#include "base/hex.h"
#include "base/text.h"
#include "keldo_decode/cosmos.h"
#include "keldo_decode/cosmos/catalogue.h"
#include "keldo_decode/review/store.h"

#include <algorithm>

#include <fmt/format.h>

namespace keldo_decode::cosmos
{
namespace
{

using namespace review;
using base::ByteView;
using proto::Field;
using proto::Record;
using proto::Show;
using proto::Table;
using proto::Type;

// The document that is signed, and what it consists of.

constexpr Field timestamp_fields[] = {{1, Type::Int64, "seconds"}, {2, Type::Int32, "nanos"}};
constexpr Table timestamp{timestamp_fields};

constexpr Field sign_doc_fields[] = {
    {1, Type::Bytes, "body_bytes", "", Show::Hidden},
    {2, Type::Bytes, "auth_info_bytes", "", Show::Hidden},
    {3, Type::Text, "chain_id", "Chain ID"},
    {4, Type::Uint64, "account_number", "Account number"},
};
constexpr Table sign_doc{sign_doc_fields};

constexpr Field tx_body_fields[] = {
    {1, Type::Record, "messages", "Message", Show::Messages, &any, true},
    {2, Type::Text, "memo", "Memo", Show::IfSet},
    {3, Type::Uint64, "timeout_height", "Timeout height", Show::IfSet},
    {4, Type::Bool, "unordered", "Unordered", Show::IfSet},
    {5, Type::Record, "timeout_timestamp", "Timeout timestamp", Show::Time, &timestamp},
    {1023, Type::Record, "extension_options", "Extension option", Show::Extensions, &any, true},
    {2047, Type::Record, "non_critical_extension_options", "Extension option", Show::Extensions, &any, true},
};
constexpr Table tx_body{tx_body_fields};

constexpr Field bit_array_fields[] = {{1, Type::Uint32, "extra_bits_stored"}, {2, Type::Bytes, "elems"}};
constexpr Table bit_array{bit_array_fields};

constexpr Field single_fields[] = {{1, Type::Int32, "mode"}};
constexpr Table single{single_fields};

extern const Table mode_info;
constexpr Field multi_fields[] = {
    {1, Type::Record, "bitarray", "", Show::Hidden, &bit_array},
    {2, Type::Record, "mode_infos", "", Show::Hidden, &mode_info, true},
};
constexpr Table multi{multi_fields};

constexpr Field mode_info_fields[] = {
    {1, Type::Record, "single", "", Show::Hidden, &single},
    {2, Type::Record, "multi", "", Show::Hidden, &multi},
};
constexpr Table mode_info{mode_info_fields, true};

constexpr Field signer_info_fields[] = {
    {1, Type::Record, "public_key", "", Show::Hidden, &any},
    {2, Type::Record, "mode_info", "", Show::Hidden, &mode_info},
    {3, Type::Uint64, "sequence", "Sequence"},
};
constexpr Table signer_info{signer_info_fields};

constexpr Field tip_fields[] = {
    {1, Type::Record, "amount", "Tip (deprecated)", Show::Coins, &coin, true},
    {2, Type::Text, "tipper", "Tipper"},
};
constexpr Table tip{tip_fields};

constexpr Field auth_info_fields[] = {
    {1, Type::Record, "signer_infos", "", Show::Hidden, &signer_info, true},
    {2, Type::Record, "fee", "", Show::Hidden, &fee},
    {3, Type::Record, "tip", "", Show::Hidden, &tip},
};
constexpr Table auth_info{auth_info_fields};

constexpr Field key_fields[] = {{1, Type::Bytes, "key"}};
constexpr Table key_bytes{key_fields};

constexpr Field multisig_fields[] = {
    {1, Type::Uint32, "threshold"},
    {2, Type::Record, "public_keys", "", Show::Hidden, &any, true},
};
constexpr Table multisig_key{multisig_fields};

// Reads a record that is written in the one form that hides nothing.
Result<Record> exact(ByteView bytes, const Table& table, std::string_view name)
{
    const auto canonical = proto::canonical(bytes, table);
    if (!canonical)
        return malformed(fmt::format("{} does not parse", name));
    if (!base::equal(*canonical, bytes))
        return malformed(fmt::format("{} is not a canonical encoding of the displayed fields", name));
    return proto::read(bytes, table);
}

// Messages.

std::string as_text(const Field& field, const Record& record)
{
    const auto number = record.integer(field.number);
    switch (field.type) {
    case Type::Text:
        return std::string(record.text(field.number));
    case Type::Bool:
        return number != 0 ? "yes" : "no";
    case Type::Int32:
    case Type::Int64:
        return fmt::to_string(static_cast<std::int64_t>(number));
    default:
        return fmt::to_string(number);
    }
}

Coins coins(const Field& field, const Record& record)
{
    Coins coins;
    for (const auto item : record.list(field.number)) {
        const auto one = proto::read(item, coin);
        coins.add(one.text(2), one.text(1));
    }
    return coins;
}

Content content(const Field& field, const Record& record)
{
    const bool is_set = record.has(field.number);
    switch (field.show) {
    case Show::VoteOption: {
        const auto option = vote_option(record.integer(field.number));
        return option.empty() ? Content{as_text(field, record), true, false} : Content{std::string(option)};
    }
    case Show::Coins:
        return {coins(field, record).text()};
    case Show::Height:
    case Show::Time: {
        const auto pair = proto::read(record.bytes(field.number), *field.within);
        const auto& names = field.within->fields;
        const auto first = as_text(names[0], pair);
        const auto second = as_text(names[1], pair);
        if (field.show == Show::Time)
            return {fmt::format("{}s {}ns (unix)", first, second), is_set};
        return {fmt::format("{}-{}", first, second), first != "0" || second != "0"};
    }
    case Show::ContractCall: {
        const auto bytes = record.bytes(field.number);
        return {base::is_utf8(base::text_of(bytes)) ? std::string(base::text_of(bytes)) : base::prefixed_hex(bytes),
                true, false};
    }
    default:
        return {as_text(field, record), is_set || field.show != Show::IfSet};
    }
}

Result<void> show_message(const Record& message, std::string_view prefix, int depth, Rows& rows);

void show_extension(const Record& extension, std::string_view label, Rows& rows)
{
    rows.unknown(label, fmt::format("{} {}", extension.text(1), base::prefixed_hex(extension.bytes(2))));
}

Result<void> show_record(const Table& table, const Record& record, std::string_view prefix, int depth, Rows& rows)
{
    MessageRows lines(rows, prefix);
    for (const auto& field : table.fields) {
        if (field.show == Show::Hidden)
            continue;
        if (field.show != Show::Messages && field.show != Show::Extensions) {
            lines.add(field, content(field, record));
            continue;
        }
        std::size_t number = 0;
        for (const auto item : record.list(field.number)) {
            if (rows.is_full())
                return {};
            const auto within = proto::read(item, any);
            if (field.show == Show::Extensions)
                show_extension(within, join(prefix, field.label), rows);
            else
                TRY(show_message(within, join(prefix, fmt::format("{} {}", field.label, ++number)), depth, rows));
        }
    }
    return {};
}

// Messages within messages count as one level deeper.
Result<void> show_known(const MessageType& type, ByteView value, std::string_view prefix, int depth, Rows& rows)
{
    const auto canonical = proto::canonical(value, type.table);
    if (!canonical)
        return malformed(fmt::format("{} does not parse", type.type_url));
    if (!base::equal(*canonical, value))
        rows.unknown(join(prefix, "Undecoded fields"), "present in " + base::prefixed_hex(value));
    const auto record = proto::read(*canonical, type.table);
    const auto& last = type.table.fields.back();
    const bool runs_others = last.show == Show::Messages;
    if (runs_others && depth >= deepest_exec)
        return unsupported("authz MsgExec nested too deep");
    if (runs_others && !record.has(last.number))
        return malformed("MsgExec without messages");
    rows.push(join(prefix, "Type"), type.title);
    return show_record(type.table, record, prefix, depth + 1, rows);
}

Result<void> show_message(const Record& message, std::string_view prefix, int depth, Rows& rows)
{
    const auto name = message.text(1);
    const auto types = message_types();
    const auto type = std::ranges::find(types, name, &MessageType::type_url);
    if (!name.empty() && type != types.end())
        return show_known(*type, message.bytes(2), prefix, depth, rows);
    rows.unknown(join(prefix, "Type"), name, Completeness::Undecoded);
    rows.unknown(join(prefix, "Value"), base::prefixed_hex(message.bytes(2)), Completeness::Undecoded);
    return {};
}

// Signers.

constexpr std::string_view secp256k1_url = "/cosmos.crypto.secp256k1.PubKey";
constexpr std::string_view ml_dsa65_url = "/cosmos.crypto.mldsa65.PubKey";
constexpr std::string_view multisig_url = "/cosmos.crypto.multisig.LegacyAminoPubKey";
constexpr std::uint64_t direct_mode = 1;

std::string mode_name(std::int64_t mode)
{
    constexpr std::pair<std::int64_t, std::string_view> names[] = {
        {1, "direct"}, {2, "textual"}, {3, "direct aux"}, {127, "legacy amino JSON"}, {191, "EIP-191"},
    };
    const auto* name = std::ranges::find(names, mode, &std::pair<std::int64_t, std::string_view>::first);
    return name == std::end(names) ? fmt::format("mode {}", mode) : std::string(name->second);
}

void show_single_key(const Record& key, std::string_view label, Rows& rows)
{
    const auto url = key.text(1);
    const bool is_secp256k1 = url == secp256k1_url;
    if (!is_secp256k1 && url != ml_dsa65_url)
        return rows.unknown(label, fmt::format("{} {}", url, base::prefixed_hex(key.bytes(2))));
    const auto record = exact(key.bytes(2), key_bytes, "key");
    if (!record)
        return rows.unknown(label, fmt::format("malformed {} key {}", is_secp256k1 ? "secp256k1" : "ml-dsa-65",
                                               base::prefixed_hex(key.bytes(2))));
    const auto bytes = record->bytes(1);
    rows.push(label, is_secp256k1 ? "secp256k1 " + base::hex(bytes)
                                  : fmt::format("ml-dsa-65 ({} bytes, sha256 {})", bytes.size(),
                                                base::hex(base::sha256(bytes))));
}

void show_key(const Record& key, std::string_view label, Rows& rows)
{
    if (key.text(1) != multisig_url)
        return show_single_key(key, label, rows);
    const auto record = exact(key.bytes(2), multisig_key, "multisig key");
    if (!record)
        return rows.unknown(label, "malformed multisig key " + base::prefixed_hex(key.bytes(2)));
    const auto members = record->list(2);
    rows.push(label, fmt::format("multisig {} of {}", record->integer(1), members.size()));
    for (std::size_t i = 0; i < members.size(); ++i)
        show_single_key(proto::read(members[i], any), join(label, fmt::format("Member {}", i + 1)), rows);
}

std::string mode_of(ByteView mode)
{
    return mode_name(static_cast<std::int64_t>(proto::read(mode, single).integer(1)));
}

// Which members of a multisig key sign, as a row of bits, and how each of them does.
void show_members(ByteView members, std::string_view label, Rows& rows)
{
    const auto record = proto::read(members, multi);
    const auto bits = proto::read(record.bytes(1), bit_array);
    std::vector<std::string> modes;
    for (const auto item : record.list(2)) {
        const auto mode = proto::read(item, mode_info);
        if (!mode.has(1))
            return rows.unknown(label, "multisig " + base::prefixed_hex(members));
        modes.push_back(mode_of(mode.bytes(1)));
    }
    const auto bits_text = fmt::format("{} ({} in the last byte)", base::prefixed_hex(bits.bytes(2)), bits.integer(1));
    rows.push(label, fmt::format("multisig, by the members {}: {}", bits_text, fmt::join(modes, ", ")));
}

void show_signer(const Record& signer, std::string_view prefix, Rows& rows)
{
    const auto key_label = join(prefix, "Public key");
    if (signer.has(1))
        show_key(proto::read(signer.bytes(1), any), key_label, rows);
    else
        rows.push(key_label, "not included (already on chain)");

    const auto mode_label = join(prefix, "Sign mode");
    const auto mode = proto::read(signer.bytes(2), mode_info);
    if (mode.has(1))
        rows.push(mode_label, mode_of(mode.bytes(1)));
    else if (mode.has(2))
        show_members(mode.bytes(2), mode_label, rows);
    else
        rows.unknown(mode_label, "missing");
    rows.push(join(prefix, "Sequence"), fmt::to_string(signer.integer(3)));
}

bool is_key(const Record& key, const AccountRef& account)
{
    if (key.text(1) != (account.vault == nullptr ? secp256k1_url : ml_dsa65_url))
        return false;
    const auto record = exact(key.bytes(2), key_bytes, "key");
    return record && base::equal(record->bytes(1), account.public_key);
}

bool is_direct(ByteView mode)
{
    const auto info = proto::read(mode, mode_info);
    return info.has(1) && proto::read(info.bytes(1), single).integer(1) == direct_mode;
}

// The modes of a multisig key are those of its members that sign, whom a row of bits names.
bool is_direct_member(ByteView mode, std::size_t member)
{
    const auto record = proto::read(proto::read(mode, mode_info).bytes(2), multi);
    const auto bits = proto::read(record.bytes(1), bit_array).bytes(2);
    const auto is_signer = [&](std::size_t i) { return i / 8 < bits.size() && (bits[i / 8] & (0x80 >> i % 8)) != 0; };
    if (!is_signer(member))
        return false;
    std::size_t place = 0;
    for (std::size_t i = 0; i < member; ++i)
        place += is_signer(i) ? 1 : 0;
    const auto modes = record.list(2);
    return place < modes.size() && is_direct(modes[place]);
}

// Whether the account signs here in direct mode; nothing when it doesn't sign here at all.
Result<std::optional<bool>> signs(const Record& signer, const AccountRef& account)
{
    if (!signer.has(1))
        return std::nullopt;
    const auto key = proto::read(signer.bytes(1), any);
    if (is_key(key, account))
        return is_direct(signer.bytes(2));
    if (key.text(1) != multisig_url)
        return std::nullopt;
    std::optional<std::size_t> member;
    const auto members = TRY(exact(key.bytes(2), multisig_key, "multisig key")).list(2);
    for (std::size_t i = 0; i < members.size(); ++i) {
        if (!is_key(proto::read(members[i], any), account))
            continue;
        if (member)
            return unsupported("this account is a multisig member more than once");
        member = i;
    }
    return member ? std::optional(is_direct_member(signer.bytes(2), *member)) : std::nullopt;
}

// The review.

struct Direct {
    Record doc;
    Record body;
    Record auth;
};

Result<Direct> read(const Request& request)
{
    auto doc = TRY(exact(request.payload, sign_doc, "SignDoc"));
    auto body = TRY(exact(doc.bytes(1), tx_body, "TxBody"));
    auto auth = TRY(exact(doc.bytes(2), auth_info, "AuthInfo"));
    if (!body.has(1))
        return malformed("no messages");
    return Direct{std::move(doc), std::move(body), std::move(auth)};
}

Result<std::size_t> find_signer(const Record& auth, const AccountRef& account)
{
    const auto signers = auth.list(1);
    std::optional<std::size_t> found;
    for (std::size_t i = 0; i < signers.size(); ++i) {
        const auto signer = proto::read(signers[i], signer_info);
        // A lone signer whose key is on the chain already is taken to be the account.
        const auto direct = signers.size() == 1 && !signer.has(1) ? std::optional(is_direct(signer.bytes(2)))
                                                                  : TRY(signs(signer, account));
        if (!direct)
            continue;
        if (!*direct)
            return unsupported("this account's signer info is not SIGN_MODE_DIRECT");
        if (found)
            return unsupported("this account is in more than one signer info");
        found = i;
    }
    if (!found)
        return refuse(DecodeError::Kind::NothingToSign);
    return *found;
}

Result<SignPayload> sign(const Direct& direct, const Request& request)
{
    TRY(find_signer(direct.auth, request.account));
    return Cosmos{base::copy(request.payload), true};
}

Result<void> show(const Direct& direct, const Request&, Review& review)
{
    auto& rows = review.rows;
    TRY(show_record(sign_doc, direct.doc, "", 0, rows));
    TRY(show_record(tx_body, direct.body, "", 0, rows));
    if (direct.auth.has(2))
        TRY(show_record(fee, proto::read(direct.auth.bytes(2), fee), "", 0, rows));
    else
        rows.unknown("Fee", "missing");
    if (direct.auth.has(3)) {
        const auto record = proto::read(direct.auth.bytes(3), tip);
        rows.unknown("Tip (deprecated)",
                     fmt::format("{} from {}", coins(tip_fields[0], record).text(), record.text(2)));
    }
    const auto signers = direct.auth.list(1);
    for (std::size_t i = 0; i < signers.size(); ++i)
        show_signer(proto::read(signers[i], signer_info), fmt::format("Signer {}", i + 1), rows);

    std::vector<std::string_view> names;
    for (const auto message : direct.body.list(1))
        names.push_back(proto::read(message, any).text(1));
    review.title = title(names);
    finish(review);
    return {};
}

bool takes_vault_key(const keldo_keys::registry::DerivationScheme& scheme)
{
    using namespace keldo_keys::registry;
    const auto* pqhd = std::get_if<Pqhd>(&scheme);
    return std::holds_alternative<SecpDerived>(scheme) ||
           (pqhd != nullptr && pqhd->coin_type == 118 && pqhd->label == pqhd_label);
}

constexpr Entry<Direct> direct_document{
    .chain = ChainKind::Cosmos,
    .accounts = {"cosmos", "secp256k1", takes_vault_key, " is not a Cosmos pqhd account of this build"},
    .read = read,
    .sign = sign,
    .show = show,
};

} // namespace

Result<std::size_t> direct_signer_index(ByteView document, const AccountRef& account)
{
    const auto doc = TRY(exact(document, sign_doc, "SignDoc"));
    return find_signer(TRY(exact(doc.bytes(2), auth_info, "AuthInfo")), account);
}

} // namespace keldo_decode::cosmos

namespace keldo_decode::review
{

Result<std::uint64_t> ReviewStore::decode_cosmos_direct(const Request& request, std::uint64_t now)
{
    return insert(cosmos::direct_document, request, now);
}

} // namespace keldo_decode::review
