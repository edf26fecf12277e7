#pragma once

#include "base/bytes.h"

#include <concepts>
#include <string_view>
#include <vector>

// Writes the arguments of a contract's function, as in call("transfer(address,uint256)", {address, amount}).
namespace quorvant_ethereum::abi
{

// An encoded value. It stands in its place among the others if all values of its type have the same length. Else it
// stands behind all of them, and an offset in its place leads there.
class Value
{
public:
    template<std::unsigned_integral Int>
    Value(Int number) : Value(base::ByteView(base::big_endian(std::uint64_t{number})))
    {
    }
    Value(bool truth) : Value(std::uint8_t{truth}) {}
    Value(const base::ByteArray<20>& address) : Value(base::ByteView(address)) {}

    static Value bytes(base::ByteView content);
    static Value list(const std::vector<Value>& items); // of one type

    friend base::Bytes encode(const std::vector<Value>& values);

private:
    explicit Value(base::ByteView number); // big-endian, 32 bytes at most
    Value() = default;

    base::Bytes encoded_;
    bool stands_behind_ = false;
};

base::Bytes encode(const std::vector<Value>& values);

// The whole call: the encoded values behind the four bytes by which a contract knows the function.
base::Bytes call(std::string_view signature, const std::vector<Value>& values);

} // namespace quorvant_ethereum::abi
