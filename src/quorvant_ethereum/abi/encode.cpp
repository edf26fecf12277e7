/*
 * Lays out the arguments of a contract call in words of 32 bytes. A Value holds its finished
 * encoding, and encode joins several of them into a front and the contents behind it. A list goes
 * through encode too, behind its count, so the offsets within it start after the count.
 */
#include "quorvant_ethereum/abi/encode.h"

#include "base/hash.h"

namespace quorvant_ethereum::abi
{
namespace
{

constexpr std::size_t word = 32;

base::Bytes number(std::uint64_t value)
{
    base::Bytes out(word - sizeof value);
    base::append(out, base::big_endian(value));
    return out;
}

} // namespace

Value::Value(base::ByteView number) : encoded_(word - number.size())
{
    base::append(encoded_, number);
}

Value Value::bytes(base::ByteView content)
{
    Value out;
    out.stands_behind_ = true;
    out.encoded_ = number(content.size());
    base::append(out.encoded_, content);
    // Fills up the last word: 5 bytes of content make 37 with the length before them and grow to
    // 64, while empty content stays at 32.
    out.encoded_.resize((out.encoded_.size() + word - 1) / word * word);
    return out;
}

Value Value::list(const std::vector<Value>& items)
{
    Value out;
    out.stands_behind_ = true;
    out.encoded_ = number(items.size());
    base::append(out.encoded_, encode(items));
    return out;
}

base::Bytes encode(const std::vector<Value>& values)
{
    std::size_t front = 0;
    for (const auto& value : values)
        front += value.stands_behind_ ? word : value.encoded_.size();
    base::Bytes out, behind;
    for (const auto& value : values) {
        // For a number and two contents of 64 encoded bytes each, the front takes 96 bytes and the
        // offsets are 96 and 160.
        base::append(out, value.stands_behind_ ? number(front + behind.size()) : value.encoded_);
        if (value.stands_behind_)
            base::append(behind, value.encoded_);
    }
    base::append(out, behind);
    return out;
}

base::Bytes call(std::string_view signature, const std::vector<Value>& values)
{
    auto out = base::copy(base::ByteView(base::keccak256(base::bytes_of(signature))).first(4));
    base::append(out, encode(values));
    return out;
}

} // namespace quorvant_ethereum::abi
