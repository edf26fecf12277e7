#pragma once

#include "base/bytes.h"
#include "base/result.h"
#include "base/u256.h"

#include <expected>
#include <string_view>

// Ethereum's recursive length prefix, in its one canonical form.
namespace quorvant_ethereum::rlp
{

template<class T>
using Result = std::expected<T, std::string_view>;

struct Item {
    bool is_list;
    base::ByteView content;  // a list's items, one behind the other
    base::ByteView encoding; // the content with its head
};

// Each takes the next item off its input.
Result<Item> take(base::Cursor& input);
Result<base::ByteView> take_string(base::Cursor& input);
Result<Item> take_list(base::Cursor& input);
Result<base::U256> take_number(base::Cursor& input, std::size_t max_bytes);

void put_string(base::Bytes& out, base::ByteView content);
void put_number(base::Bytes& out, const base::U256& number);
void put_list(base::Bytes& out, base::ByteView content);

} // namespace quorvant_ethereum::rlp
