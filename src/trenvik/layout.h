#pragma once

#include "base/bytes.h"
#include "trenvik/address.h"

#include <array>
#include <cstdint>
#include <expected>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

// Instructions as rows: the chain's own programs are tables of them, which one reader walks.
namespace trenvik::layout
{

enum class Kind : std::uint8_t {
    None,
    Byte,
    Word32,
    Word64,
    Key,
    OptionalKey, // behind a byte that is 0 or 1
    Text,        // UTF-8 behind its length in 64 bits
    Rest,        // UTF-8 to the end of the data
};

struct Argument {
    std::string_view name;
    Kind kind = Kind::None;
};

// What an account of the instruction is there for.
struct Role {
    std::string_view name;
    std::uint8_t position = 0;
};

struct Instruction {
    std::uint32_t tag;
    std::string_view name;
    std::string_view title = {}; // with the arguments by their places, as in "Allocate (space: {0})"; or else the name
    std::array<Argument, 5> arguments = {};
    std::array<Role, 7> roles = {};
    std::string_view others = {}; // the label of all further accounts; if empty, the label says whether they sign
    std::uint8_t paid_out_to = 0; // the position of the account that gets all SOL of the first one; or 0
};

// A table, and how many bytes the number in front of each instruction has.
struct Program {
    std::span<const Instruction> instructions;
    std::size_t tag_size;
};

using Value = std::variant<std::uint64_t, std::optional<Address>, std::string>;

struct Decoded {
    const Instruction* instruction;
    std::vector<Value> arguments; // one for each that the row names

    std::uint64_t number(std::size_t place) const { return std::get<std::uint64_t>(arguments[place]); }
};

enum class Fault : std::uint8_t { TooShort, UnknownTag, BadValue };

std::expected<Decoded, Fault> decode(const Program& program, base::ByteView data);

// The same for the data behind the number, where the row is known.
std::expected<Decoded, Fault> decode_arguments(const Instruction& row, base::ByteView data);

} // namespace trenvik::layout
