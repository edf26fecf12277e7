#include "trenvik/idl.h"

#include "base/hash.h"
#include "base/hex.h"
#include "base/json_record.h"
#include "base/result.h"
#include "base/text.h"

#include <algorithm>
#include <map>
#include <unordered_map>
#include <utility>

#include <fmt/format.h>

namespace json = base::json;
using json::Value;

// What the tables below can't say.
namespace base::json
{

template<>
Result<trenvik::IdlType> read(Value&& value);
template<>
Result<trenvik::IdlFields> read(Value&& value);
template<>
Result<trenvik::IdlTypeDefinition::Body> read(Value&& value);

template<>
Value write(const trenvik::IdlAccount& account);
template<>
Value write(const trenvik::IdlEnumVariant& variant);
template<>
Value write(const trenvik::IdlType& type);
template<>
Value write(const trenvik::IdlFields& fields);
template<>
Value write(const trenvik::IdlTypeDefinition::Body& body);

} // namespace base::json

namespace trenvik
{
namespace
{

using Kind = IdlType::Kind;
using Body = IdlTypeDefinition::Body;

// The kinds of types in their order, with a second name for one of them.
constexpr std::string_view keywords[] = {"array",  "bool", "bytes", "defined", "f32",    "f64",    "i128",
                                         "i16",    "i32",  "i64",   "i8",      "option", "pubkey", "publicKey",
                                         "string", "u128", "u16",   "u32",     "u64",    "u8",     "vec"};
constexpr std::size_t second_name = 12;

Kind kind_of(std::size_t keyword)
{
    return static_cast<Kind>(keyword > second_name ? keyword - 1 : keyword);
}

std::string keyword_of(Kind kind)
{
    const auto place = static_cast<std::size_t>(kind);
    return std::string(keywords[place >= second_name ? place + 1 : place]);
}

bool has_element(Kind kind)
{
    return kind == Kind::Array || kind == Kind::Option || kind == Kind::Vec;
}

constexpr std::string_view body_kinds[] = {"struct", "enum", "alias"};

constexpr json::Field field_fields[] = {
    json::field<&IdlField::name>("name"),
    json::field<&IdlField::type>("type"),
};
constexpr json::Field variant_fields[] = {
    json::field<&IdlEnumVariant::name>("name"),
    json::field<&IdlEnumVariant::fields>("fields"),
};
constexpr json::Field struct_fields[] = {json::field<&IdlTypeDefinition::Struct::fields>("fields", false)};
constexpr json::Field enum_fields[] = {json::field<&IdlTypeDefinition::Enum::variants>("variants")};
constexpr json::Field alias_fields[] = {json::field<&IdlTypeDefinition::Alias::value>("value")};
constexpr json::Field definition_fields[] = {
    json::field<&IdlTypeDefinition::name>("name"),
    json::field<&IdlTypeDefinition::type>("type"),
};
constexpr json::Field account_fields[] = {
    json::field<&IdlAccount::name>("name"),
    json::field<&IdlAccount::is_mut>("isMut", false),
    json::field<&IdlAccount::is_signer>("isSigner", false),
    json::field<&IdlAccount::is_optional>("isOptional", false),
    json::field<&IdlAccount::is_mut>("writable", false),
    json::field<&IdlAccount::is_signer>("signer", false),
    json::field<&IdlAccount::is_optional>("optional", false),
    json::field<&IdlAccount::members>("accounts", false),
};
constexpr json::Field instruction_fields[] = {
    json::field<&IdlInstruction::name>("name"),
    json::field<&IdlInstruction::discriminator>("discriminator"),
    json::field<&IdlInstruction::accounts>("accounts"),
    json::field<&IdlInstruction::args>("args"),
};

} // namespace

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

json::Result<IdlType> read_named(Value&& reference)
{
    IdlType type{.kind = Kind::Defined, .name_in_object = reference.is_object()};
    auto& name = type.name_in_object ? reference["name"] : reference;
    if (!name.is_string())
        return json::refuse("data did not match any variant of untagged enum Defined");
    type.name = std::move(name.get_ref<std::string&>());
    return type;
}

json::Result<IdlType> read_array(Value&& payload)
{
    auto items = TRY(json::read_list(std::move(payload)));
    if (items.size() != 2)
        return json::refuse(
            fmt::format("invalid length {}, expected tuple variant IdlType::Array with 2 elements", items.size()));
    IdlType type{.kind = Kind::Array};
    type.element.push_back(TRY(json::read<IdlType>(std::move(items[0]))));
    type.length = TRY(json::read_unsigned(items[1], 64));
    return type;
}

json::Result<IdlType> read_with_payload(Kind kind, Value&& payload)
{
    if (kind == Kind::Array)
        return read_array(std::move(payload));
    if (kind == Kind::Defined)
        return read_named(std::move(payload));
    IdlType type{.kind = kind};
    if (has_element(kind))
        type.element.push_back(TRY(json::read<IdlType>(std::move(payload))));
    else if (!payload.empty()) // null, or an object without members
        return json::refuse("invalid type: expected unit");
    return type;
}

} // namespace

} // namespace trenvik

