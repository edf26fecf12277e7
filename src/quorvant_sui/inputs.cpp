/*
 * Reads typed values out of a transaction's inputs and resolves the arguments that name them. The
 * address reader builds on the one for pure bytes, and get_object_value goes from argument to
 * input index to object. Refusals come in two sorts, from undecoded and from ptb::missing, so
 * moving a check between functions can change the kind of error a caller sees.
 */
#include "quorvant_sui/inputs.h"

#include <concepts>

#include <fmt/format.h>

namespace quorvant_sui
{
namespace
{

// Names, for refusals, what an input holds in place of plain bytes.
std::string_view kind_of(const SuiCallArg& input)
{
    // Call it only once Pure is ruled out: whatever isn't an object is named a withdrawal.
    return std::holds_alternative<ObjectInput>(input) ? "object" : "funds withdrawal";
}

quorvant::Result<bool> decode_flag(base::ByteView bytes)
{
    if (bytes.empty())
        return undecoded("bytes array is empty in FromLeBytes");
    // Only 0 and 1 are booleans; a 2 is refused instead of being read as true.
    if (bytes[0] > 1)
        return undecoded(fmt::format("Invalid bool value: {}", bytes[0]));
    return bytes[0] == 1;
}

} // namespace

std::unexpected<quorvant::QuorvantError> undecoded(std::string text)
{
    return quorvant::refuse(quorvant::QuorvantError::Kind::DecodeError, std::move(text));
}

template<class T>
quorvant::Result<T> decode_number(const SuiCallArg& input)
{
    const auto* pure = std::get_if<Pure>(&input);
    if (pure == nullptr)
        return undecoded(fmt::format("Unexpected {} in `decode_number`", kind_of(input)));
    if constexpr (std::same_as<T, bool>) {
        return decode_flag(pure->bytes);
    } else {
        // The length must match the type exactly, with no padding or cutting: a u32 takes 4 bytes,
        // and 01 01 00 00 reads as 257.
        if (pure->bytes.size() != sizeof(T))
            return undecoded(fmt::format("Invalid u{} value: could not convert slice to array", 8 * sizeof(T)));
        return base::read_little_endian<T>(pure->bytes);
    }
}

// The template's body is visible only here, so a type without an instantiation in this list won't
// link elsewhere.
template quorvant::Result<bool> decode_number(const SuiCallArg& input);
template quorvant::Result<std::uint32_t> decode_number(const SuiCallArg& input);
template quorvant::Result<std::uint64_t> decode_number(const SuiCallArg& input);
template quorvant::Result<base::U128> decode_number(const SuiCallArg& input);

quorvant::Result<base::ByteView> pure_bcs_bytes(const SuiCallArg& input)
{
    // The view points into the input's own bytes, so the input must outlive it.
    if (const auto* pure = std::get_if<Pure>(&input))
        return pure->bytes;
    return ptb::missing(fmt::format("Unexpected {} where pure bytes were expected", kind_of(input)));
}

quorvant::Result<SuiAddress> pure_address(const SuiCallArg& input)
{
    const auto bytes = TRY(pure_bcs_bytes(input));
    const auto address = base::exact<32>(bytes);
    if (!address)
        return undecoded(fmt::format("Invalid address: Expected 32 bytes, got {} bytes", bytes.size()));
    return *address;
}

quorvant::Result<std::size_t> parse_numeric_argument(const SuiArgument& argument)
{
    if (const auto* input = std::get_if<Input>(&argument))
        return input->index;
    // Only whole results get this text; nested results and the gas coin fall through to the
    // general one.
    if (std::holds_alternative<CommandResult>(argument))
        return undecoded("Cannot dereference `SuiArgument::Result(N)` as an input index: it references the output of a "
                         "prior command, not the inputs vector");
    return undecoded("Parsing numeric argument from Sui argument (expected `Input`)");
}

quorvant::Result<ObjectID> get_object_value(const ptb::Block& block, const SuiArguments& arguments,
                                            std::size_t position)
{
    if (position >= arguments.size())
        return ptb::missing("Index out of bounds");
    // Tested before the object lookup, so that an index past the inputs and an input that isn't an
    // object give different messages.
    if (TRY(parse_numeric_argument(arguments[position])) >= block.inputs().size())
        return ptb::missing("Command not found");
    const auto* object = block.object_input(arguments[position]);
    if (object == nullptr)
        return ptb::missing("Object not found");
    return object_id(*object);
}

} // namespace quorvant_sui
