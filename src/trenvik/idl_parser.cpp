/*
 * Decodes an instruction's data into JSON by the types of an IDL document, and pairs its accounts
 * with their names. The instruction is found by the discriminator that begins the data, a Reader
 * takes the arguments from the bytes behind it, and the accounts are matched by place alone. The
 * Reader follows nested types recursively over one cursor, and its limits are shared by all values
 * of a call. The Idl must come from decode_idl_data, which sets the discriminators and positions
 * that are used here.
 */
#include "trenvik/idl_parser.h"

#include "base/base58.h"
#include "base/decimal.h"
#include "base/hex.h"
#include "base/result.h"
#include "base/text.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <concepts>
#include <utility>

#include <fmt/format.h>
#include <nlohmann/json.hpp>

namespace trenvik
{
namespace
{

using base::json::Value;
using Kind = IdlType::Kind;

constexpr std::size_t most_data = 1232; // as much as a transaction holds

std::unexpected<std::string> refuse(std::string_view reason)
{
    return std::unexpected(std::string(reason));
}

// Whether a character can begin with these bytes. If it can, one to three bytes more complete it, either all of the
// lowest value that may follow or all of the highest.
bool begins_character(std::string_view bytes)
{
    // Both ends are tried because some first bytes narrow what may follow: e0 80 80 is overlong
    // but e0 bf bf is a character, while ed bf bf is a surrogate but ed 80 80 is a character.
    for (auto length = bytes.size(); length < 4; ++length)
        for (const char end : {'\x80', '\xbf'})
            if (base::is_utf8(std::string(bytes).append(length - bytes.size() + 1, end)))
                return true;
    return false;
}

// Where a text stops being UTF-8, and how.
std::string utf8_fault(std::string_view text)
{
    // Needs a text that isn't UTF-8. The search ends at 0 at the latest, since an empty text is
    // valid.
    auto start = text.size();
    while (!base::is_utf8(text.substr(0, start)))
        --start;
    const auto rest = text.substr(start);
    std::size_t length = 0;
    while (length < rest.size() && begins_character(rest.substr(0, length + 1)))
        ++length;
    // "ab" with the bytes e2 82 behind it ends within a character, so it is incomplete from index
    // 2. With ff instead, no character can begin, and the length 0 is reported as 1.
    if (length == rest.size())
        return fmt::format("incomplete utf-8 byte sequence from index {}", start);
    return fmt::format("invalid utf-8 sequence of {} bytes from index {}", std::max<std::size_t>(length, 1), start);
}

// Reads values by their types. What a hostile document can make of a few bytes is bounded three ways: memory for lists
// and texts, values that read no bytes, and values within one another.
class Reader
{
public:
    Reader(base::ByteView data, const Idl& idl) : input_(data), idl_(&idl) {}

    std::size_t left() const { return input_.left(); }

    IdlResult<Value> read(const IdlType& type)
    {
        // 64 values within one another pass; one more is refused before the recursion goes deeper.
        if (depth_ == deepest)
            return refuse("values are nested too deeply");
        const auto before = input_.left();
        ++depth_;
        auto value = read_kind(type);
        --depth_;
        // The 1025th value that reads nothing is refused. Without this, structs that each hold the
        // next one twice would double the work at each level without using up any data.
        if (value && input_.left() == before && empty_values_++ == most_empty_values)
            return refuse("too many values that read no bytes");
        return value;
    }

    // The members of an object by their names; a name that comes again takes the earlier one's place.
    IdlResult<Value> read(const std::vector<IdlField>& fields)
    {
        Value members = Value::object();
        for (const auto& field : fields)
            members[field.name] = TRY(read(field.type));
        return members;
    }

private:
    static constexpr int deepest = 64;
    static constexpr int most_empty_values = 1024;
    // Charged for each item of a list whatever its type, so the allowance of 29,568 pays for at
    // most 410 items in a whole call.
    static constexpr std::size_t item_cost = 72;

