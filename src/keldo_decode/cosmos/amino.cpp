/*
 * Turns a Cosmos sign document in amino JSON into a review, and refuses any text that isn't in
 * canonical form. `read` parses the payload, writes it out again and compares the two. `show` then
 * walks the document by tables of fields, through its messages to the fee, and messages inside
 * messages lead back to `show_message`. Keys that a table doesn't list become rows of unknown
 * content instead of being dropped. The order inside `show` matters, because its last steps use
 * parts of the document that only the earlier ones have checked.
 */
#include "base/json.h"
#include "base/text.h"
#include "keldo_decode/cosmos.h"
#include "keldo_decode/cosmos/catalogue.h"
#include "keldo_decode/review/store.h"

#include <algorithm>

#include <fmt/format.h>
#include <nlohmann/json.hpp>

namespace keldo_decode::cosmos::amino
{
namespace
{

using namespace review;
using base::json::Value;

// Hides the outer function of the same name, so that each reason given below also names the
// format.
std::unexpected<DecodeError> malformed(std::string_view reason)
{
    return keldo_decode::malformed(fmt::format("amino JSON: {}", reason));
}

// The one form in which a document is signed: members in the order of their keys, no white space, whole numbers.

constexpr std::int64_t largest_exact = std::int64_t{1} << 53;

Result<void> write_string(std::string_view text, std::string& out)
{
    constexpr std::pair<char32_t, std::string_view> escapes[] = {
        {'"', "\\\""},    {'\\', "\\\\"},   {'\n', "\\n"},    {'\r', "\\r"},       {'\t', "\\t"},
        {'<', "\\u003c"}, {'>', "\\u003e"}, {'&', "\\u0026"}, {0x2028, "\\u2028"}, {0x2029, "\\u2029"},
    };
    out += '"';
    while (!text.empty()) {
        // `take_character` shortens `text` by one character, so the difference between the two
        // lengths is that character's size in bytes, 2 for é. This copies the character without
        // encoding it again.
        const auto start = text;
        const auto character = base::take_character(text);
        // The table is searched first, so newline, carriage return and tab are escaped, and only
        // the other control characters reach the refusal below.
        const auto* escape = std::ranges::find(escapes, character, &std::pair<char32_t, std::string_view>::first);
        if (escape != std::end(escapes))
            out += escape->second;
        else if (character < ' ')
            return malformed("control character in string");
        else
            out += start.substr(0, start.size() - text.size());
    }
    out += '"';
    return {};
}

Result<void> canonical(const Value& value, std::string& out)
{
    if (value.is_string())
        return write_string(value.get_ref<const std::string&>(), out);
    if (!value.is_structured()) {
        // 9007199254740992, which is 2^53, passes and 9007199254740993 doesn't, as a double can't
        // hold each whole number beyond that. The signed branch needs only a lower bound, because
        // nlohmann's parser stores numbers from 0 up as unsigned. A fraction is in neither branch
        // and counts as inexact.
        const bool is_exact = value.is_number_unsigned()
                                  ? value.get<std::uint64_t>() <= largest_exact
                                  : value.is_number_integer() && value.get<std::int64_t>() >= -largest_exact;
        // `is_exact` is also false for true, false and null, so the kind has to be asked for again
        // here.
        if (value.is_number() && !is_exact)
            return malformed("number outside the exact integer range");
        out += value.dump();
        return {};
    }
    if (value.is_array()) {
        out += '[';
        for (const auto& item : value) {
            // Comparing addresses finds the first item, the only one without a comma before it.
            out += &item == &value.front() ? "" : ",";
            TRY(canonical(item, out));
        }
        out += ']';
        return {};
    }
    // Pointers are sorted instead of members, which copies no subtree and leaves the parsed value
    // as it is. Keys compare byte by byte, so `Z` comes before `a`.
    std::vector<const Value::object_t::value_type*> members;
    for (const auto& member : value.get_ref<const Value::object_t&>())
        members.push_back(&member);
    std::ranges::sort(members, {}, [](const auto* member) -> std::string_view { return member->first; });
    out += '{';
    for (const auto* member : members) {
        out += member == members.front() ? "" : ",";
        TRY(write_string(member->first, out));
        out += ':';
        TRY(canonical(member->second, out));
    }
    out += '}';
    return {};
}

// Fields.

const Value* find(const Value& object, std::string_view name)
{
    // A null pointer means that the key is absent. A key that holds a JSON null gives a valid
    // pointer, which most readers below refuse as the wrong type.
    const auto found = object.find(name);
    return found == object.end() ? nullptr : &*found;
}

bool has(const Table& table, std::string_view name)
{
    return std::ranges::find(table.fields, name, &Field::name) != table.fields.end();
}

Result<void> check_object(const Value& value, std::string_view what)
{
    if (!value.is_object())
        return malformed(fmt::format("{} is not an object", what));
    return {};
}

// An object that holds these keys and no others.
Result<void> check_keys(const Value& value, std::initializer_list<std::string_view> keys, std::string_view what)
{
    TRY(check_object(value, what));
    // Only surplus keys are refused. A missing key passes, and the caller has to deal with it.
    for (const auto& [key, member] : value.items()) {
        if (std::ranges::find(keys, key) == keys.end())
            return malformed(fmt::format("unexpected key in {}", what));
    }
    return {};
}

Result<std::string> read_text(const Value* value, std::string_view name)
{
    // Amino JSON leaves out empty fields, so an absent text is read as the empty one. Callers for
    // which absence is an error must test for it themselves.
    if (value == nullptr)
        return "";
    if (!value->is_string())
        return malformed(fmt::format("{} is not a string", name));
    return value->get<std::string>();
}

Result<std::string> read_integer(const Value* value, std::string_view name)
{
    if (value == nullptr)
        return "0";
    // The number 5 and the string "5" both give the text 5. A negative number is neither unsigned
    // nor a string, so it is refused below.
    if (value->is_number_unsigned())
        return value->dump();
    if (!value->is_string() || !base::is_digits(value->get_ref<const std::string&>()))
        return malformed(fmt::format("{} is not an integer", name));
    return value->get<std::string>();
}

Result<void> add_coin(const Value& value, Coins& coins)
{
    TRY(check_keys(value, {"amount", "denom"}, "coin"));
    const auto amount = TRY(read_text(find(value, "amount"), "amount"));
    coins.add(amount, TRY(read_text(find(value, "denom"), "denom")));
    return {};
}

Result<std::string> read_coins(const Value* value, std::string_view name, bool is_list)
{
    Coins coins;
    // Go writes a nil slice as null, so null is an empty list here. For a single coin null is
    // refused, and only an absent key means none.
    if (value == nullptr || (is_list && value->is_null()))
        return coins.text();
    if (is_list ? !value->is_array() : !value->is_object())
        return malformed(fmt::format("{} is not a coin {}", name, is_list ? "array" : "object"));
    if (!is_list)
        TRY(add_coin(*value, coins));
    // A single coin has been added already. The empty array keeps the loop from walking over the
    // members of that coin's object.
    for (const auto& item : is_list ? *value : Value::array())
        TRY(add_coin(item, coins));
    return coins.text();
}

Result<Content> read_height(const Value* value, std::string_view name)
{
    if (value == nullptr)
        return Content{"", false};
    TRY(check_keys(*value, {"revision_number", "revision_height"}, name));
    const auto number = TRY(read_integer(find(*value, "revision_number"), "revision_number"));
    const auto height = TRY(read_integer(find(*value, "revision_height"), "revision_height"));
    // A height of 0-0 is marked like an absent one, with false, while 0-500 and 1-0 are marked
    // with true.
    return Content{fmt::format("{}-{}", number, height), number != "0" || height != "0"};
}

Content read_vote(const Value* value)
{
    constexpr std::string_view names[] = {"", "Yes", "Abstain", "No", "NoWithVeto"};
    constexpr std::string_view long_names[] = {"VOTE_OPTION_UNSPECIFIED", "VOTE_OPTION_YES", "VOTE_OPTION_ABSTAIN",
                                               "VOTE_OPTION_NO", "VOTE_OPTION_NO_WITH_VETO"};
    // Each option has four spellings: for i = 3 they are the number 3, the string "3", `No` and
    // `VOTE_OPTION_NO`. The count starts at 1, so the unspecified option and the empty name at
    // index 0 never match. They end as unrecognized, as does an absent vote.
    for (std::uint64_t i = 1; value != nullptr && i < std::size(names); ++i) {
        if (*value == i || *value == fmt::to_string(i) || *value == names[i] || *value == long_names[i])
            return {std::string(vote_option(i))};
    }
    return {"unrecognized", true, false};
}

Result<std::string> read_shares(const Value* value, std::string_view name)
{
    const auto text = TRY(read_text(value, name));
    // Without a point this is npos, and the first check below covers the whole text. `12.50` is
    // checked as `12` and `50`, while `1.2.3` fails because `2.3` remains after the first point.
    const auto point = text.find('.');
    if (!base::is_digits(text.substr(0, point)) ||
        (point != text.npos && !base::is_digits(std::string_view(text).substr(point + 1))))
        return malformed(fmt::format("{} is not a decimal string", name));
    return text;
}

Result<Content> content(const Field& field, const Value* value)
{
    switch (field.show) {
    case Show::VoteOption:
        return read_vote(value);
    case Show::Coins:
        return Content{TRY(read_coins(value, field.name, field.is_list))};
    case Show::Shares:
        return Content{TRY(read_shares(value, field.name))};
    case Show::Height:
        return read_height(value, field.name);
    case Show::ContractCall:
        // The call is passed on as its raw JSON, with the same flags as a vote that wasn't
        // recognized.
        return Content{value != nullptr ? value->dump() : "", true, false};
    // These kinds either are read by their type below or are handled by `show_fields` before it
    // gets here. Naming them, with no default, lets a compiler warn when a new kind is added.
    case Show::Plain:
    case Show::IfSet:
    case Show::Front:
    case Show::Time:
    case Show::BankEntries:
    case Show::Hidden:
    case Show::Messages:
    case Show::Extensions:
        break;
    }
    // Only for `IfSet` does an empty text or a 0 turn the flag false. Text and numbers of other
    // kinds keep it true even when the key is absent, with the empty text or 0 as their value.
    const bool may_be_absent = field.show == Show::IfSet;
    if (field.type == Type::Text) {
        auto text = TRY(read_text(value, field.name));
        return Content{text, !may_be_absent || !text.empty()};
    }
    if (field.type == Type::Bool) {
        if (value != nullptr && !value->is_boolean())
            return malformed(fmt::format("{} is not a boolean", field.name));
        // False and an absent key are treated alike, whatever the field's kind.
        return Content{"yes", value != nullptr && *value == true};
    }
    // Whatever is neither text nor boolean is read as a whole number.
    auto number = TRY(read_integer(value, field.name));
    return Content{number, !may_be_absent || number != "0"};
}

// Objects and messages.

constexpr std::string_view no_form = "incomplete or colliding historical message shapes";

// Declared ahead because the calls form a circle: a message shows its fields, and a field can hold
// messages.
Result<void> show_message(const Value& message, std::string_view prefix, int depth, Rows& rows);

// The several parties of an old kind of payment.
Result<void> show_parties(const Field& field, const Value* parties, std::string_view prefix, Rows& rows)
{
    if (parties == nullptr || !parties->is_array())
        return malformed(fmt::format("{} is not an input/output list", field.name));
    if (parties->empty())
        return malformed(fmt::format("{} is empty", field.name));
    for (std::size_t i = 0; i < parties->size(); ++i) {
        const auto& party = (*parties)[i];
        TRY(check_keys(party, {"address", "coins"}, "bank input/output"));
        // `check_keys` has ruled out other keys, so fewer than two members means that one of these
        // is missing. Without this test a missing address would be shown as an empty one.
        if (party.size() < 2)
            return malformed(no_form);
        const auto label = join(prefix, fmt::format("{} {}", field.label, i + 1));
        rows.push(join(label, "Address"), TRY(read_text(find(party, "address"), "address")));
        rows.push(join(label, "Amount"), TRY(read_coins(find(party, "coins"), "coins", true)));
    }
    return {};
}

Result<void> show_messages(const Field& field, const Value* messages, std::string_view prefix, int depth, Rows& rows)
{
    // The depth tells the callers apart: it is 0 for the document's own messages and at least 1
    // inside a message.
    if (messages == nullptr || !messages->is_array() || messages->empty())
        return malformed(depth == 0 ? "no messages" : "MsgExec without messages");
    std::size_t number = 0;
    for (const auto& message : *messages)
        TRY(show_message(message, join(prefix, fmt::format("{} {}", field.label, ++number)), depth, rows));
    return {};
}

Result<void> show_fields(const Table& table, const Value& object, std::string_view prefix, int depth, Rows& rows)
{
    MessageRows lines(rows, prefix);
    // Rows follow the order of the table, not that of the keys in the document.
    for (const auto& field : table.fields) {
        const auto* value = find(object, field.name);
        if (field.show == Show::Messages)
            TRY(show_messages(field, value, prefix, depth, rows));
        else if (field.show == Show::BankEntries)
            TRY(show_parties(field, value, prefix, rows));
        else if (field.show != Show::Hidden)
            lines.add(field, TRY(content(field, value)));
    }
    return {};
}

// Adds a row for each key that isn't known.
void show_rest(const Table& table, const Value& object, std::string_view prefix, Rows& rows)
{
    for (const auto& [key, value] : object.items()) {
        if (!has(table, key))
            rows.unknown(join(prefix, "Field " + key), value.dump());
    }
}

// A stake has its quantity under one of these keys.
constexpr std::string_view quantities[] = {"amount", "value", "shares_amount"};

// Payments and stakes have had several forms. The keys tell them apart and must leave no doubt: some chains would read
// a key that belongs to another form, and others would pass over it.
Result<const MessageType*> find_form(std::string_view name, std::string_view title, const Value& value)
{
    const bool is_payment = title == "Send";
    std::vector<const MessageType*> forms;
    std::vector<std::string_view> keys; // of all forms, but for quantities
    for (const auto& type : message_types()) {
        if (type.title != title)
            continue;
        forms.push_back(&type);
        // For a stake the quantity keys are held back until the end, so that a conflict among them
        // gets an error of its own.
        for (const auto& field : type.table.fields)
            if (is_payment || std::ranges::find(quantities, field.name) == std::end(quantities))
                keys.push_back(field.name);
    }
    // Drops each form that disagrees with the value on even one key, whether the key is missing or
    // surplus. If one form has the keys a and b and another has c and d, a value with a, b and c
    // fits neither.
    const auto keep_fitting = [&](std::span<const std::string_view> some) {
        std::erase_if(forms, [&](const MessageType* form) {
            return std::ranges::any_of(some, [&](auto key) { return value.contains(key) != has(form->table, key); });
        });
    };

    // Keys that belong to none of the forms play no part here; `show_rest` reports them later.
    keep_fitting(keys);
    if (forms.empty())
        return malformed(no_form);
    // The name is tested after the keys, so that an unknown shape and a known shape under the
    // wrong name give different errors.
    std::erase_if(forms, [&](const MessageType* form) { return !form->has_amino_name(name); });
    if (forms.empty())
        return malformed(is_payment ? "bank shape does not match historical message type"
                                    : "staking addresses do not match historical message type");
    // A payment's keys were all compared in the first pass, so no quantity is left to check.
    if (is_payment)
        return forms.front();
    keep_fitting(quantities);
    // Two or more quantity keys at once are a collision. With one or none, the key is wrong for
    // this form or missing.
    if (forms.empty())
        return malformed(std::ranges::count_if(quantities, [&](auto key) { return value.contains(key); }) > 1
                             ? "colliding aliases: amount / value / shares_amount"
                             : "unexpected staking quantity");
    return forms.front();
}

// Whether every message of its type has the field. A message that should run others but holds none is refused
// elsewhere.
bool is_needed(const Field& field)
{
    return field.show != Show::IfSet && field.show != Show::Height && field.show != Show::Messages;
}

// Nothing for a message of which a part is missing: another chain may have it under another key.
Result<const MessageType*> find_type(std::string_view name, const Value& value)
{
    const auto types = message_types();
    const auto type = std::ranges::find_if(types, [&](const MessageType& each) { return each.has_amino_name(name); });
    if (type == types.end())
        return nullptr;
    // A type without a URL marks an older form. If any type of this title is one, the name alone
    // can't decide, and the first match found above only supplies the title.
    const auto is_older_form = [&](const MessageType& each) {
        return each.title == type->title && each.type_url.empty();
    };
    if (std::ranges::any_of(types, is_older_form))
        return find_form(name, type->title, value);
    const bool is_whole = std::ranges::all_of(
        type->table.fields, [&](const Field& field) { return !is_needed(field) || value.contains(field.name); });
    return is_whole ? &*type : nullptr;
}

Result<void> show_message(const Value& message, std::string_view prefix, int depth, Rows& rows)
{
    TRY(check_keys(message, {"type", "value"}, "message"));
    const auto name = TRY(read_text(find(message, "type"), "type"));
    const auto* value = find(message, "value");
    if (value == nullptr)
        return malformed("message without value");
    TRY(check_object(*value, "message value"));

    const auto* type = TRY(find_type(name, *value));
    // An unknown type is no error: its name and its whole value are shown as undecoded, so the
    // reader still sees what would be signed.
    if (type == nullptr) {
        rows.unknown(join(prefix, "Type"), name, Completeness::Undecoded);
        rows.unknown(join(prefix, "Value"), value->dump(), Completeness::Undecoded);
        return {};
    }
    // Bounds the recursion before it goes deeper. If `deepest_exec` were 2, such messages would
    // pass at depths 0 and 1 and fail at 2. Only the last field is looked at, so a table with
    // nested messages must keep them at its end, and no table may be empty.
    if (depth >= deepest_exec && type->table.fields.back().show == Show::Messages)
        return unsupported("authz MsgExec nested too deep");
    rows.push(join(prefix, "Type"), type->title);
    // The depth grows here and nowhere else, once for each message that is entered.
    TRY(show_fields(type->table, *value, prefix, depth + 1, rows));
    show_rest(type->table, *value, prefix, rows);
    return {};
}

// The document.

constexpr Field document_fields[] = {
    {0, Type::Text, "chain_id", "Chain ID"},
    {0, Type::Uint64, "account_number", "Account number"},
    {0, Type::Uint64, "sequence", "Sequence"},
    {0, Type::Record, "msgs", "Message", Show::Messages},
    {0, Type::Text, "memo", "Memo", Show::IfSet},
    {0, Type::Record, "fee", "", Show::Hidden},
    {0, Type::Uint64, "timeout_height", "", Show::Hidden},
};
// The hidden entries must stay in the table, or `show_rest` would report the fee and the timeout
// height as unknown fields.
constexpr Table document_table{document_fields};

Result<Value> read(const Request& request)
{
    const auto text = base::text_of(request.payload);
    auto document = base::json::parse(text, base::json::Numbers::Any);
    if (!document)
        return malformed(document.error());
    std::string written;
    written.reserve(text.size());
    TRY(canonical(*document, written));
    // This one comparison covers white space, the order of keys and the escapes. `{"b":1,"a":2}`
    // is written back as `{"a":2,"b":1}`, so it is refused.
    if (written != text)
        return malformed("not canonical (keys sorted, no whitespace, Go escaping)");
    // An array or a bare string can be canonical too, so the kind is checked separately. `show`
    // looks up keys and needs an object.
    TRY(check_object(*document, "sign doc"));
    return *std::move(document);
}

Result<SignPayload> sign(const Value&, const Request& request)
{
    // The payload's own bytes go on to be signed. `read` has shown them to equal the canonical
    // text, so nothing is written anew.
    return Cosmos{base::copy(request.payload), false};
}

Result<void> show(const Value& document, const Request&, Review& review)
{
    TRY(show_fields(document_table, document, "", 0, review.rows));
    const auto* paid = find(document, "fee");
    if (paid == nullptr)
        return malformed("missing fee");
    TRY(check_object(*paid, "fee"));
    TRY(show_fields(fee, *paid, "", 0, review.rows));
    // The fee's known rows have no prefix, but its unknown keys get one, to tell them from unknown
    // keys of the document itself.
    show_rest(fee, *paid, "Fee", review.rows);
    // Shown whenever the key is present, even with a value of 0, which is why the table hides it
    // and it is handled here.
    if (const auto* height = find(document, "timeout_height"))
        review.rows.push("Timeout height", TRY(read_integer(height, "timeout_height")));
    show_rest(document_table, document, "", review.rows);

    std::vector<std::string_view> names;
    // `at` and `get_ref` would throw on a missing list or a type that isn't a string. By now
    // `show_fields` has required a list with messages, and `show_message` has refused a type of
    // another kind. An absent type was let through, so it becomes an empty name.
    for (const auto& message : document.at("msgs")) {
        const auto* name = find(message, "type");
        names.push_back(name != nullptr ? std::string_view(name->get_ref<const std::string&>()) : "");
    }
    // The names are views into `document`, which must stay unchanged until the title is made.
    review.title = title(names);
    finish(review);
    return {};
}

// The value that `read` returns is what `sign` and `show` take as their first argument, so neither
// has to parse the payload.
constexpr Entry<Value> amino_document{
    .chain = ChainKind::Cosmos,
    .accounts = {"cosmos", "secp256k1", nullptr, ": ML-DSA-65 accounts sign in direct mode only"},
    .read = read,
    .sign = sign,
    .show = show,
};

} // namespace
} // namespace keldo_decode::cosmos::amino

namespace keldo_decode::review
{

// Defined here because `amino_document` is visible only within this file.
Result<std::uint64_t> ReviewStore::decode_cosmos_amino(const Request& request, std::uint64_t now)
{
    return insert(cosmos::amino::amino_document, request, now);
}

} // namespace keldo_decode::review
