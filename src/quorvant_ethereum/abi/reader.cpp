/*
 * Reads words, byte strings, arrays and tuples off an encoded call without copying them.
 * Everything starts from word, which moves the cursor and charges the shared allowance; size reads
 * a word as a number, and tuple uses that number as an offset to open a new reader. Whatever is
 * missing or costs too much gives nothing instead of a partial value.
 */
#include "quorvant_ethereum/abi/reader.h"

#include <algorithm>

namespace quorvant_ethereum::abi
{
namespace
{

bool spend(std::size_t& allowance, std::size_t bytes)
{
    // Compares before it subtracts, because the unsigned allowance would wrap around below zero.
    if (bytes > allowance)
        return false;
    allowance -= bytes;
    return true;
}

} // namespace

std::optional<Selector> selector(base::ByteView calldata)
{
    return base::Cursor(calldata).take_array<4>();
}

std::optional<base::ByteView> Reader::word()
{
    const auto word = next_.take(32);
    if (!word || !spend(*allowance_, 32))
        return std::nullopt;
    return word;
}

// An offset, a length or a count. Nothing if it has more than 64 bits, because no call is that long.
std::optional<std::uint64_t> Reader::size()
{
    const auto bytes = word();
    if (!bytes || std::ranges::any_of(bytes->first(24), [](std::uint8_t byte) { return byte != 0; }))
        return std::nullopt;
    return base::read_big_endian<std::uint64_t>(bytes->subspan(24));
}

std::optional<Reader> Reader::tuple()
{
    const auto offset = size();
    // An offset equal to the size is accepted and gives a reader with nothing left in it.
    if (!offset || *offset > tuple_.size())
        return std::nullopt;
    return Reader(tuple_.subspan(*offset), *allowance_);
}

std::optional<base::ByteView> Reader::bytes()
{
    auto place = tuple();
    const auto length = place ? place->size() : std::nullopt;
    const auto content = length ? place->next_.take(*length) : std::nullopt;
    // Content of 5 bytes costs 69 in all: a word for the offset, one for the length, and the 5
    // bytes. The padding behind them is neither charged nor required.
    if (!content || !spend(*allowance_, content->size()))
        return std::nullopt;
    return content;
}

std::optional<Reader::Array> Reader::array()
{
    auto place = tuple();
    const auto count = place ? place->size() : std::nullopt;
    if (!count)
        return std::nullopt;
    // The items' reader starts behind the count, since offsets within an array count from there.
    return Array{*count, Reader(place->next_.rest(), *allowance_)};
}

bool Reader::read(Address& out)
{
    const auto bytes = word();
    if (bytes)
        out = base::to_array<20>(bytes->last(20));
    return bytes.has_value();
}

bool Reader::read(base::U256& out)
{
    const auto bytes = word();
    if (bytes)
        out = base::u256_from_big_endian(*bytes);
    return bytes.has_value();
}

bool Reader::read(bool& out)
{
    const auto bytes = word();
    // Any byte that isn't zero makes the value true; a word other than 0 or 1 isn't refused.
    if (bytes)
        out = std::ranges::any_of(*bytes, [](std::uint8_t byte) { return byte != 0; });
    return bytes.has_value();
}

bool Reader::read(base::ByteView& out)
{
    const auto content = bytes();
    if (content)
        out = *content;
    return content.has_value();
}

} // namespace quorvant_ethereum::abi
