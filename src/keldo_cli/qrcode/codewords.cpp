#include "keldo_cli/qrcode/codewords.h"

#include <algorithm>
#include <array>
#include <utility>
#include <vector>

namespace keldo_cli::qrcode
{
namespace
{

// By level, then by version from 1.
using Table = std::array<std::array<std::uint8_t, max_version>, 4>;
constexpr Table correction_per_block = {{
    {7,  10, 15, 20, 26, 18, 20, 24, 30, 18, 20, 24, 26, 30, 22, 24, 28, 30, 28, 28,
     28, 28, 30, 30, 26, 28, 30, 30, 30, 30, 30, 30, 30, 30, 30, 30, 30, 30, 30, 30},
    {10, 16, 26, 18, 24, 16, 18, 22, 22, 26, 30, 22, 22, 24, 24, 28, 28, 26, 26, 26,
     26, 28, 28, 28, 28, 28, 28, 28, 28, 28, 28, 28, 28, 28, 28, 28, 28, 28, 28, 28},
    {13, 22, 18, 26, 18, 24, 18, 22, 20, 24, 28, 26, 24, 20, 30, 24, 28, 28, 26, 30,
     28, 30, 30, 30, 30, 28, 30, 30, 30, 30, 30, 30, 30, 30, 30, 30, 30, 30, 30, 30},
    {17, 28, 22, 16, 22, 28, 26, 26, 24, 28, 24, 28, 22, 24, 24, 30, 28, 28, 26, 28,
     30, 24, 30, 30, 30, 30, 30, 30, 30, 30, 30, 30, 30, 30, 30, 30, 30, 30, 30, 30},
}};
constexpr Table block_count = {{
    {1, 1, 1, 1,  1,  2,  2,  2,  2,  4,  4,  4,  4,  4,  6,  6,  6,  6,  7,  8,
     8, 9, 9, 10, 12, 12, 12, 13, 14, 15, 16, 17, 18, 19, 19, 20, 21, 22, 24, 25},
    {1,  1,  1,  2,  2,  4,  4,  4,  5,  5,  5,  8,  9,  9,  10, 10, 11, 13, 14, 16,
     17, 17, 18, 20, 21, 23, 25, 26, 28, 29, 31, 33, 35, 37, 38, 40, 43, 45, 47, 49},
    {1,  1,  2,  2,  4,  4,  6,  6,  8,  8,  8,  10, 12, 16, 12, 17, 16, 18, 21, 20,
     23, 23, 25, 27, 29, 34, 34, 35, 38, 40, 43, 45, 48, 51, 53, 56, 59, 62, 65, 68},
    {1,  1,  2,  4,  4,  4,  5,  6,  8,  8,  11, 11, 16, 16, 18, 16, 19, 21, 25, 25,
     25, 34, 30, 32, 35, 37, 40, 42, 45, 48, 51, 54, 57, 60, 63, 66, 70, 74, 77, 81},
}};

constexpr int at(const Table& table, ErrorCorrection level, int version)
{
    return table[static_cast<int>(level)][version - 1];
}

constexpr int total_codewords(int version)
{
    int modules = (16 * version + 128) * version + 64;
    if (const int centres = alignment_centres(version); centres > 0)
        modules -= (25 * centres - 10) * centres - 55;
    if (version >= 7)
        modules -= 36;
    return modules / 8;
}

constexpr int data_codewords(ErrorCorrection level, int version)
{
    return total_codewords(version) - at(correction_per_block, level, version) * at(block_count, level, version);
}
static_assert(data_codewords(ErrorCorrection::L, 1) == 19 && data_codewords(ErrorCorrection::H, 40) == 1276);

// The value of each character in alphanumeric mode, or -1.
constexpr auto alphanumeric_value = [] {
    constexpr std::string_view characters = "0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZ $%*+-./:";
    std::array<std::int8_t, 256> values{};
    values.fill(-1);
    for (std::size_t i = 0; i < characters.size(); ++i)
        values[static_cast<std::uint8_t>(characters[i])] = static_cast<std::int8_t>(i);
    return values;
}();

constexpr int value_of(char character)
{
    return alphanumeric_value[static_cast<std::uint8_t>(character)];
}

enum class Mode : std::uint8_t { Alphanumeric = 0b0010, Byte = 0b0100 };

constexpr int count_bits(Mode mode, int version)
{
    if (mode == Mode::Alphanumeric)
        return version <= 9 ? 9 : version <= 26 ? 11 : 13;
    return version <= 9 ? 8 : 16;
}

constexpr std::size_t data_bits(Mode mode, std::size_t length)
{
    return mode == Mode::Alphanumeric ? length / 2 * 11 + length % 2 * 6 : length * 8;
}

std::optional<int> smallest_version(Mode mode, std::size_t length, ErrorCorrection level)
{
    for (int version = 1; version <= max_version; ++version) {
        const int count = count_bits(mode, version);
        const std::size_t capacity = 8 * data_codewords(level, version);
        if (length >> count == 0 && 4 + count + data_bits(mode, length) <= capacity)
            return version;
    }
    return std::nullopt;
}

class BitWriter
{
public:
    void put(std::size_t value, int bits)
    {
        while (bits-- > 0) {
            if (used_ % 8 == 0)
                bytes_.push_back(0);
            bytes_.back() |= static_cast<std::uint8_t>(((value >> bits) & 1) << (7 - used_ % 8));
            ++used_;
        }
    }
    std::size_t used() const { return used_; }
    base::Bytes take() { return std::move(bytes_); }

private:
    base::Bytes bytes_;
    std::size_t used_ = 0;
};

void put_text(BitWriter& out, std::string_view text, Mode mode)
{
    if (mode == Mode::Byte) {
        for (const char c : text)
            out.put(static_cast<std::uint8_t>(c), 8);
        return;
    }
    for (; text.size() >= 2; text.remove_prefix(2))
        out.put(45 * value_of(text[0]) + value_of(text[1]), 11);
    if (!text.empty())
        out.put(value_of(text[0]), 6);
}

// Writes the text with its heading, and fills the rest of the symbol as the standard says.
base::Bytes data_of(std::string_view text, Mode mode, ErrorCorrection level, int version)
{
    const std::size_t capacity = data_codewords(level, version);
    BitWriter bits;
    bits.put(static_cast<std::size_t>(mode), 4);
    bits.put(text.size(), count_bits(mode, version));
    put_text(bits, text, mode);
    bits.put(0, std::min<std::size_t>(4, 8 * capacity - bits.used()));
    auto data = bits.take();
    for (std::uint8_t pad = 0xec; data.size() < capacity; pad ^= 0xec ^ 0x11)
        data.push_back(pad);
    return data;
}

// The numbers of GF(256) as powers of two, and back.
struct Field {
    std::array<std::uint8_t, 510> power{};
    std::array<std::uint8_t, 256> logarithm{};
};
constexpr Field field = [] {
    Field made;
    unsigned number = 1;
    for (unsigned i = 0; i < 255; ++i) {
        made.power[i] = made.power[i + 255] = static_cast<std::uint8_t>(number);
        made.logarithm[number] = static_cast<std::uint8_t>(i);
        number = (number << 1) ^ ((number >> 7) * 0x11d);
    }
    return made;
}();

constexpr std::uint8_t multiply(std::uint8_t a, std::uint8_t b)
{
    return a == 0 || b == 0 ? 0 : field.power[field.logarithm[a] + field.logarithm[b]];
}

// The product of (x - 2^i) for i below the degree, without its leading coefficient.
base::Bytes generator(int degree)
{
    base::Bytes product(degree);
    product.back() = 1;
    for (int i = 0; i < degree; ++i) {
        const auto root = field.power[i];
        for (std::size_t j = 0; j < product.size(); ++j) {
            const auto next = j + 1 < product.size() ? product[j + 1] : 0;
            product[j] = static_cast<std::uint8_t>(multiply(product[j], root) ^ next);
        }
    }
    return product;
}

base::Bytes correction_of(base::ByteView block, base::ByteView divisor)
{
    base::Bytes remainder(divisor.size());
    for (const auto byte : block) {
        const std::uint8_t factor = byte ^ remainder.front();
        std::shift_left(remainder.begin(), remainder.end(), 1);
        remainder.back() = 0;
        for (std::size_t i = 0; i < divisor.size(); ++i)
            remainder[i] ^= multiply(divisor[i], factor);
    }
    return remainder;
}

void interleave(base::Bytes& out, const std::vector<base::Bytes>& blocks)
{
    for (std::size_t i = 0; i < blocks.back().size(); ++i) {
        for (const auto& block : blocks) {
            if (i < block.size())
                out.push_back(block[i]);
        }
    }
}

// Cuts the data into blocks, of which the last ones may be one codeword longer, and adds what corrects their errors.
base::Bytes with_corrections(base::ByteView data, ErrorCorrection level, int version)
{
    const auto divisor = generator(at(correction_per_block, level, version));
    const std::size_t count = at(block_count, level, version);
    std::vector<base::Bytes> blocks, corrections;
    base::Cursor rest(data);
    for (std::size_t i = 0; i < count; ++i) {
        blocks.push_back(base::copy(*rest.take((data.size() + i) / count)));
        corrections.push_back(correction_of(blocks.back(), divisor));
    }
    base::Bytes out;
    out.reserve(total_codewords(version));
    interleave(out, blocks);
    interleave(out, corrections);
    return out;
}

} // namespace

std::optional<Codewords> codewords_of(std::string_view text, ErrorCorrection level)
{
    const bool alphanumeric = std::ranges::all_of(text, [](char c) { return value_of(c) >= 0; });
    const auto mode = alphanumeric ? Mode::Alphanumeric : Mode::Byte;
    const auto version = smallest_version(mode, text.size(), level);
    if (!version)
        return std::nullopt;
    return Codewords{*version, with_corrections(data_of(text, mode, level, *version), level, *version)};
}

} // namespace keldo_cli::qrcode
