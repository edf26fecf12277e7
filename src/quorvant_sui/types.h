#pragma once

#include "base/hex.h"
#include "base/packed.h"

#include <string>
#include <string_view>
#include <tuple>
#include <variant>
#include <vector>

// What Sui names things with: addresses, and the types of the Move language.
namespace quorvant_sui
{

// An account, a package or an object. `base::prefixed_hex` writes it with all its digits.
using SuiAddress = base::ByteArray<32>;
using ObjectID = SuiAddress;

// An address as a table of the program spells it, "0x2" for one that ends with a 2. A misspelt one doesn't compile.
consteval SuiAddress from_hex_literal(std::string_view text)
{
    if (!text.starts_with("0x") || text.size() > 66)
        throw "an address begins with 0x and has at most 64 digits";
    SuiAddress address{};
    std::size_t place = 64;
    for (auto digits = text.substr(2); !digits.empty(); digits.remove_suffix(1)) {
        const int value = base::hex_digit(digits.back());
        if (value < 0)
            throw "an address consists of digits";
        --place;
        address[place / 2] = static_cast<std::uint8_t>(address[place / 2] | value << (place % 2 == 0 ? 4 : 0));
    }
    return address;
}

inline constexpr SuiAddress move_library = from_hex_literal("0x1");
inline constexpr SuiAddress sui_framework = from_hex_literal("0x2");
inline constexpr SuiAddress sui_system = from_hex_literal("0x3");

// The digits without the zeros in front, and without "0x".
std::string short_hex(const SuiAddress& address);

// A long text by its first six and its last four characters, for titles. Only ASCII comes here.
std::string truncate_address(std::string_view text);

// A record without members: a kind that says all by its number.
struct Unit {
    static constexpr auto members = std::tuple();
    auto operator<=>(const Unit&) const = default;
};

// The name of a module, a function or a type: letters, digits and underscores, so that it can be shown as it is.
struct Identifier {
    std::string text;

    static base::packed::Result<Identifier> read(base::packed::Reader& reader);
    void write(base::packed::Writer& writer) const { writer.put(text); }
    bool operator==(const Identifier&) const = default;
};

// A type of the Move language, such as 0x2::coin::Coin<0x2::sui::SUI>. The types that it is made of stand in one list,
// each in front of its own parameters, as the chain writes them: no nesting can exhaust the stack.
struct TypeTag {
    struct BuiltIn : Unit {
    };
    struct Vector : Unit {
    };
    struct Count {
        std::uint32_t number = 0;

        static base::packed::Result<Count> read(base::packed::Reader& reader);
        void write(base::packed::Writer& writer) const { writer.count(base::packed::Count::Uleb128, number); }
        bool operator==(const Count&) const = default;
    };
    struct Struct {
        SuiAddress address{};
        Identifier module;
        Identifier name;
        Count parameters;

        static constexpr auto members =
            std::tuple(&Struct::address, &Struct::module, &Struct::name, &Struct::parameters);
        bool operator==(const Struct&) const = default;
    };
    using Part =
        std::variant<BuiltIn, BuiltIn, BuiltIn, BuiltIn, BuiltIn, BuiltIn, Vector, Struct, BuiltIn, BuiltIn, BuiltIn>;

    std::vector<Part> parts;
    std::size_t levels = 0; // of types within types

    static base::packed::Result<TypeTag> read(base::packed::Reader& reader);
    void write(base::packed::Writer& writer) const;
    bool operator==(const TypeTag&) const = default;
};

// Appends the text of a type: with all digits of each address, or without the zeros in front.
void write_type_tag(std::string& out, const TypeTag& type, bool full);
std::string type_tag_to_string(const TypeTag& type);

} // namespace quorvant_sui
