/*
 * Does the part of packed reading and writing that doesn't depend on a record's type. Lengths and
 * kind numbers go through a pair of count functions that mirror each other, in fixed little-endian
 * or in groups of seven bits. Reading moves one cursor forward, and a failure travels up as a text
 * through TRY.
 */
#include "base/packed.h"

#include "base/text.h"

#include <fmt/format.h>

namespace base::packed
{
namespace
{

// The width of a fixed form, and for the two variable forms the largest number of bits that a
// decoded value may have.
constexpr int bits(Count form)
{
    switch (form) {
    case Count::Byte:
        return 8;
    case Count::Short16:
        return 16;
    case Count::Word32:
    case Count::Uleb128:
        return 32;
    case Count::Word64:
        break;
    }
    return 64;
}

constexpr bool is_fixed(Count form)
{
    return form != Count::Uleb128 && form != Count::Short16;
}

} // namespace

Result<ByteView> Reader::take(std::uint64_t size)
{
    if (const auto taken = input_.take(size))
        return *taken;
    return end_of_input(fmt::format("{} bytes wanted, {} left", size, input_.left()));
}

Result<std::uint64_t> Reader::count(Count form)
{
    std::uint64_t number = 0;
    if (is_fixed(form)) {
        // Little-endian, so the last byte is the highest and goes in first: 02 01 gives 0x0102, or
        // 258.
        const auto bytes = TRY(take(bits(form) / 8));
        for (std::size_t i = bytes.size(); i-- > 0;)
            number = number << 8 | bytes[i];
        return number;
    }
    // Each byte adds seven bits, lowest first, and its top bit says that another follows: ac 02 is
    // 0x2c + (2 << 7) = 300.
    for (int shift = 0;; shift += 7) {
        const auto byte = TRY(take(1))[0];
        number |= std::uint64_t{byte & 0x7fU} << shift;
        if (number >> bits(form) != 0)
            return std::unexpected("a length is too large");
        if (byte < 0x80) {
            // A last byte of zero adds nothing: the same number would have two forms.
            if (byte == 0 && shift > 0)
                return std::unexpected("a length is not in its shortest form");
            return number;
        }
        // Bytes of 80 add no bits, so the check on the number never stops a run of them. This one
        // does, and keeps the shift below 64.
        if (shift >= bits(form))
            return std::unexpected("a length is too large");
    }
}

Result<std::size_t> Reader::length()
{
    const auto number = TRY(count(format_.length));
    if (number > input_.left())
        return end_of_input(fmt::format("a list of {} items in {} bytes", number, input_.left()));
    return number;
}

Result<void> Reader::end() const
{
    // The wording comes from the format at run time, so fmt can't check it while compiling; bad
    // braces would throw.
    if (!input_.done())
        return std::unexpected(fmt::format(fmt::runtime(format_.words.left_over), input_.left()));
    return {};
}

Result<void> Reader::into(bool& out)
{
    const auto byte = TRY(take(1))[0];
    if (byte > 1)
        return std::unexpected(fmt::format(fmt::runtime(format_.words.invalid_boolean), byte));
    out = byte == 1;
    return {};
}

Result<void> Reader::into(std::string& out)
{
    // take itself refuses a count above what is left, so nothing is copied on the strength of a
    // false length.
    const auto text = text_of(TRY(take(TRY(count(format_.length)))));
    if (!is_utf8(text))
        return std::unexpected("a text is not UTF-8");
    out = text;
    return {};
}

Result<void> Reader::into(Bytes& out)
{
    out = copy(TRY(take(TRY(count(format_.length)))));
    return {};
}

Result<void> Reader::enter()
{
    // Callers lower depth_ again once their value is read, so it counts open levels, not records:
    // the 128th level passes and the 129th is refused.
    if (++depth_ > max_depth)
        return std::unexpected("nested too deeply");
    return {};
}

std::unexpected<std::string> Reader::end_of_input(std::string_view sizes) const
{
    const auto words = format_.words.end_of_input;
    return std::unexpected(words.empty() ? fmt::format("unexpected end of input: {}", sizes) : std::string(words));
}

std::unexpected<std::string> Reader::unknown_kind(std::uint64_t kind) const
{
    return std::unexpected(fmt::format(fmt::runtime(format_.words.unknown_kind), kind));
}

Writer& Writer::count(Count form, std::uint64_t number)
{
    if (is_fixed(form))
        return raw(ByteView(little_endian(number)).first(bits(form) / 8));
    // The low seven bits go first, marked as continued: 300 becomes ac, then 02. Zero skips the
    // loop and is the single byte 00.
    for (; number >= 0x80; number >>= 7)
        out_.push_back(static_cast<std::uint8_t>(number | 0x80));
    out_.push_back(static_cast<std::uint8_t>(number));
    return *this;
}

} // namespace base::packed
