/*
 * The byte types that the rest builds on, with conversions between views, fixed arrays, text and
 * integers. Views borrow, so the bytes behind them must outlive them; arrays and `Bytes` own.
 * Parsing goes through `Cursor`, whose typed reads all pass through `take` and its length check,
 * and so meet the preconditions of the unchecked readers.
 */
#pragma once

#include <algorithm>
#include <array>
#include <concepts>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

namespace base
{

using Bytes = std::vector<std::uint8_t>;
using ByteView = std::span<const std::uint8_t>;

template<std::size_t N>
using ByteArray = std::array<std::uint8_t, N>;

// Amounts of several chains have 128 bits.
__extension__ using U128 = unsigned __int128;

// The standard concept may leave out the 128-bit type, depending on the language mode, so it is
// named here.
template<class T>
concept Unsigned = std::unsigned_integral<T> || std::same_as<T, U128>;

inline ByteView bytes_of(std::string_view text)
{
    return {reinterpret_cast<const std::uint8_t*>(text.data()), text.size()};
}

inline std::string_view text_of(ByteView bytes)
{
    return {reinterpret_cast<const char*>(bytes.data()), bytes.size()};
}

inline Bytes copy(ByteView bytes)
{
    return {bytes.begin(), bytes.end()};
}

// The bytes must not be a part of `out` itself, which may move its storage while it grows.
inline void append(Bytes& out, ByteView bytes)
{
    out.insert(out.end(), bytes.begin(), bytes.end());
}

inline bool equal(ByteView a, ByteView b)
{
    return std::ranges::equal(a, b);
}

// The N bytes of a view that is known to hold exactly as many.
template<std::size_t N>
ByteArray<N> to_array(ByteView bytes)
{
    ByteArray<N> out;
    std::copy_n(bytes.begin(), N, out.begin());
    return out;
}

// The checked way to an array: a view that is longer or shorter than N gives nothing.
template<std::size_t N>
std::optional<ByteArray<N>> exact(ByteView bytes)
{
    if (bytes.size() != N)
        return std::nullopt;
    return to_array<N>(bytes);
}

// The highest byte comes first: 258 in 32 bits becomes 00 00 01 02.
template<Unsigned Int>
constexpr ByteArray<sizeof(Int)> big_endian(Int value)
{
    ByteArray<sizeof(Int)> out{};
    for (std::size_t i = 0; i < sizeof(Int); ++i)
        out[i] = static_cast<std::uint8_t>(value >> (8 * (sizeof(Int) - 1 - i)));
    return out;
}

template<Unsigned Int>
constexpr ByteArray<sizeof(Int)> little_endian(Int value)
{
    ByteArray<sizeof(Int)> out{};
    for (std::size_t i = 0; i < sizeof(Int); ++i)
        out[i] = static_cast<std::uint8_t>(value >> (8 * i));
    return out;
}

// Reads the number that the first sizeof(Int) bytes hold; the caller has checked that they are there.
template<Unsigned Int>
constexpr Int read_big_endian(ByteView bytes)
{
    Int value = 0;
    for (std::size_t i = 0; i < sizeof(Int); ++i)
        value = static_cast<Int>((value << 8) | bytes[i]);
    return value;
}

// Starts at the last byte, which is the highest: 02 01 reads as 258. The caller guarantees
// sizeof(Int) bytes.
template<Unsigned Int>
constexpr Int read_little_endian(ByteView bytes)
{
    Int value = 0;
    for (std::size_t i = sizeof(Int); i-- > 0;)
        value = static_cast<Int>((value << 8) | bytes[i]);
    return value;
}

// Walks over borrowed bytes. A read that asks for more than is left returns nothing and moves nothing.
class Cursor
{
public:
    explicit Cursor(ByteView bytes) : rest_(bytes) {}

    ByteView rest() const { return rest_; }
    std::size_t left() const { return rest_.size(); }
    bool done() const { return rest_.empty(); }

    // The count has 64 bits, so that a length read from the input can be compared whole, before it
    // is used as a size.
    std::optional<ByteView> take(std::uint64_t count)
    {
        if (count > rest_.size())
            return std::nullopt;
        const auto taken = rest_.first(count);
        rest_ = rest_.subspan(count);
        return taken;
    }

    template<std::size_t N>
    std::optional<ByteArray<N>> take_array()
    {
        const auto taken = take(N);
        if (!taken)
            return std::nullopt;
        return to_array<N>(*taken);
    }

    template<Unsigned Int>
    std::optional<Int> take_little_endian()
    {
        const auto taken = take(sizeof(Int));
        if (!taken)
            return std::nullopt;
        return read_little_endian<Int>(*taken);
    }

private:
    // What is still unread; it shrinks from the front alone.
    ByteView rest_;
};

} // namespace base
