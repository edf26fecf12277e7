/*
 * Turns the JSON text of an Anchor IDL into an Idl and back, and hashes either form. Tables of
 * json::Field say which keys a record has, while types, lists of fields and accounts, which come
 * in several shapes, have functions of their own that call one another for nested values.
 * decode_idl_data reads the instructions first, completes each with its discriminator and its flat
 * list of accounts, then reads the types and resolves them. compute_idl_hash works on the
 * document's own JSON, whereas idl_hash_of hashes what is written from the records.
 */
#include "trenvik/idl.h"

#include "base/hash.h"
#include "base/hex.h"
#include "base/json_record.h"
#include "base/result.h"
#include "base/text.h"
#include "trenvik/idl_types.h"

#include <algorithm>
#include <map>
#include <utility>

#include <fmt/format.h>

namespace json = base::json;

namespace trenvik
{

using json::Value;

// Types that are read and written by functions of their own, because the tables below can't describe them.
json::Result<void> read_json(Value&& value, IdlType& type);
json::Result<void> read_json(Value&& value, IdlFields& fields);
json::Result<void> read_json(Value&& value, IdlAccount& account);
void to_json(Value& value, const IdlType& type);
void to_json(Value& value, const IdlFields& fields);

// The places match those of Body's alternatives and of the content keys in with_names, so a new
// kind must take the same place in all three.
constexpr std::string_view body_kinds[] = {"struct", "enum", "alias"};

// The pointer carries only a type, so that an overload can be picked without having a Body.
json::Choice json_choice(const IdlTypeDefinition::Body*)
{
    return {"kind", body_kinds};
}

namespace
{

using Kind = IdlType::Kind;

// The names of the kinds of types, in the order of Kind. "pubkey" and "publicKey" are two names of one kind.
constexpr std::string_view keywords[] = {"array",  "bool", "bytes", "defined", "f32",    "f64",    "i128",
                                         "i16",    "i32",  "i64",   "i8",      "option", "pubkey", "publicKey",
                                         "string", "u128", "u16",   "u32",     "u64",    "u8",     "vec"};
// The place of "pubkey". The keyword behind it has no Kind of its own, so from there on keywords
// and kinds are one place apart.
constexpr std::size_t second_name = 12;

Kind kind_of(std::size_t keyword)
{
    // "pubkey" at 12 stays 12 and "publicKey" at 13 becomes 12, so both are PublicKey; "string" at
    // 14 becomes 13, which is String.
    return static_cast<Kind>(keyword > second_name ? keyword - 1 : keyword);
}

std::string keyword_of(Kind kind)
{
    const auto place = static_cast<std::size_t>(kind);
    // PublicKey, 12, goes to place 13 and is written as "publicKey" even if the document said
    // "pubkey", so both spellings end in the same JSON.
    return std::string(keywords[place >= second_name ? place + 1 : place]);
}

bool has_element(Kind kind)
{
    // A kind listed here must get its element in read_json, since to_json takes element.front()
    // without asking.
    return kind == Kind::Array || kind == Kind::Option || kind == Kind::Vec;
}

constexpr json::Field field_fields[] = {
    json::field<&IdlField::name>("name"),
    json::field<&IdlField::type>("type"),
};

// A field that may be missing at the end of a record written as an array.
constexpr json::Field ending(json::Field field)
{
    field.may_end = true;
    return field;
}

// The name must come first, because only the ending of an array may be left out: ["Market"] is a
// variant without fields.
constexpr json::Field variant_fields[] = {
    json::field<&IdlEnumVariant::name>("name"),
    ending(json::omittable<&IdlEnumVariant::fields>("fields")),
};
constexpr json::Field struct_fields[] = {json::field<&IdlTypeDefinition::Struct::fields>("fields", false)};
constexpr json::Field enum_fields[] = {json::field<&IdlTypeDefinition::Enum::variants>("variants")};
constexpr json::Field alias_fields[] = {json::field<&IdlTypeDefinition::Alias::value>("value")};

// A body written as an array is its kind and its content.
json::Result<Value> with_names(Value&& body)
{
    // The array ["enum", [...]] has kind 1 and becomes {"kind": "enum", "variants": [...]}. A body
    // that is no array passes unchanged.
    constexpr std::string_view contents[] = {"fields", "variants", "value"};
    if (!body.is_array())
        return std::move(body);
    if (body.size() != 2)
        return json::refuse(
            fmt::format("invalid length {}, expected struct IdlTypeDefinitionType with 2 elements", body.size()));
    const auto kind = TRY(json::read_name(std::move(body[0]), body_kinds));
    return Value{{"kind", body_kinds[kind]}, {contents[kind], std::move(body[1])}};
}

constexpr json::Field body_field()
{
    // Only the reading is replaced, because an array must become an object with names before
    // json::read can choose the alternative by its kind.
    auto field = json::field<&IdlTypeDefinition::type>("type");
    field.read = [](void* definition, Value&& body) -> json::Result<void> {
        static_cast<IdlTypeDefinition*>(definition)->type =
            TRY(json::read<IdlTypeDefinition::Body>(TRY(with_names(std::move(body)))));
        return {};
    };
    return field;
}

constexpr json::Field definition_fields[] = {
    json::field<&IdlTypeDefinition::name>("name"),
    body_field(),
};

// Written only where it is set.
template<bool IdlAccount::* Mark>
constexpr json::Field mark(std::string_view key)
{
    auto field = json::field<Mark>(key, false);
    // A false mark becomes null in the function below and is left out, so an account with "isMut":
    // false and one without that key give the same JSON.
    field.omits_null = true;
    field.write = [](const void* account) {
        return static_cast<const IdlAccount*>(account)->*Mark ? Value(true) : Value();
    };
    return field;
}

// Documents have two names for each mark. The members of groups are only read and never written, so the hash of an Idl
// doesn't cover them.
constexpr json::Field account_fields[] = {
    json::field<&IdlAccount::name>("name"),
    mark<&IdlAccount::is_mut>("isMut"),
    mark<&IdlAccount::is_signer>("isSigner"),
    mark<&IdlAccount::is_optional>("isOptional"),
    json::readable<&IdlAccount::is_mut>("writable", false),
    json::readable<&IdlAccount::is_signer>("signer", false),
    json::readable<&IdlAccount::is_optional>("optional", false),
    json::readable<&IdlAccount::members>("accounts"),
};
constexpr json::Field instruction_fields[] = {
    json::field<&IdlInstruction::name>("name"),
    json::field<&IdlInstruction::discriminator>("discriminator"),
    json::field<&IdlInstruction::accounts>("accounts"),
    json::field<&IdlInstruction::args>("args"),
};

} // namespace

// With constinit the compiler refuses a record that would need code to run at start-up, so the
// records are ready before any object that is built then.
constinit const json::Record IdlField::record{"IdlField", field_fields, true};
constinit const json::Record IdlEnumVariant::record{"IdlEnumVariant", variant_fields, true};
constinit const json::Record IdlTypeDefinition::Struct::record{"IdlTypeDefinitionType", struct_fields, true};
constinit const json::Record IdlTypeDefinition::Enum::record{"IdlTypeDefinitionType", enum_fields, true};
constinit const json::Record IdlTypeDefinition::Alias::record{"IdlTypeDefinitionType", alias_fields, true};
constinit const json::Record IdlTypeDefinition::record{"IdlTypeDefinition", definition_fields, true};
constinit const json::Record IdlAccount::record{"IdlAccount", account_fields, true};
constinit const json::Record IdlInstruction::record{"IdlInstruction", instruction_fields, true};

namespace
{

json::Result<void> read_name(Value&& reference, IdlType& type)
{
    // Kept so that to_json can give back the document's form. Other members of the object are
    // dropped.
    type.name_in_object = reference.is_object();
    // For an object without this member, [] adds a null, which the check below then refuses
    // because it is no string.
    auto& name = type.name_in_object ? reference["name"] : reference;
    if (!name.is_string())
        return json::refuse("data did not match any variant of untagged enum Defined");
    type.name = std::move(name.get_ref<std::string&>());
    return {};
}

json::Result<void> read_array(Value&& payload, IdlType& type)
{
    auto items = TRY(json::read_list(std::move(payload)));
    if (items.size() != 2)
        return json::refuse(
            fmt::format("invalid length {}, expected tuple variant IdlType::Array with 2 elements", items.size()));
    // ["u8", 32] gives the element u8 and the length 32. The element is read as a type in turn, so
    // arrays can hold arrays.
    type.element.push_back(TRY(json::read<IdlType>(std::move(items[0]))));
    type.length = TRY(json::read_unsigned(items[1], 64));
    return {};
}

} // namespace

json::Result<void> read_json(Value&& value, IdlType& type)
{
    const bool has_payload = value.is_object();
    if (has_payload && value.size() != 1)
        return json::refuse("invalid value: map, expected map with a single key");
    // The key is copied, so that the payload stays in value for the steps below; a keyword that
    // stands alone can be moved out.
    type.kind = kind_of(TRY(json::read_name(has_payload ? Value(value.begin().key()) : std::move(value), keywords)));
    const bool needs_payload = has_element(type.kind) || type.kind == Kind::Defined;
    // "vec" alone stops here, because its element would stay empty while later code relies on
    // element.front().
    if (!has_payload && needs_payload)
        return json::refuse(fmt::format("invalid type: unit variant, expected {} variant",
                                        type.kind == Kind::Array ? "tuple" : "newtype"));
    if (!has_payload)
        return {};
    auto& payload = *value.begin();
    if (type.kind == Kind::Array)
        return read_array(std::move(payload), type);
    if (type.kind == Kind::Defined)
        return read_name(std::move(payload), type);
    if (needs_payload)
        type.element.push_back(TRY(json::read<IdlType>(std::move(payload))));
    else if (!payload.empty()) // null, or an object without members
        return json::mismatch(payload, "unit");
    return {};
}

// An account written as an array has its name and its marks, but no second names and no members.
json::Result<void> read_json(Value&& value, IdlAccount& account)
{
    // The span covers the name, isMut, isSigner and isOptional, so ["payer", true, true, false] is
    // a writable signer. These four must stay first in account_fields, in this order.
    static constexpr json::Record in_order{"IdlAccount", std::span(account_fields).first(4)};
    return json::read_record(&account, value.is_array() ? in_order : IdlAccount::record, std::move(value));
}

// Fields with names are objects or arrays; an object that has no name among its members is a type.
json::Result<void> read_json(Value&& value, IdlFields& fields)
{
    auto items = TRY(json::read_list(std::move(value)));
    // One item without a name makes the whole list nameless. An object with "name" and "type" in
    // such a list is then refused, since a type may have only one key. An empty list counts as
    // having names.
    fields.have_names =
        std::ranges::all_of(items, [](const Value& item) { return item.is_array() || item.contains("name"); });
    for (auto& item : items) {
        auto& field = fields.items.emplace_back();
        if (fields.have_names)
            field = TRY(json::read<IdlField>(std::move(item)));
        else
            field.type = TRY(json::read<IdlType>(std::move(item)));
    }
    return {};
}

void to_json(Value& value, const IdlType& type)
{
    // Stays null for a kind without payload, which is written as its bare keyword: "u64", but
    // {"array": ["u8", 32]}. Turning an element into a Value calls this function again.
    Value payload;
    if (type.kind == Kind::Defined)
        payload = type.name_in_object ? Value{{"name", type.name}} : Value(type.name);
    else if (type.kind == Kind::Array)
        payload = Value::array({type.element.front(), type.length});
    else if (has_element(type.kind))
        payload = type.element.front();
    const auto keyword = keyword_of(type.kind);
    value = payload.is_null() ? Value(keyword) : Value{{keyword, std::move(payload)}};
}

void to_json(Value& value, const IdlFields& fields)
{
    value = Value::array();
    // Fields without names are written as bare types, since IdlField's record would add a name
    // that the document didn't have.
    for (const auto& field : fields.items)
        value.push_back(fields.have_names ? json::write(field) : json::write(field.type));
}

namespace
{

// Points into the instruction's accounts, so it is good only while that list stays unchanged.
struct Member {
    std::string group; // with a point behind it
    const IdlAccount* account;
};

void list_members(const std::vector<IdlAccount>& accounts, const std::string& group, std::vector<Member>& members)
{
    for (const auto& account : accounts) {
        // Only the nearest group's name is passed down: an account in group "b" within group "a"
        // gets "b.", not "a.b.". A group with no members leaves no position.
        if (account.members)
            list_members(*account.members, account.name + ".", members);
        else
            members.push_back({group, &account});
    }
}

std::vector<IdlAccount> positions_of(const std::vector<IdlAccount>& accounts)
{
    std::vector<Member> members;
    list_members(accounts, "", members);
    // Counted before any name is given, because whether a name needs its group in front depends on
    // later accounts too. The keys borrow the accounts' names.
    std::map<std::string_view, int> uses;
    for (const auto& member : members)
        ++uses[member.account->name];
    std::map<std::string, int> taken;
    std::vector<IdlAccount> positions;
    for (const auto& [group, account] : members) {
        // An "owner" in each of the groups "deposit" and "withdraw" becomes "deposit.owner" and
        // "withdraw.owner". One outside any group stays "owner", as its group is empty.
        const auto full = uses[account->name] > 1 ? group + account->name : account->name;
        // Adding to a std::map keeps references to its elements valid, so count can be used while
        // the loop below adds names.
        auto& count = taken[full];
        positions.push_back(*account);
        auto& name = positions.back().name = full;
        // The first "owner" makes count 1 and keeps its name; the second makes it 2 and becomes
        // "owner (2)". If that name is taken, emplace fails and "owner (3)" is tried. A successful
        // emplace also reserves the new name against later accounts.
        while (++count > 1 && !taken.emplace(name = fmt::format("{} ({})", full, count), 1).second) {
        }
    }
    return positions;
}

template<class T>
IdlResult<std::vector<T>> read_all(Value& document, const char* key)
{
    const auto list = document.find(key);
    if (list == document.end())
        return std::unexpected(fmt::format("key '{}' not found in uploaded IDL", key));
    if (!list->is_array())
        return std::unexpected(fmt::format("value for key '{}' must be a JSON array", key));
    // Moves the list out of the document, so a key can be read only once.
    auto records = json::from_value<std::vector<T>>(std::move(*list));
    if (!records)
        return std::unexpected(
            fmt::format("failed to parse {} array in uploaded IDL with error: {}", key, records.error()));
    return *std::move(records);
}

// A name as the source of a program has it: "initializeMarketV2" is "initialize_market_v2" there.
std::string snake_case(std::string_view name)
{
    std::string out;
    for (const char c : name) {
        const bool is_capital = c >= 'A' && c <= 'Z';
        // A leading capital gets no underscore, but each later one does, even in a row: "setURL"
        // gives "set_u_r_l". A name already in snake case stays as it is.
        if (is_capital && !out.empty())
            out += '_';
        out += is_capital ? static_cast<char>(c - 'A' + 'a') : c;
    }
    return out;
}

std::string hash(std::string_view text)
{
    return base::hex(base::sha256(base::bytes_of(text)));
}

} // namespace

IdlResult<Idl> decode_idl_data(std::string_view document)
{
    // The settings must stay equal to those in compute_idl_hash, so that the hash speaks of the
    // same content that is decoded here.
    auto parsed = json::parse(document, json::Numbers::Any, json::Repeats::Replace);
    if (!parsed || !parsed->is_object())
        return std::unexpected("unable to parse IDL: Invalid JSON with error: " +
                               (parsed ? "expected an object" : parsed.error()));
    Idl idl;
    idl.instructions = TRY(read_all<IdlInstruction>(*parsed, "instructions"));
    for (auto& instruction : idl.instructions) {
        // A discriminator in the document takes precedence. An instruction with neither a
        // discriminator nor a name makes the whole document fail.
        if (!instruction.discriminator)
            instruction.discriminator = TRY(compute_default_anchor_discriminator(instruction.name));
        instruction.positions = positions_of(instruction.accounts);
    }
    // Asked first, because read_all treats a missing key as an error and a document may do without
    // types.
    if (parsed->contains("types"))
        idl.types = TRY(read_all<IdlTypeDefinition>(*parsed, "types"));
    // Comes last because it is given both lists. A defined type refers to its definition by place,
    // not by pointer, so the Idl can still be moved afterwards.
    TRY(resolve_types(idl));
    return idl;
}

IdlResult<base::Bytes> compute_default_anchor_discriminator(std::string_view instruction_name)
{
    if (instruction_name.empty())
        return std::unexpected(
            "attempted to compute the default anchor instruction discriminator for an instruction with no name");
    // For "initializeMarketV2" the hashed text is "global:initialize_market_v2", and the first 8
    // of the digest's 32 bytes are kept.
    const auto digest = base::sha256(base::bytes_of("global:" + snake_case(instruction_name)));
    return base::Bytes(digest.begin(), digest.begin() + 8);
}

std::string idl_json(const Idl& idl)
{
    // Discriminators were filled in when decoding, so a document that spells out the default gives
    // the same text as one that leaves it out.
    Value document{{"instructions", json::write(idl.instructions)}};
    if (!idl.types.empty())
        document["types"] = json::write(idl.types);
    return document.dump();
}

std::string compute_idl_hash(std::string_view document)
{
    const auto parsed = json::parse(document, json::Numbers::Any, json::Repeats::Replace);
    // A text that is no JSON gets a hash as well, so this has no failure to report. Keys that the
    // records ignore count here, unlike in idl_hash_of.
    return hash(parsed ? parsed->dump() : base::without_whitespace(document));
}

std::string idl_hash_of(const Idl& idl)
{
    return hash(idl_json(idl));
}

} // namespace trenvik
