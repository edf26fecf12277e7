/*
 * Reads the types that a typed data document declares and produces the texts and hashes that stand
 * for them. Types::read first collects the declarations and then links each field to a declared
 * type or to an elementary one. encode_type follows those links to write a type's full text, and
 * type_hash hashes that text and remembers the result.
 */
#include "keldo_decode/eip712/types.h"

#include "base/text.h"

#include <algorithm>
#include <charconv>
#include <set>

#include <nlohmann/json.hpp>

namespace keldo_decode::eip712
{
namespace
{

using base::json::Value;
using quorvant_ethereum::abi::is_identifier;
using quorvant_ethereum::abi::Type;

// Whether a name is that of a built-in type, with any size behind it. Other programs could take a declared type of this
// name for the built-in one.
bool is_built_in(std::string_view name)
{
    constexpr std::string_view names[] = {"address", "bool",   "bytes", "fixed",  "function",
                                          "int",     "string", "tuple", "ufixed", "uint"};
    // "uint256" becomes "uint" and is caught, as is "int7", though no such type exists. "Order2"
    // becomes "Order" and is allowed.
    const auto without_size = name.substr(0, name.find_last_not_of("0123456789") + 1);
    return std::ranges::find(names, without_size) != std::end(names);
}

// Takes the levels of an array off a type, "[2][]", from its end.
Result<std::vector<std::optional<std::uint64_t>>> take_lengths(std::string_view& type)
{
    std::vector<std::optional<std::uint64_t>> lengths;
    // The last bracket is the outermost level, so taking from the end gives the outermost first:
    // "uint8[2][]" yields an open level, then 2, and leaves "uint8".
    while (type.ends_with(']')) {
        const auto start = type.rfind('[');
        if (start == type.npos)
            return malformed("bad array type");
        const auto digits = type.substr(start + 1, type.size() - start - 2);
        std::uint64_t length = 0;
        const auto [end, error] = std::from_chars(digits.data(), digits.data() + digits.size(), length);
        // The parser stops at the first character that isn't a digit, so the end is compared too;
        // otherwise "2x" would pass as 2. A number beyond 64 bits sets the error.
        if (!digits.empty() && (error != std::errc() || end != digits.data() + digits.size()))
            return malformed("bad array length");
        lengths.push_back(digits.empty() ? std::nullopt : std::optional(length));
        type = type.substr(0, start);
    }
    return lengths;
}

Result<Field> read_field(const Value& declaration)
{
    // Gives null alike for a declaration that isn't an object, a missing key and a value that
    // isn't a string.
    const auto text = [&](const char* key) {
        const auto found = declaration.is_object() ? declaration.find(key) : declaration.end();
        return found == declaration.end() ? nullptr : found->get_ptr<const std::string*>();
    };
    const auto* name = text("name");
    const auto* type = text("type");
    if (name == nullptr || type == nullptr)
        return malformed("field needs name and type");
    // The name goes into the hashed declaration as it is, where a comma or a bracket would make it
    // read like another declaration.
    if (!is_identifier(*name))
        return malformed("field name " + base::quote(*name) + " is not an identifier");
    return Field{*name, *type};
}

// A type that can't be hashed is refused even where no value of it is given: its text would still be hashed.
Result<Type> read_elementary(std::string_view name)
{
    auto type = quorvant_ethereum::abi::parse_type(name);
    if (!type)
        return malformed("unknown type " + std::string(name));
    // The first comparison relies on the order of the enumerators: Array and whatever follows it
    // are refused.
    if (type->kind >= Type::Kind::Array || type->kind == Type::Kind::Function)
        return malformed("unsupported type " + std::string(name));
    return *std::move(type);
}

// Uses each field's type as declared, brackets included, for example "Mail(Person from,string
// contents)".
std::string declaration(const StructType& type)
{
    auto text = type.name + "(";
    for (const auto& field : type.fields)
        text.append(&field == &type.fields.front() ? "" : ",").append(field.type).append(" ").append(field.name);
    return text + ")";
}

} // namespace

Result<Types> Types::read(const Value& types)
{
    Types out;
    // The caller has to make sure that this is an object, as get_ref throws on any other kind.
    for (const auto& [name, fields] : types.get_ref<const Value::object_t&>()) {
        if (!fields.is_array())
            return malformed("type is not a list");
        if (!is_identifier(name) || is_built_in(name))
            return malformed("bad type name " + base::quote(name));
        auto& type = out.types_[name];
        type.name = name;
        for (const auto& field : fields)
            type.fields.push_back(TRY(read_field(field)));
    }
    // Links are set in a second pass because a type may name one that is declared later. They
    // point at nodes of the map, which stay in place when the map is moved; a copy's links would
    // still lead to the original.
    for (auto& [name, type] : out.types_) {
        for (auto& field : type.fields) {
            std::string_view base = field.type;
            field.lengths = TRY(take_lengths(base));
            // Declared types are tried first, which can't hide an elementary type because
            // is_built_in has refused such names.
            field.record = out.find(base);
            if (field.record == nullptr)
                field.elementary = TRY(read_elementary(base));
        }
    }
    return out;
}

const StructType* Types::find(std::string_view name) const
{
    const auto found = types_.find(name);
    return found == types_.end() ? nullptr : &found->second;
}

Result<std::string> Types::encode_type(const StructType& type)
{
    std::vector<const StructType*> ahead{&type};
    std::map<std::string_view, const StructType*> found;
    auto text = declaration(type);
    while (!ahead.empty()) {
        const auto* next = ahead.back();
        ahead.pop_back();
        for (const auto& field : next->fields) {
            // A type is followed only the first time it is found, so types that lead to one
            // another in a circle come to an end. The starting type is left out because its
            // declaration already opens the text.
            if (field.record != nullptr && field.record != &type &&
                found.emplace(field.record->name, field.record).second)
                ahead.push_back(field.record);
        }
    }
    for (const auto& [name, other] : found) {
        text += declaration(*other);
        if (text.size() > allowance_)
            return malformed("types lead to one another too often");
    }
    // A type that leads to no other skips the check in the loop, so its text may exceed what is
    // left; the minimum keeps the subtraction from wrapping around.
    allowance_ -= std::min(allowance_, text.size());
    return text;
}

Result<base::Digest> Types::type_hash(const StructType& type)
{
    // A type used by a thousand list elements is encoded once here and draws on the shared
    // allowance once.
    const auto known = hashes_.find(&type);
    if (known != hashes_.end())
        return known->second;
    const auto hash = base::keccak256(base::bytes_of(TRY(encode_type(type))));
    hashes_.emplace(&type, hash);
    return hash;
}

} // namespace keldo_decode::eip712
