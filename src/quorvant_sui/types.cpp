/*
 * Reads and writes Move types and names, and turns them and addresses into text. A type is a flat
 * list in which each part precedes its parameters. TypeTag::read builds that list with a stack of
 * counters instead of recursion and enforces the limits on size and depth; write_first walks it
 * recursively and depends on those limits. Both ask `parameters` how many types follow a part, so
 * they agree on where a type ends.
 */
#include "quorvant_sui/types.h"

#include <algorithm>
#include <array>
#include <span>

namespace quorvant_sui
{
namespace
{

namespace packed = base::packed;

constexpr std::size_t longest_name = 128;
constexpr std::size_t most_levels = 128;
constexpr std::size_t most_parts = 256;

// Indexed by the place in TypeTag::Part, so both must keep the same order. The empty entry is that
// of Struct, which write_first spells out itself.
constexpr std::array<std::string_view, std::variant_size_v<TypeTag::Part>> names{
    "bool", "u8", "u64", "u128", "address", "signer", "vector", "", "u16", "u32", "u256"};

// Compares ranges because std::isalpha depends on the locale and is undefined for negative values
// of char.
bool is_letter(char c)
{
    return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z');
}

bool is_identifier(std::string_view text)
{
    // "_" alone is no name, but "_a" is. The check for an empty text must come before front().
    if (text.empty() || text.size() > longest_name || text == "_" || !(is_letter(text.front()) || text.front() == '_'))
        return false;
    return std::ranges::all_of(text, [](char c) { return is_letter(c) || c == '_' || (c >= '0' && c <= '9'); });
}

std::size_t parameters(const TypeTag::Part& part)
{
    if (const auto* type = std::get_if<TypeTag::Struct>(&part))
        return type->parameters.number;
    return std::holds_alternative<TypeTag::Vector>(part) ? 1 : 0;
}

// Writes the first type of a list and takes it off, together with its parameters. The recursion can't exhaust the
// stack, because the reader limits the levels.
void write_first(std::string& out, std::span<const TypeTag::Part>& parts, bool full)
{
    const auto& part = parts.front();
    // Done before the recursion, so that the list then begins with the first parameter. For
    // Coin<SUI> the list is Coin, SUI: Coin is taken off, its count of 1 leads to one more call,
    // and that takes SUI.
    parts = parts.subspan(1);
    if (const auto* type = std::get_if<TypeTag::Struct>(&part))
        out.append("0x")
            .append(full ? base::hex(type->address) : short_hex(type->address))
            .append("::" + type->module.text + "::" + type->name.text);
    else
        out += names[part.index()];

    const auto count = parameters(part);
    for (std::size_t i = 0; i < count; ++i) {
        out += i == 0 ? "<" : full ? "," : ", ";
        write_first(out, parts, full);
    }
    if (count > 0)
        out += '>';
}

} // namespace

std::string short_hex(const SuiAddress& address)
{
    const auto digits = base::hex(address);
    // For an address of zeros alone the search finds nothing and returns npos; the minimum then
    // keeps the last digit, so the text is "0" and not empty.
    return digits.substr(std::min(digits.find_first_not_of('0'), digits.size() - 1));
}

std::string truncate_address(std::string_view text)
{
    if (text.size() <= 10)
        return std::string(text);
    return std::string(text.substr(0, 6)).append("...").append(text.substr(text.size() - 4));
}

packed::Result<Identifier> Identifier::read(packed::Reader& reader)
{
    Identifier name{TRY(reader.read<std::string>())};
    if (!is_identifier(name.text))
        return std::unexpected("a name is not an identifier");
    return name;
}

packed::Result<TypeTag::Count> TypeTag::Count::read(packed::Reader& reader)
{
    // The count reserves no memory. TypeTag::read demands that many parts one by one and gives up
    // at its limits.
    return Count{static_cast<std::uint32_t>(TRY(reader.length()))};
}

packed::Result<TypeTag> TypeTag::read(packed::Reader& reader)
{
    TypeTag type;
    // For vector<Coin<SUI>> it goes from {1} to {0, 1}, {0, 0, 1} and {0, 0, 0, 0}, after which
    // the levels are taken off and `levels` is 3.
    std::vector<std::size_t> missing{1}; // types still to come, for each level
    while (!missing.empty()) {
        if (missing.back() == 0) {
            missing.pop_back();
            continue;
        }
        --missing.back();
        // Checked before the next part is read, so a list of 256 parts passes and the 257th is
        // refused.
        if (type.parts.size() == most_parts || missing.size() > most_levels)
            return std::unexpected("a type is too large");
        type.levels = std::max(type.levels, missing.size());
        type.parts.push_back(TRY(reader.read<Part>()));
        missing.push_back(parameters(type.parts.back()));
    }
    return type;
}

void TypeTag::write(packed::Writer& writer) const
{
    // The levels aren't written, as read derives them again. The counts are within the Struct
    // parts.
    for (const auto& part : parts)
        writer.put(part);
}

void write_type_tag(std::string& out, const TypeTag& type, bool full)
{
    // A view that write_first shortens; the type itself stays as it is. It must hold at least one
    // part, as any type from read does.
    std::span<const TypeTag::Part> parts = type.parts;
    write_first(out, parts, full);
}

std::string type_tag_to_string(const TypeTag& type)
{
    std::string text;
    write_type_tag(text, type, false);
    return text;
}

} // namespace quorvant_sui
