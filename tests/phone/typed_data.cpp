/*
 * Computes the EIP-712 digest of a JSON document by hashing it recursively. typed_data_digest()
 * parses the text and hashes the domain and the message with struct_hash(), which joins the hash
 * of the type's description with 32 bytes for each field. Those come from encode(), which calls
 * struct_hash() again for a nested struct and itself for the items of an array. The helpers report
 * bad input by throwing, and typed_data_digest() turns the exception into a failed Outcome.
 */
#include "tests/phone/typed_data.h"

#include "base/hex.h"
#include "base/json.h"
#include "base/u256.h"

#include <set>
#include <string>

#include <nlohmann/json.hpp>

namespace phone
{
namespace
{

using Json = base::json::Value;

// The type of an array's elements; any other type as it is.
std::string element_type(std::string_view type)
{
    // Cuts at the first bracket, so "Person[2][]" gives "Person". Without a bracket find() returns
    // npos and the whole name stays.
    return std::string(type.substr(0, type.find('[')));
}

void collect(const Json& types, const std::string& type, std::set<std::string>& found)
{
    // Built-in types aren't in the table and end the search. So does a type already found, without
    // which a struct that refers to itself would recurse forever.
    if (!types.contains(type) || !found.insert(type).second)
        return;
    for (const auto& field : types[type])
        collect(types, element_type(field["type"].get<std::string>()), found);
}

// Gives text such as "Mail(Person from,string contents)", with the fields in their declared order.
std::string description(const Json& types, const std::string& type)
{
    std::string out = type + "(";
    for (const auto& field : types[type])
        out +=
            (out.ends_with('(') ? "" : ",") + field["type"].get<std::string>() + " " + field["name"].get<std::string>();
    return out + ")";
}

base::Digest type_hash(const Json& types, const std::string& type)
{
    std::set<std::string> others;
    collect(types, type, others);
    // The type itself must come first in the text and the types it uses after it by name. It is
    // taken out of the set so that it isn't repeated, and std::set supplies the order.
    others.erase(type);
    auto text = description(types, type);
    for (const auto& other : others)
        text += description(types, other);
    return base::keccak256(base::bytes_of(text));
}

base::Bytes hex_bytes(const Json& value)
{
    const auto text = value.get<std::string>();
    auto bytes = text.starts_with("0x") ? base::unhex(std::string_view(text).substr(2)) : std::nullopt;
    if (!bytes)
        throw std::invalid_argument("typed data: expected bytes, found " + value.dump());
    return *std::move(bytes);
}

base::ByteArray<32> integer(const Json& value)
{
    auto digits = value.is_string() ? value.get<std::string>() : value.dump();
    const bool negative = digits.starts_with('-');
    if (negative)
        digits.erase(0, 1);
    const auto number = base::U256(digits); // decimal, or 0x and hexadecimal
    // A negative number becomes its two's complement over 256 bits: for -1 the magnitude is 1, and
    // inverting it and adding 1 gives 32 bytes of ff.
    return base::big_endian(negative ? base::U256(~number + 1) : number);
}

base::Digest struct_hash(const Json& types, const std::string& type, const Json& value);

base::ByteArray<32> encode(const Json& types, const std::string& type, const Json& value)
{
    base::ByteArray<32> out{};
    // An array is the hash of its encoded items. Only the last bracket is removed, so the items of
    // "uint8[2][]" are encoded as "uint8[2]" and hashed in their turn.
    if (type.ends_with(']')) {
        base::Bytes items;
        for (const auto& item : value)
            base::append(items, encode(types, type.substr(0, type.rfind('[')), item));
        return base::keccak256(items);
    }
    if (types.contains(type))
        return struct_hash(types, type, value);
    if (type == "string")
        return base::keccak256(base::bytes_of(value.get<std::string>()));
    if (type == "bytes")
        return base::keccak256(hex_bytes(value));
    if (type == "bool") {
        out[31] = value.get<bool>();
        return out;
    }
    if (type.starts_with("int") || type.starts_with("uint"))
        return integer(value);
    // What remains has a fixed size. An address goes to the right, behind 12 zero bytes, while
    // bytes4 and its like go to the left, and the number in the name must match the bytes given.
    const auto bytes = hex_bytes(value);
    if (type == "address" && bytes.size() == 20)
        std::ranges::copy(bytes, out.begin() + 12);
    else if (type == "bytes" + std::to_string(bytes.size()) && bytes.size() <= 32)
        std::ranges::copy(bytes, out.begin());
    else
        throw std::invalid_argument("typed data: no " + type + ": " + value.dump());
    return out;
}

base::Digest struct_hash(const Json& types, const std::string& type, const Json& value)
{
    auto input = base::copy(type_hash(types, type));
    // The fields follow the declared type and not the order in the JSON object. A field without a
    // value makes at() throw.
    for (const auto& field : types.at(type))
        base::append(input,
                     encode(types, field["type"].get<std::string>(), value.at(field["name"].get<std::string>())));
    return base::keccak256(input);
}

} // namespace

Outcome<base::Digest> typed_data_digest(std::string_view json)
{
    try {
        const auto document = Json::parse(json);
        const auto& types = document.at("types");
        const auto domain = struct_hash(types, "EIP712Domain", document.at("domain"));
        const auto message = struct_hash(types, document.at("primaryType").get<std::string>(), document.at("message"));
        // The prefix 19 01 marks the input as EIP-712 data, so it can't be mistaken for a
        // transaction.
        return base::keccak256({base::bytes_of("\x19\x01"), domain, message});
    } catch (const std::exception& error) {
        return trouble(error.what());
    }
}

} // namespace phone
