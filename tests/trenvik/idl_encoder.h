/*
 * Builds, in one walk over the types of an IDL, both the encoded arguments and the JSON that
 * decoding them must give. The public put takes a list of fields and recurses through the private
 * overloads, which append to `bytes` and return the matching value. One counter runs through the
 * whole walk and sets the values. Since put only appends, whatever must stand before the arguments
 * has to be in `bytes` first.
 */
#pragma once

#include "base/base58.h"
#include "base/hex.h"
#include "trenvik/idl.h"

#include <string>

#include <nlohmann/json.hpp>

namespace test
{

// Writes arguments by their types, as a program's client does, with a made-up value for each, and says what a reader
// must make of them. Numbers, options and variants differ from place to place.
class IdlEncoder
{
public:
    // Keeps a pointer to the IDL, which must outlive the encoder. Another start shifts the values,
    // and with them which options are filled and which variants are chosen.
    explicit IdlEncoder(const trenvik::Idl& idl, unsigned start = 0) : idl_(&idl), next_(start) {}

    base::Bytes bytes;

    base::json::Value put(const std::vector<trenvik::IdlField>& fields)
    {
        auto members = base::json::Value::object();
        for (const auto& field : fields)
            members[field.name] = put(field.type);
        return members;
    }

private:
    using Value = base::json::Value;
    using Kind = trenvik::IdlType::Kind;

    Value put(const trenvik::IdlType& type)
    {
        // Runs from 1 to 100 and then starts again, so both n and -n fit into an i8. Containers
        // use up a number too: in a vec that gets 5, the first element gets 6.
        const int n = static_cast<int>(next_++ % 100) + 1;
        switch (type.kind) {
        case Kind::Bool:
            return put_number<std::uint8_t>(n % 2) == 1;
        case Kind::U8:
            return put_number<std::uint8_t>(n);
        case Kind::U16:
            return put_number<std::uint16_t>(n);
        case Kind::U32:
            return put_number<std::uint32_t>(n);
        case Kind::U64:
            return put_number<std::uint64_t>(n);
        case Kind::I8:
            return put_number<std::int8_t>(-n);
        case Kind::I16:
            return put_number<std::int16_t>(-n);
        case Kind::I32:
            return put_number<std::int32_t>(-n);
        case Kind::I64:
            return put_number<std::int64_t>(-n);
        // Written as two halves, the low one first. The expected value is a string, since a JSON
        // number here has no 128-bit form.
        case Kind::U128:
            put_number<std::int64_t>(n);
            put_number<std::int64_t>(0);
            return std::to_string(n);
        // The high half of a small negative number is all ones, which is -1.
        case Kind::I128:
            put_number<std::int64_t>(-n);
            put_number<std::int64_t>(-1);
            return std::to_string(-n);
        // A plain int gives the four bytes of an f32, and all bits zero is 0.0; the comma drops
        // the number and returns the float.
        case Kind::F32:
            return put_number(0), 0.0;
        case Kind::F64:
            return put_number<std::int64_t>(0), 0.0;
        case Kind::PublicKey:
            base::append(bytes, base::Bytes(32, n));
            return base::base58(base::Bytes(32, n));
        // The byte ff can't occur in UTF-8, so this value would fail if it were read as text; hex
        // is expected instead, without the length.
        case Kind::Bytes:
            return base::hex(put_text("\x01\xff"));
        case Kind::String:
            return base::text_of(put_text("text"));
        // An odd n writes the flag 1 and then the value; an even n writes 0 alone and expects
        // null.
        case Kind::Option:
            return put_number<std::uint8_t>(n % 2) == 1 ? put(type.element.front()) : Value();
        // The count is an int, so it takes four bytes, and is 0, 1 or 2: n = 5 gives two elements.
        case Kind::Vec:
            return put_items(put_number(n % 3), type);
        // No count is written, because the type itself fixes the length.
        case Kind::Array:
            return put_items(type.length, type);
        case Kind::Defined:
            return std::visit([&](const auto& body) { return put(body, n); }, idl_->types.at(type.definition).type);
        }
        return {};
    }

    template<class Int>
    Int put_number(Int number)
    {
        // The cast keeps the two's complement bits: -3 as an i16 is written as fd ff.
        base::append(bytes, base::little_endian(static_cast<std::make_unsigned_t<Int>>(number)));
        return number;
    }

    base::ByteView put_text(std::string_view text)
    {
        put_number(static_cast<std::uint32_t>(text.size()));
        base::append(bytes, base::bytes_of(text));
        // Views the caller's text and not `bytes`, whose memory may move as it grows.
        return base::bytes_of(text);
    }

    Value put_items(std::uint64_t count, const trenvik::IdlType& list)
    {
        auto items = Value::array();
        for (std::uint64_t i = 0; i < count; ++i)
            items.push_back(put(list.element.front()));
        return items;
    }

    Value put(const trenvik::IdlFields& fields)
    {
        // Named fields become an object, unnamed ones an array in their order; the bytes are the
        // same either way.
        if (fields.have_names)
            return put(fields.items);
        auto items = Value::array();
        for (const auto& field : fields.items)
            items.push_back(put(field.type));
        return items;
    }

    Value put(const trenvik::IdlTypeDefinition::Struct& structure, int) { return put(structure.fields); }
    Value put(const trenvik::IdlTypeDefinition::Alias& alias, int) { return put(alias.value); }
    Value put(const trenvik::IdlTypeDefinition::Enum& choice, int n)
    {
        // One byte holds the index: n = 5 with three variants picks index 2. There must be at
        // least one variant, or the remainder has no value.
        const auto& variant = choice.variants[put_number(static_cast<std::uint8_t>(n % choice.variants.size()))];
        // An object with one member, the variant's name; a variant without fields has null there.
        return {{variant.name, variant.fields ? put(*variant.fields) : Value()}};
    }

    const trenvik::Idl* idl_;
    unsigned next_;
};

} // namespace test
