/*
 * Turns instruction data into values by the rows of a table. decode takes the number in front,
 * finds its row and hands the bytes behind it to decode_arguments, which reads one value for each
 * argument of the row. A value begins where the one before it ended, so a row's order is the order
 * of the bytes, and the first fault ends the reading.
 */
#include "trenvik/layout.h"

#include "base/result.h"
#include "base/text.h"

#include <algorithm>

namespace trenvik::layout
{
namespace
{

template<class T>
using Read = std::expected<T, Fault>;

Read<std::uint64_t> read_number(base::Cursor& input, std::size_t size)
{
    const auto bytes = input.take(size);
    if (!bytes)
        return std::unexpected(Fault::TooShort);
    std::uint64_t number = 0;
    // The lowest byte comes first in the data, so the loop starts at the last one: 0x02 0x01 gives
    // 1, then 1 << 8 | 2 = 258.
    for (std::size_t i = size; i-- > 0;)
        number = number << 8 | (*bytes)[i];
    return number;
}

Read<std::optional<Address>> read_key(base::Cursor& input)
{
    const auto key = input.take_array<32>();
    if (!key)
        return std::unexpected(Fault::TooShort);
    return key;
}

Read<std::optional<Address>> read_optional_key(base::Cursor& input)
{
    const auto flag = TRY(read_number(input, 1));
    if (flag > 1)
        return std::unexpected(Fault::BadValue);
    // An absent key takes up its flag byte alone, so the next value follows at once.
    return flag == 1 ? read_key(input) : std::nullopt;
}

Read<std::string> read_text(base::Cursor& input, std::uint64_t length)
{
    const auto bytes = input.take(length);
    if (!bytes)
        return std::unexpected(Fault::TooShort);
    const auto text = base::text_of(*bytes);
    if (!base::is_utf8(text))
        return std::unexpected(Fault::BadValue);
    return std::string(text);
}

Read<Value> read_value(base::Cursor& input, Kind kind)
{
    switch (kind) {
    case Kind::Byte:
        return read_number(input, 1);
    case Kind::Word32:
        return read_number(input, 4);
    case Kind::Word64:
        return read_number(input, 8);
    case Kind::Key:
        return read_key(input);
    case Kind::OptionalKey:
        return read_optional_key(input);
    case Kind::Text:
        return read_text(input, TRY(read_number(input, 8)));
    case Kind::Rest:
        return read_text(input, input.left());
    case Kind::None:
        break;
    }
    return std::unexpected(Fault::BadValue);
}

} // namespace

std::expected<Decoded, Fault> decode(const Program& program, base::ByteView data)
{
    base::Cursor input(data);
    const auto tag = TRY(read_number(input, program.tag_size));
    const auto row = std::ranges::find(program.instructions, tag, &Instruction::tag);
    if (row == program.instructions.end())
        return std::unexpected(Fault::UnknownTag);
    return decode_arguments(*row, input.rest());
}

std::expected<Decoded, Fault> decode_arguments(const Instruction& row, base::ByteView data)
{
    base::Cursor input(data);
    // Points into the table, which must outlive the result; texts are copied out of the data.
    Decoded decoded{&row, {}};
    for (const auto& argument : row.arguments) {
        // The first None ends the row. Bytes behind the last argument are no fault: ten bytes for
        // a single Word64 leave two unread.
        if (argument.kind == Kind::None)
            break;
        decoded.arguments.push_back(TRY(read_value(input, argument.kind)));
    }
    return decoded;
}

} // namespace trenvik::layout