    IdlResult<Value> read_kind(const IdlType& type)
    {
        switch (type.kind) {
        case Kind::Bool:
            return TRY(number<std::uint8_t>()) != 0;
        case Kind::U8:
            return number<std::uint8_t>();
        case Kind::U16:
            return number<std::uint16_t>();
        case Kind::U32:
            return number<std::uint32_t>();
        case Kind::U64:
            return number<std::uint64_t>();
        case Kind::I8:
            return number<std::int8_t>();
        case Kind::I16:
            return number<std::int16_t>();
        case Kind::I32:
            return number<std::int32_t>();
        case Kind::I64:
            return number<std::int64_t>();
        case Kind::U128:
        case Kind::I128:
            return wide_number(type.kind == Kind::I128);
        case Kind::F32:
            return real(std::bit_cast<float>(TRY(number<std::uint32_t>())));
        case Kind::F64:
            return real(std::bit_cast<double>(TRY(number<std::uint64_t>())));
        case Kind::PublicKey:
            return base::base58(TRY(take(32)));
        case Kind::Bytes:
            return base::hex(TRY(bytes()));
        case Kind::String:
            return text();
        case Kind::Option:
            // Any byte but 0 means that a value follows. An absent value is null, and so is a
            // present option that itself holds nothing.
            return TRY(number<std::uint8_t>()) != 0 ? read(type.element.front()) : Value();
        case Kind::Vec:
            return items(TRY(count()), type.element.front());
        case Kind::Array:
            return items(type.length, type.element.front());
        case Kind::Defined:
            return defined(type);
        }
        // Each Kind has a case above that returns. Reaching this with a new one would be undefined
        // behaviour.
        std::unreachable();
    }

    IdlResult<base::ByteView> take(std::size_t size)
    {
        const auto taken = input_.take(size);
        if (!taken)
            return refuse("failed to fill whole buffer");
        return *taken;
    }

    template<std::integral Int>
    IdlResult<Int> number()
    {
        // Read as unsigned and then converted, so the byte ff is 255 as u8 and -1 as i8.
        return static_cast<Int>(base::read_little_endian<std::make_unsigned_t<Int>>(TRY(take(sizeof(Int)))));
    }

    IdlResult<Value> wide_number(bool is_signed)
    {
        // Becomes text, because 128 bits don't fit a JSON value's integers. If signed, the top bit
        // marks a negative number, and negating it modulo 2^128 gives its magnitude: sixteen bytes
        // ff become "-1".
        const auto number = base::read_little_endian<base::U128>(TRY(take(16)));
        if (is_signed && number >> 127 != 0)
            return "-" + base::decimal(-number);
        return base::decimal(number);
    }

    // JSON has no number for what isn't finite.
    static Value real(double number) { return std::isfinite(number) ? Value(number) : Value(); }

    IdlResult<void> spend(std::uint64_t count, std::size_t cost)
    {
        // Divides because count * cost could overflow for a length from the document. What is
        // spent never comes back, so lists and texts draw on one allowance.
        if (count > allowance_ / cost)
            return refuse("memory allocation exceeded maximum allowed budget while parsing IDL call data -- check your "
                          "uploaded IDL or call data");
        allowance_ -= count * cost;
        return {};
    }

    IdlResult<base::ByteView> bytes()
    {
        const auto size = TRY(number<std::uint32_t>());
        TRY(spend(size, 1));
        return take(size);
    }

    IdlResult<Value> text()
    {
        const auto content = base::text_of(TRY(bytes()));
        if (!base::is_utf8(content))
            return refuse(utf8_fault(content));
        return content;
    }

    IdlResult<std::uint32_t> count()
    {
        const auto size = number<std::uint32_t>();
        // Checked without TRY, so that the error can say it was the length of a vec that couldn't
        // be read.
        if (!size)
            return refuse("failed while parsing length header of argument of type vec: " + size.error());
        return size;
    }

    IdlResult<Value> items(std::uint64_t count, const IdlType& type)
    {
        // Paid in full before the first item, so an array with a huge length in the document fails
        // at once instead of looping.
        TRY(spend(count, item_cost));
        Value list = Value::array();
        for (std::uint64_t i = 0; i < count; ++i)
            list.push_back(TRY(read(type)));
        return list;
    }

