/*
 * Reads and writes length-prefixed items, and refuses input that could have been written shorter.
 * Readers advance the cursor they are given and return views into its bytes, so those bytes must
 * outlive the results. The typed readers build on take, and the writers put a head before content
 * that is already complete.
 */
#include "quorvant_ethereum/rlp.h"

#include <algorithm>

namespace quorvant_ethereum::rlp
{
namespace
{

constexpr std::uint8_t string_head = 0x80;
constexpr std::uint8_t list_head = 0xc0;
constexpr std::uint8_t longest_short = 55;

// Gives a view into the argument, empty if all bytes are zero, which is why the number 0 is
// written as the empty string 0x80.
base::ByteView without_leading_zeros(base::ByteView bytes)
{
    const auto first = std::ranges::find_if(bytes, [](std::uint8_t byte) { return byte != 0; });
    return bytes.subspan(static_cast<std::size_t>(first - bytes.begin()));
}

// The size is the head less its base, from 0 to 63. Up to 55 it is the length itself; above, it
// says how many length bytes follow: head 0xb8 gives 56, so one byte, and 0xbf gives 63, so eight,
// which still fit in 64 bits.
Result<std::uint64_t> take_length(base::Cursor& input, std::uint8_t size)
{
    if (size <= longest_short)
        return size;
    const auto bytes = input.take(size - longest_short);
    if (!bytes)
        return std::unexpected("input too short");
    if (bytes->front() == 0)
        return std::unexpected("leading zero");
    const auto length = static_cast<std::uint64_t>(base::u256_from_big_endian(*bytes));
    if (length <= longest_short)
        return std::unexpected("non-canonical size");
    return length;
}

void put_head(base::Bytes& out, std::uint8_t head, std::size_t length)
{
    if (length <= longest_short) {
        out.push_back(static_cast<std::uint8_t>(head + length));
        return;
    }
    const auto bytes = base::big_endian<std::uint64_t>(length);
    const auto significant = without_leading_zeros(bytes);
    out.push_back(static_cast<std::uint8_t>(head + longest_short + significant.size()));
    base::append(out, significant);
}

} // namespace

Result<Item> take(base::Cursor& input)
{
    const auto start = input.rest();
    const auto first = input.take(1);
    if (!first)
        return std::unexpected("input too short");
    const auto head = first->front();
    if (head < string_head)
        return Item{false, *first, *first};
    const bool is_list = head >= list_head;
    const auto length = TRY(take_length(input, static_cast<std::uint8_t>(head - (is_list ? list_head : string_head))));
    const auto content = input.take(length);
    if (!content)
        return std::unexpected("input too short");
    // A byte below 0x80 is its own encoding, so 0x81 0x05 is refused where 0x05 would do.
    if (!is_list && length == 1 && content->front() < string_head)
        return std::unexpected("non-canonical single byte");
    // What was consumed is the start less what is left, which covers the head, its length bytes
    // and the content.
    return Item{is_list, *content, start.first(start.size() - input.left())};
}

Result<base::ByteView> take_string(base::Cursor& input)
{
    const auto item = TRY(take(input));
    if (item.is_list)
        return std::unexpected("unexpected list");
    return item.content;
}

Result<Item> take_list(base::Cursor& input)
{
    const auto item = TRY(take(input));
    if (!item.is_list)
        return std::unexpected("unexpected string");
    return item;
}

Result<base::U256> take_number(base::Cursor& input, std::size_t max_bytes)
{
    const auto bytes = TRY(take_string(input));
    if (!bytes.empty() && bytes.front() == 0)
        return std::unexpected("leading zero");
    if (bytes.size() > max_bytes)
        return std::unexpected("overflow");
    return base::u256_from_big_endian(bytes);
}

void put_string(base::Bytes& out, base::ByteView content)
{
    // The size is tested first, so front() isn't called on empty content.
    if (content.size() != 1 || content.front() >= string_head)
        put_head(out, string_head, content.size());
    base::append(out, content);
}

void put_number(base::Bytes& out, const base::U256& number)
{
    // This buffer must be a named local, because the next line passes on a view into it.
    const auto bytes = base::big_endian(number);
    put_string(out, without_leading_zeros(bytes));
}

void put_list(base::Bytes& out, base::ByteView content)
{
    put_head(out, list_head, content.size());
    base::append(out, content);
}

} // namespace quorvant_ethereum::rlp