namespace base::json
{

using namespace trenvik;

template<>
Result<IdlType> read(Value&& value)
{
    if (value.is_object()) {
        if (value.size() != 1)
            return refuse("invalid value: map, expected map with a single key");
        const auto kind = kind_of(TRY(read_name(value.begin().key(), keywords)));
        return read_with_payload(kind, std::move(*value.begin()));
    }
    const auto kind = kind_of(TRY(read_name(std::move(value), keywords)));
    if (has_element(kind) || kind == Kind::Defined)
        return refuse(
            fmt::format("invalid type: unit variant, expected {} variant", kind == Kind::Array ? "tuple" : "newtype"));
    return IdlType{.kind = kind};
}

// Fields with names are objects; an object that has no name among its members is a type.
template<>
Result<IdlFields> read(Value&& value)
{
    auto items = TRY(read_list(std::move(value)));
    const bool have_names =
        std::ranges::all_of(items, [](const Value& item) { return item.is_object() && item.contains("name"); });
    if (have_names)
        return TRY(read<std::vector<IdlField>>(std::move(items)));
    return TRY(read<std::vector<IdlType>>(std::move(items)));
}

template<>
Result<Body> read(Value&& value)
{
    if (!value.is_object())
        return refuse("invalid type: expected internally tagged enum IdlTypeDefinitionType");
    const auto kind = value.find("kind");
    if (kind == value.end())
        return refuse("missing field `kind`");
    switch (TRY(read_name(std::move(*kind), body_kinds))) {
    case 0:
        return TRY(read<IdlTypeDefinition::Struct>(std::move(value)));
    case 1:
        return TRY(read<IdlTypeDefinition::Enum>(std::move(value)));
    default:
        return TRY(read<IdlTypeDefinition::Alias>(std::move(value)));
    }
}

template<>
Value write(const IdlAccount& account)
{
    Value out{{"name", account.name}};
    constexpr std::pair<bool IdlAccount::*, const char*> marks[] = {
        {&IdlAccount::is_mut, "isMut"}, {&IdlAccount::is_signer, "isSigner"}, {&IdlAccount::is_optional, "isOptional"}};
    for (const auto& [mark, key] : marks)
        if (account.*mark)
            out[key] = true;
    return out;
}

template<>
Value write(const IdlEnumVariant& variant)
{
    Value out{{"name", variant.name}};
    if (variant.fields)
        out["fields"] = write(*variant.fields);
    return out;
}

template<>
Value write(const IdlType& type)
{
    const auto keyword = keyword_of(type.kind);
    switch (type.kind) {
    case Kind::Array:
        return {{keyword, Value::array({write(type.element.front()), type.length})}};
    case Kind::Defined:
        return {{keyword, type.name_in_object ? Value{{"name", type.name}} : Value(type.name)}};
    default:
        return has_element(type.kind) ? Value{{keyword, write(type.element.front())}} : Value(keyword);
    }
}

template<>
Value write(const IdlFields& fields)
{
    return std::visit([](const auto& items) { return write(items); }, fields);
}

template<>
Value write(const Body& body)
{
    Value out{{"kind", body_kinds[body.index()]}};
    out.update(std::visit([](const auto& content) { return write(content); }, body));
    return out;
}

} // namespace base::json

namespace trenvik
{
namespace
{

// Finds the types that a document's types name, and makes sure that a value of them ends.
class TypeResolver
{
public:
    explicit TypeResolver(std::vector<IdlTypeDefinition>& types) : types_(types), heights_(types.size()) {}

    IdlResult<void> resolve(std::vector<IdlInstruction>& instructions)
    {
        for (std::size_t i = 0; i < types_.size(); ++i)
            if (!places_.emplace(types_[i].name, i).second)
                return std::unexpected("multiple types with the same name detected: " + types_[i].name);
        for (auto& definition : types_)
            for_each_type(definition.type, [this](IdlType& type) { find(type); });
        for (auto& instruction : instructions)
            for (auto& argument : instruction.args)
                find(argument.type);
        for (std::size_t i = 0; i < types_.size(); ++i)
            TRY(check(i));
        return {};
    }

private:
    static constexpr std::size_t most_names = 11; // that stand directly within one another

    static void for_each_type(IdlFields& fields, auto&& use)
    {
        if (auto* named = std::get_if<0>(&fields))
            for (auto& field : *named)
                use(field.type);
        else
            for (auto& type : std::get<1>(fields))
                use(type);
    }

    static void for_each_type(Body& body, auto&& use)
    {
        if (auto* structure = std::get_if<IdlTypeDefinition::Struct>(&body))
            for_each_type(structure->fields, use);
        else if (auto* alias = std::get_if<IdlTypeDefinition::Alias>(&body))
            use(alias->value);
        else
            for (auto& variant : std::get<IdlTypeDefinition::Enum>(body).variants)
                if (variant.fields)
                    for_each_type(*variant.fields, use);
    }

