#pragma once

#include "quorvant_ethereum/abi/reader.h"

#include <cstdint>
#include <expected>
#include <string>
#include <string_view>
#include <vector>

// Arguments whose types are known only when a request brings them along.
namespace quorvant_ethereum::abi
{

struct Type {
    enum class Kind : std::uint8_t {
        Bool,
        Int,
        Uint,
        FixedBytes,
        Address,
        Function,
        Bytes,
        String,
        Array,
        FixedArray,
        Tuple,
    };

    Kind kind;
    std::size_t size = 0;         // bits of a number, bytes of fixed bytes, items of a fixed array
    std::vector<Type> inner = {}; // an array's item, or a tuple's members
    bool is_dynamic = false;      // and so stands behind an offset
    int depth = 0;                // of the types within it
};

// Whether a text can be a name in Solidity.
bool is_identifier(std::string_view text);

// Reads a type as Solidity writes it, such as "(uint256,address)[]". The refusal is the reason.
std::expected<Type, std::string> parse_type(std::string_view text);

// The value that a word holds, of any type that takes no more than one.
std::string format_word(const Type& type, base::ByteView word);

// Takes the next value off a call and writes it. Nothing means that the call doesn't hold one.
std::optional<std::string> format_dyn_sol_value(const Type& type, Reader& reader);

} // namespace quorvant_ethereum::abi
