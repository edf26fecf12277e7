/*
 * Reads and writes sizes over a cursor and a growing byte string. The reader takes just the form
 * that the writer would choose, so a number has a single encoding.
 */
#include "keldo_cli/payload/compact_size.h"

#include <concepts>
#include <limits>

namespace keldo_cli::payload::compact_size
{
namespace
{

// The largest number that the next shorter form can hold is passed as shorter; a number up to it
// is refused. So fd fc 00 gives nothing, and fd fd 00 gives 253.
template<std::unsigned_integral Int>
std::optional<std::uint64_t> take_above(base::Cursor& input, std::uint64_t shorter)
{
    const auto size = input.take_little_endian<Int>();
    return size && *size > shorter ? std::optional<std::uint64_t>(*size) : std::nullopt;
}

template<std::unsigned_integral Int>
void put_marked(base::Bytes& out, std::uint8_t mark, std::uint64_t size)
{
    out.push_back(mark);
    base::append(out, base::little_endian(static_cast<Int>(size)));
}

} // namespace

std::optional<std::uint64_t> take(base::Cursor& input)
{
    const auto first = input.take(1);
    if (!first)
        return std::nullopt;
    switch (first->front()) {
    case 0xfd:
        return take_above<std::uint16_t>(input, 0xfc);
    case 0xfe:
        return take_above<std::uint32_t>(input, std::numeric_limits<std::uint16_t>::max());
    case 0xff:
        return take_above<std::uint64_t>(input, std::numeric_limits<std::uint32_t>::max());
    default:
        return first->front();
    }
}

std::optional<base::ByteView> take_sized(base::Cursor& input)
{
    const auto size = take(input);
    return size ? input.take(*size) : std::nullopt;
}

void put(base::Bytes& out, std::uint64_t size)
{
    // Bytes from 0xfd on are marks, so one byte alone goes up to 252. 253 becomes fd fd 00, and
    // 65536 becomes fe 00 00 01 00.
    if (size < 0xfd)
        out.push_back(static_cast<std::uint8_t>(size));
    else if (size <= std::numeric_limits<std::uint16_t>::max())
        put_marked<std::uint16_t>(out, 0xfd, size);
    else if (size <= std::numeric_limits<std::uint32_t>::max())
        put_marked<std::uint32_t>(out, 0xfe, size);
    else
        put_marked<std::uint64_t>(out, 0xff, size);
}

void put_sized(base::Bytes& out, base::ByteView bytes)
{
    put(out, bytes.size());
    base::append(out, bytes);
}

} // namespace keldo_cli::payload::compact_size