    void find(IdlType& type) const
    {
        if (const auto place = places_.find(type.name); type.kind == Kind::Defined && place != places_.end())
            type.definition = place->second;
        for (auto& element : type.element)
            find(element);
    }

    // What is nested within an option, a vector or an array isn't followed: reading it takes bytes, or an allowance.
    // The height of a type that has been checked is known, so none is walked through again for each way to it.
    IdlResult<void> check(std::size_t place)
    {
        const auto& name = types_[place].name;
        if (path_.size() >= most_names)
            return std::unexpected("defined types resolution max depth exceeded on type: " + name);
        if (std::ranges::find(path_, place) != path_.end())
            return std::unexpected("defined types cycle check failed. Recursive type found: " + name);
        if (heights_[place] != 0 && path_.size() + heights_[place] <= most_names)
            return {};
        path_.push_back(place);
        IdlResult<void> checked;
        std::size_t height = 0;
        for_each_type(types_[place].type, [&](const IdlType& type) {
            if (!checked || type.kind != Kind::Defined)
                return;
            checked = type.definition == IdlType::unknown ? unknown_type(type.name) : check(type.definition);
            if (checked)
                height = std::max(height, heights_[type.definition]);
        });
        path_.pop_back();
        heights_[place] = height + 1;
        return checked;
    }

    static IdlResult<void> unknown_type(const std::string& name)
    {
        return std::unexpected(fmt::format("type {} not found in IDL", name));
    }

    std::vector<IdlTypeDefinition>& types_;
    std::vector<std::size_t> heights_; // of names that stand directly within one another; 0 before a type is checked
    std::vector<std::size_t> path_;
    std::unordered_map<std::string_view, std::size_t> places_;
};

struct Member {
    std::string group; // with a point behind it
    const IdlAccount* account;
};

void list_members(const std::vector<IdlAccount>& accounts, const std::string& group, std::vector<Member>& members)
{
    for (const auto& account : accounts) {
        if (account.members.empty())
            members.push_back({group, &account});
        else
            list_members(account.members, account.name + ".", members);
    }
}

std::vector<IdlAccount> positions_of(const std::vector<IdlAccount>& accounts)
{
    std::vector<Member> members;
    list_members(accounts, "", members);
    std::map<std::string_view, int> uses;
    for (const auto& member : members)
        ++uses[member.account->name];
    std::map<std::string, int> taken;
    std::vector<IdlAccount> positions;
    for (const auto& [group, account] : members) {
        const auto full = uses[account->name] > 1 ? group + account->name : account->name;
        auto& count = taken[full];
        positions.push_back(*account);
        auto& name = positions.back().name = full;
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
    auto records = json::from_value<std::vector<T>>(std::move(*list));
    if (!records)
        return std::unexpected(
            fmt::format("failed to parse {} array in uploaded IDL with error: {}", key, records.error()));
    return *std::move(records);
}

// As the name's words are told apart in a program's source: "initializeMarketV2" is "initialize_market_v2" there.
std::string snake_case(std::string_view name)
{
    std::string out;
    for (const char c : name) {
        const bool is_capital = c >= 'A' && c <= 'Z';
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
    auto parsed = json::parse(document, json::Numbers::Any, json::Repeats::Replace);
    if (!parsed || !parsed->is_object())
        return std::unexpected("unable to parse IDL: Invalid JSON with error: " +
                               (parsed ? "expected an object" : parsed.error()));
    Idl idl;
    idl.instructions = TRY(read_all<IdlInstruction>(*parsed, "instructions"));
    for (auto& instruction : idl.instructions) {
        if (!instruction.discriminator)
            instruction.discriminator = TRY(compute_default_anchor_discriminator(instruction.name));
        instruction.positions = positions_of(instruction.accounts);
    }
    if (parsed->contains("types"))
        idl.types = TRY(read_all<IdlTypeDefinition>(*parsed, "types"));
    TRY(TypeResolver(idl.types).resolve(idl.instructions));
    return idl;
}

IdlResult<base::Bytes> compute_default_anchor_discriminator(std::string_view instruction_name)
{
    if (instruction_name.empty())
        return std::unexpected(
            "attempted to compute the default anchor instruction discriminator for an instruction with no name");
    const auto digest = base::sha256(base::bytes_of("global:" + snake_case(instruction_name)));
    return base::Bytes(digest.begin(), digest.begin() + 8);
}

std::string to_json(const Idl& idl)
{
    Value document{{"instructions", json::write(idl.instructions)}};
    if (!idl.types.empty())
        document["types"] = json::write(idl.types);
    return document.dump();
}

std::string compute_idl_hash(std::string_view document)
{
    const auto parsed = json::parse(document, json::Numbers::Any, json::Repeats::Replace);
    return hash(parsed ? parsed->dump() : base::without_whitespace(document));
}

std::string idl_hash_of(const Idl& idl)
{
    return hash(to_json(idl));
}

} // namespace trenvik