    IdlResult<Value> read(const IdlFields& fields)
    {
        if (fields.have_names)
            return read(fields.items);
        Value list = Value::array();
        for (const auto& field : fields.items)
            list.push_back(TRY(read(field.type)));
        return list;
    }

    IdlResult<Value> read(const IdlTypeDefinition::Struct& structure) { return read(structure.fields); }
    IdlResult<Value> read(const IdlTypeDefinition::Alias& alias) { return read(alias.value); }
    IdlResult<Value> read(const IdlTypeDefinition::Enum& choice)
    {
        const auto index = TRY(number<std::uint8_t>());
        if (index >= choice.variants.size())
            return refuse("invalid variant index");
        const auto& variant = choice.variants[index];
        Value named = Value::object();
        // Gives {"Limit": {...}} for a variant with named fields and {"Market": null} for one
        // without fields.
        named[variant.name] = variant.fields ? TRY(read(*variant.fields)) : Value();
        return named;
    }

    IdlResult<Value> defined(const IdlType& type)
    {
        if (type.definition == IdlType::unknown)
            return refuse(fmt::format("type {} not found in IDL", type.name));
        // The kind of body picks one of the overloads above. Their members go back through
        // read(const IdlType&), so types that refer to one another stay within its limits.
        return std::visit([this](const auto& body) { return read(body); }, idl_->types[type.definition].type);
    }

    base::Cursor input_;
    const Idl* idl_;
    std::uint64_t allowance_ = 29'568;
    int empty_values_ = 0;
    int depth_ = 0;
};

bool begins_with(base::ByteView data, const IdlInstruction& instruction)
{
    const auto& discriminator = *instruction.discriminator;
    // The size is compared first, because first() needs that many bytes. An empty discriminator
    // matches any data.
    return data.size() >= discriminator.size() && base::equal(data.first(discriminator.size()), discriminator);
}

} // namespace

IdlResult<const IdlInstruction*> find_instruction_by_discriminator_ref(base::ByteView data, const Idl& idl)
{
    if (data.size() > most_data)
        return refuse("instruction call data exceeded max cursor length");
    // The first match in the document's order wins, so a short discriminator hides a later one
    // that begins with it. The pointer returned is good only as long as idl is.
    const auto found =
        std::ranges::find_if(idl.instructions, [&](const auto& instruction) { return begins_with(data, instruction); });
    if (found == idl.instructions.end())
        return refuse(
            fmt::format("no matching instruction discriminator found for instruction data: \"{}\"", base::hex(data)));
    return &*found;
}

IdlResult<base::json::Boxed> parse_data_into_args(base::ByteView data, const IdlInstruction& instruction,
                                                  const Idl& idl)
{
    // Checked again for callers that bring an instruction of their own choice, because subspan
    // below needs the discriminator's bytes to be there.
    if (!begins_with(data, instruction))
        return refuse(fmt::format("error while parsing data into instruction with name: {}. Discriminator longer than "
                                  "data bytes",
                                  instruction.name));
    Reader reader(data.subspan(instruction.discriminator->size()), idl);
    auto args = reader.read(instruction.args);
    if (!args)
        return refuse("failed to parse IDL argument with error: " + args.error());
    // Bytes left over mean that the document doesn't describe the whole data, so the arguments
    // read so far aren't handed out.
    if (reader.left() != 0)
        return refuse("extra unexpected bytes remaining at the end of instruction call data");
    return *std::move(args);
}

IdlResult<std::map<std::string, std::string>> create_accounts_map(std::span<const AccountAddress> accounts,
                                                                  const IdlInstruction& instruction)
{
    const auto& positions = instruction.positions;
    // Accounts beyond the named positions are accepted and don't appear in the result.
    if (accounts.size() < positions.size())
        return refuse("too few accounts provided in transaction payload for instruction " + instruction.name);
    std::map<std::string, std::string> addresses;
    // emplace would drop the second of two equal names, but positions_of makes them all differ.
    for (std::size_t i = 0; i < positions.size(); ++i)
        addresses.emplace(positions[i].name, text_of(accounts[i]));
    return addresses;
}

} // namespace trenvik
