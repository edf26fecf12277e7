#pragma once

#include "base/bytes.h"
#include "base/u256.h"
#include "quorvant_ethereum/address.h"

#include <cstdint>
#include <optional>
#include <tuple>
#include <type_traits>
#include <vector>

// Contract calls as they stand in a transaction: arguments in words of 32 bytes, longer ones behind offsets.
namespace quorvant_ethereum::abi
{

using Selector = base::ByteArray<4>;

// The selector of a call, or nothing if it is shorter than one.
std::optional<Selector> selector(base::ByteView calldata);

// A number of fewer than 256 bits. The other bits of its word are ignored.
template<unsigned Bits>
struct Uint {
    base::U256 value;
};

// Walks over the members of one tuple; offsets count from its first byte. All readers of one call together may read as
// many bytes as the call has. A plain encoding never needs more, but a hostile one could point at the same bytes again
// and again, and make a small call enormous.
class Reader
{
public:
    struct Array;

    Reader(base::ByteView tuple, std::size_t& allowance) : tuple_(tuple), next_(tuple), allowance_(&allowance) {}

    std::optional<base::ByteView> word();
    std::optional<base::ByteView> bytes();
    std::optional<Array> array();
    std::optional<Reader> tuple(); // one that stands behind an offset, because its length varies

    bool read(Address& out);
    bool read(base::U256& out);
    bool read(bool& out);
    bool read(base::ByteView& out);
    template<unsigned Bits>
    bool read(Uint<Bits>& out)
    {
        const bool there = read(out.value);
        out.value &= (base::U256(1) << Bits) - 1;
        return there;
    }
    template<class Item>
    bool read(std::vector<Item>& out);

private:
    std::optional<std::uint64_t> size();

    base::ByteView tuple_;
    base::Cursor next_;
    std::size_t* allowance_;
};

// `count` is only what the call claims. Reading the items shows whether they are there.
struct Reader::Array {
    std::uint64_t count;
    Reader items;
};

template<class Item>
bool Reader::read(std::vector<Item>& out)
{
    auto list = array();
    if (!list)
        return false;
    for (std::uint64_t i = 0; i < list->count; ++i) {
        if (!list->items.read(out.emplace_back()))
            return false;
    }
    return true;
}

// Reads the arguments of a call by their types: Address, U256, Uint, bool, ByteView for bytes, and a vector of these
// for an array. Bytes behind the arguments are ignored, as contracts ignore them.
template<class... Members>
std::optional<std::tuple<Members...>> decode(base::ByteView arguments)
{
    std::size_t allowance = arguments.size();
    Reader reader(arguments, allowance);
    std::tuple<Members...> members;
    if (!std::apply([&](auto&... member) { return (reader.read(member) && ...); }, members))
        return std::nullopt;
    return members;
}

// Turns a function that takes a context and arguments into one that takes the context and the encoded arguments. The
// types of the parameters say how the arguments are read.
template<auto Function>
struct Reading;

template<class Result, class Context, class... Arguments, Result (*Function)(const Context&, Arguments...)>
struct Reading<Function> {
    static std::optional<Result> call(const Context& context, base::ByteView arguments)
    {
        const auto members = decode<std::remove_cvref_t<Arguments>...>(arguments);
        if (!members)
            return std::nullopt;
        return std::apply([&](const auto&... member) { return Function(context, member...); }, *members);
    }
};

template<auto Function>
inline constexpr auto* reading = &Reading<Function>::call;

} // namespace quorvant_ethereum::abi
