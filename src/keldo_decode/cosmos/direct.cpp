/*
 * Turns a protocol buffers SignDoc into rows for review and into the payload to sign. read takes
 * the document apart into doc, body and auth info and refuses any of them that isn't canonical;
 * show and sign then work on these records. show_record walks a table and, for messages, goes
 * through show_message and show_known back to itself, so an authz message shows those it runs.
 * Inner messages get a softer check: what can't be decoded is shown as an unknown row instead of
 * being refused. is_transaction stands apart and only tells whether some bytes look like a
 * transaction in one of its signed forms.
 */
#include "base/hex.h"
#include "base/text.h"
#include "keldo_decode/cosmos.h"
#include "keldo_decode/cosmos/catalogue.h"
#include "keldo_decode/cosmos/signers.h"
#include "keldo_decode/review/store.h"

#include <algorithm>

#include <fmt/format.h>

namespace keldo_decode::cosmos
{
namespace
{

using namespace review;
using base::ByteView;

// The document that is signed, and what it consists of.

constexpr Field timestamp_fields[] = {{1, Type::Int64, "seconds"}, {2, Type::Int32, "nanos"}};
// Seconds must come before nanoseconds, because content() takes the two fields by position.
constexpr Table timestamp{timestamp_fields};

// The first two are hidden because show() goes through the records inside them on its own.
constexpr Field sign_doc_fields[] = {
    {1, Type::Bytes, "body_bytes", "", Show::Hidden},
    {2, Type::Bytes, "auth_info_bytes", "", Show::Hidden},
    {3, Type::Text, "chain_id", "Chain ID"},
    {4, Type::Uint64, "account_number", "Account number"},
    {5, Type::Uint64, "sequence"},
    {6, Type::Bytes, "tip"},
};
// With only four fields known, a document that has a sequence or a tip differs from its canonical
// form, and exact refuses it.
constexpr Table sign_doc{std::span(sign_doc_fields).first(4)};

// Also takes what is signed where somebody else pays the fee ("direct aux"). That document has all six fields, and the
// second one holds the signer's key.
constexpr Table any_sign_doc{sign_doc_fields};

// The message and extension fields hold type names with raw bytes, so the check of the body
// doesn't look into the messages themselves; show_known does that for each known type.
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

// show() picks the amount as the first entry of this array, so it has to stay there.
constexpr Field tip_fields[] = {
    {1, Type::Record, "amount", "Tip (deprecated)", Show::Coins, &coin, true},
    {2, Type::Text, "tipper", "Tipper"},
};
constexpr Table tip{tip_fields};

// This table serves for checking and reading only. Nothing walks it for rows: show() takes fields
// 1, 2 and 3 out by number, so a field added here needs its own code there.
constexpr Field auth_info_fields[] = {
    {1, Type::Record, "signer_infos", "", Show::Hidden, &signer_info, true},
    {2, Type::Record, "fee", "", Show::Hidden, &fee},
    {3, Type::Record, "tip", "", Show::Hidden, &tip},
};
constexpr Table auth_info{auth_info_fields};

// Messages.

std::string as_text(const Field& field, const Record& record)
{
    // For text this is simply 0 and goes unused.
    const auto number = record.integer(field.number);
    switch (field.type) {
    case Type::Text:
        return std::string(record.text(field.number));
    case Type::Bool:
        return number != 0 ? "yes" : "no";
    case Type::Int32:
    case Type::Int64:
        // Negative numbers are stored sign-extended to 64 bits, so the cast brings them back:
        // 0xffffffffffffffff gives "-1".
        return fmt::to_string(static_cast<std::int64_t>(number));
    default:
        // Bytes and records would come out as "0" here, so a field of those types needs a way of
        // showing that content() or show_record handles by itself.
        return fmt::to_string(number);
    }
}

Coins coins(const Field& field, const Record& record)
{
    Coins coins;
    for (const auto item : record.list(field.number)) {
        // The list comes from a canonical record, so its items were walked with the same coin
        // table and can be read without a check.
        const auto one = proto::read(item, coin);
        coins.add(one.text(2), one.text(1));
    }
    return coins;
}

Content content(const Field& field, const Record& record)
{
    // The canonical form leaves out zeros and empty text, so a field that isn't there may just
    // hold its default.
    const bool is_set = record.has(field.number);
    switch (field.show) {
    case Show::VoteOption: {
        const auto option = vote_option(record.integer(field.number));
        // A number without a name is still shown, but marked as not understood.
        return option.empty() ? Content{as_text(field, record), true, false} : Content{std::string(option)};
    }
    case Show::Coins:
        // This counts as set even for an empty list, which then reads "none".
        return {coins(field, record).text()};
    case Show::Height:
    case Show::Time: {
        // If the field is missing, empty bytes are read, and both numbers come out as "0".
        const auto pair = proto::read(record.bytes(field.number), *field.within);
        const auto& names = field.within->fields;
        const auto first = as_text(names[0], pair);
        const auto second = as_text(names[1], pair);
        // A time is shown whenever it is present, even as zeros, since an empty record is kept in
        // the canonical form. A height of 0-0 is left out instead.
        if (field.show == Show::Time)
            return {fmt::format("{}s {}ns (unix)", first, second), is_set};
        return {fmt::format("{}-{}", first, second), first != "0" || second != "0"};
    }
    case Show::ContractCall: {
        const auto bytes = record.bytes(field.number);
        // The call is marked as not understood even when it is readable text. Bytes that aren't
        // UTF-8 are given in hex.
        return {base::is_utf8(base::text_of(bytes)) ? std::string(base::text_of(bytes)) : base::prefixed_hex(bytes),
                true, false};
    }
    // With each value named and no default, a compiler can warn when a new one is added to Show.
    case Show::Plain:
    case Show::IfSet:
    case Show::Front:
    case Show::Shares:
    case Show::BankEntries:
    case Show::Hidden:
    case Show::Messages:
    case Show::Extensions:
        break;
    }
    // Only IfSet drops a missing field; a plain one gets its row with the default, such as "0" for
    // an account number.
    return {as_text(field, record), is_set || field.show != Show::IfSet};
}

// Declared ahead because show_record and show_message call each other, the latter by way of
// show_known.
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
            // Once the rows are full, going on would add nothing, so this stops early without
            // reporting an error.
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
    // The value was only opaque bytes to the checks before, so this is the first time its fields
    // are read.
    const auto canonical = proto::canonical(value, type.table);
    if (!canonical)
        return malformed(fmt::format("{} does not parse", type.type_url));
    if (!base::equal(*canonical, value))
        rows.unknown(join(prefix, "Undecoded fields"), "present in " + base::prefixed_hex(value));
    // The record points into canonical, which has to live until the rows are made.
    const auto record = proto::read(*canonical, type.table);
    const auto& last = type.table.fields.back();
    const bool runs_others = last.show == Show::Messages;
    // Top messages come with depth 0. An exec there shows its content at depth 1, the next at 2
    // and a third at 3, so three nested levels pass and a fourth is refused.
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
    // The forms for JSON have an empty type URL, and a message without a name would match the
    // first of them if this weren't tested.
    if (!name.empty() && type != types.end())
        return show_known(*type, message.bytes(2), prefix, depth, rows);
    // An unknown type isn't an error: its name and its whole value are shown, both marked as
    // undecoded.
    rows.unknown(join(prefix, "Type"), name, Completeness::Undecoded);
    rows.unknown(join(prefix, "Value"), base::prefixed_hex(message.bytes(2)), Completeness::Undecoded);
    return {};
}

// The review.

struct Direct {
    // The records hold views into the request's payload, not copies, so they must not outlive it.
    Record doc;
    Record body;
    Record auth;
};

Result<Direct> read(const Request& request)
{
    auto doc = TRY(exact(request.payload, sign_doc, "SignDoc"));
    auto body = TRY(exact(doc.bytes(1), tx_body, "TxBody"));
    auto auth = TRY(exact(doc.bytes(2), auth_info, "AuthInfo"));
    // A missing body ends here too: its empty bytes are canonical, but hold no messages.
    if (!body.has(1))
        return malformed("no messages");
    return Direct{std::move(doc), std::move(body), std::move(auth)};
}

Result<SignPayload> sign(const Direct& direct, const Request& request)
{
    // The signers in the auth info have to fit the account of the request before a payload is
    // made.
    TRY(check_signer(direct.auth.list(1), request.account));
    // What gets signed is the payload as it came, byte for byte, and not a form written anew.
    return Cosmos{base::copy(request.payload), true};
}

Result<void> show(const Direct& direct, const Request&, Review& review)
{
    auto& rows = review.rows;
    TRY(show_record(sign_doc, direct.doc, "", 0, rows));
    TRY(show_record(tx_body, direct.body, "", 0, rows));
    // A fee that is missing gets a row of its own, so that its absence can be seen.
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
    // Only the outermost messages count for the title; those within an exec appear in the rows
    // alone.
    for (const auto message : direct.body.list(1))
        names.push_back(proto::read(message, any).text(1));
    review.title = title(names);
    finish(review);
    return {};
}

// Each SecpDerived key is taken, but a Pqhd key only with coin type 118 and the expected label.
// get_if gives null for other schemes, hence the test before its members are used.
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

// The chain builds the outermost document itself to check the signature, so a transaction has only one encoding. As
// JSON, it begins with the account's number and the chain's name.
bool is_transaction(ByteView document)
{
    // Zero bytes are a canonical document as well, so the chain ID is what tells a transaction
    // from nothing. Once the bytes parse this way, the forms below aren't tried.
    if (const auto doc = exact(document, any_sign_doc, "SignDoc"))
        return !doc->text(3).empty();
    constexpr std::string_view textual = "\xa1\x01"; // a list of what is shown to people, in CBOR
    const auto text = base::text_of(document);
    if (text.starts_with(textual))
        return true;
    constexpr std::string_view account = R"({"account_number":")", chain = R"(","chain_id":")";
    // The pattern starts with the quote that closes the account number. The character after it
    // must not be another quote, which would mean an empty chain ID: "cosmoshub-4" passes, ""
    // doesn't.
    const auto found = text.find(chain);
    return text.starts_with(account) && found != text.npos && text.substr(found + chain.size(), 1) != "\"";
}

} // namespace keldo_decode::cosmos

namespace keldo_decode::review
{

Result<std::uint64_t> ReviewStore::decode_cosmos_direct(const Request& request, std::uint64_t now)
{
    return insert(cosmos::direct_document, request, now);
}

} // namespace keldo_decode::review
