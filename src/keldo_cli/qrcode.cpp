#include "keldo_cli/qrcode.h"

#include <algorithm>
#include <array>
#include <bitset>
#include <cstdlib>
#include <initializer_list>
#include <limits>
#include <utility>
#include <vector>

namespace keldo_cli::qrcode
{
namespace
{

constexpr int size_of(int version)
{
    return 4 * version + 17;
}
constexpr int max_size = size_of(max_version);

constexpr int mask_count = 8;

constexpr bool inverts(int mask, int i, int j)
{
    switch (mask) {
    case 0:
        return (i + j) % 2 == 0;
    case 1:
        return i % 2 == 0;
    case 2:
        return j % 3 == 0;
    case 3:
        return (i + j) % 3 == 0;
    case 4:
        return (i / 2 + j / 3) % 2 == 0;
    case 5:
        return i * j % 2 + i * j % 3 == 0;
    case 6:
        return (i * j % 2 + i * j % 3) % 2 == 0;
    default:
        return ((i + j) % 2 + i * j % 3) % 2 == 0;
    }
}

// A row or a column of modules, from the left or the top.
using Line = std::bitset<max_size>;

// Every mask repeats itself after twelve rows and after twelve columns.
struct MaskLines {
    std::array<Line, 12> rows, columns;
};

const MaskLines& mask_lines(int mask)
{
    static const auto all = [] {
        std::array<MaskLines, mask_count> made;
        for (int number = 0; number < mask_count; ++number) {
            auto& lines = made[number];
            for (int i = 0; i < 12 * max_size; ++i) {
                lines.rows[i % 12][i / 12] = inverts(number, i % 12, i / 12);
                lines.columns[i % 12][i / 12] = inverts(number, i / 12, i % 12);
            }
        }
        return made;
    }();
    return all[mask];
}

// The data, followed by the remainder of its division, which has `bits` bits.
constexpr unsigned with_remainder(unsigned data, int bits, unsigned divisor)
{
    unsigned remainder = data;
    for (int i = 0; i < bits; ++i)
        remainder = (remainder << 1) ^ ((remainder >> (bits - 1)) * divisor);
    return (data << bits) | remainder;
}

// The penalty of one row or column: for runs of one colour, and for what looks like a finder pattern.
int line_penalty(const Line& dark, const Line& has_next)
{
    const auto like_next = ~(dark ^ (dark >> 1)) & has_next;
    const auto three = like_next & (like_next >> 1);
    const auto five = three & (three >> 2);
    const auto run_starts = five & ~(five << 1);

    const auto finder = dark & ~(dark >> 1) & (dark >> 2) & (dark >> 3) & (dark >> 4) & ~(dark >> 5) & (dark >> 6);
    const auto one_of_two_before = (dark << 1) | (dark << 2);
    const auto one_of_two_after = (dark >> 7) | (dark >> 8);
    const auto light_before = ~(one_of_two_before | (one_of_two_before << 2));
    const auto light_after = ~(one_of_two_after | (one_of_two_after >> 2));
    const auto finders = finder & (light_before | light_after);

    return five.count() + 2 * run_starts.count() + 40 * finders.count();
}

// The grid while a symbol is made. It is held by rows and by columns, so that both can be examined a line at a time.
class Builder
{
public:
    explicit Builder(int version) : size_(size_of(version)) { draw_function_patterns(version); }

    void place(base::ByteView codewords);
    void apply_mask(int mask);
    void draw_format(ErrorCorrection level, int mask);
    int penalty() const;
    base::Bytes modules() const;

private:
    void set(int row, int column, bool dark)
    {
        rows_[row][column] = dark;
        columns_[column][row] = dark;
    }
    void set_function(int row, int column, bool dark)
    {
        set(row, column, dark);
        function_[row][column] = true;
    }
    bool is_function(int row, int column) const { return function_[row][column]; }

    void draw_function_patterns(int version);
    void draw_rings(int row, int column, std::initializer_list<bool> rings);
    void draw_alignment_patterns(int version);
    void draw_version(int version);

    int size_;
    std::array<Line, max_size> rows_, columns_;
    std::array<Line, max_size> function_; // the modules that masks leave alone: the same ones in rows and columns
};

void Builder::draw_function_patterns(int version)
{
    for (int i = 0; i < size_; ++i) {
        set_function(6, i, i % 2 == 0);
        set_function(i, 6, i % 2 == 0);
    }
    for (const auto& [row, column] : {std::pair{3, 3}, {3, size_ - 4}, {size_ - 4, 3}})
        draw_rings(row, column, {true, true, false, true, false});
    draw_alignment_patterns(version);
    draw_format(ErrorCorrection::L, 0); // reserves its modules; the final bits are drawn with the mask
    if (version >= 7)
        draw_version(version);
}

// Draws squares around a centre, the innermost first, as far as they are inside the symbol.
void Builder::draw_rings(int row, int column, std::initializer_list<bool> rings)
{
    const int radius = static_cast<int>(rings.size()) - 1;
    for (int i = std::max(row - radius, 0); i <= std::min(row + radius, size_ - 1); ++i) {
        for (int j = std::max(column - radius, 0); j <= std::min(column + radius, size_ - 1); ++j)
            set_function(i, j, rings.begin()[std::max(std::abs(i - row), std::abs(j - column))]);
    }
}

void Builder::draw_alignment_patterns(int version)
{
    const int count = alignment_centres(version);
    if (count == 0)
        return;
    const int step = version == 32 ? 26 : 2 * ((4 * version + 2 * count + 1) / (2 * count - 2));
    std::vector<int> centres = {6};
    for (int i = count - 2; i >= 0; --i)
        centres.push_back(size_ - 7 - i * step);
    for (const int row : centres) {
        for (const int column : centres) {
            const bool on_finder =
                (row == 6 && column == 6) || (row == 6 && column == size_ - 7) || (row == size_ - 7 && column == 6);
            if (!on_finder)
                draw_rings(row, column, {true, false, true});
        }
    }
}

void Builder::draw_version(int version)
{
    const auto bits = with_remainder(static_cast<unsigned>(version), 12, 0x1f25);
    for (int i = 0; i < 18; ++i) {
        const bool dark = ((bits >> i) & 1) != 0;
        set_function(i / 3, size_ - 11 + i % 3, dark);
        set_function(size_ - 11 + i % 3, i / 3, dark);
    }
}

void Builder::draw_format(ErrorCorrection level, int mask)
{
    constexpr std::array<unsigned, 4> level_bits = {0b01, 0b00, 0b11, 0b10};
    const auto data = (level_bits[static_cast<int>(level)] << 3) | static_cast<unsigned>(mask);
    const auto bits = with_remainder(data, 10, 0x537) ^ 0x5412;
    const auto dark = [&](int i) { return ((bits >> i) & 1) != 0; };

    // Around the finder pattern at the top left, past the timing patterns, and once more beside the two others.
    for (int i = 0; i < 8; ++i) {
        set_function(i < 6 ? i : i + 1, 8, dark(i));
        set_function(8, size_ - 1 - i, dark(i));
    }
    for (int i = 8; i < 15; ++i) {
        set_function(8, i == 8 ? 7 : 14 - i, dark(i));
        set_function(size_ - 15 + i, 8, dark(i));
    }
    set_function(size_ - 8, 8, true);
}

// Goes up and down through pairs of columns from the right, without the column of the timing pattern.
void Builder::place(base::ByteView codewords)
{
    std::size_t bit = 0;
    const auto place_next = [&](int row, int column) {
        if (is_function(row, column) || bit == 8 * codewords.size())
            return;
        set(row, column, ((codewords[bit / 8] >> (7 - bit % 8)) & 1) != 0);
        ++bit;
    };
    bool upwards = true;
    for (int right = size_ - 1; right > 0; right -= right == 8 ? 3 : 2) {
        for (int i = 0; i < size_; ++i) {
            const int row = upwards ? size_ - 1 - i : i;
            place_next(row, right);
            place_next(row, right - 1);
        }
        upwards = !upwards;
    }
}

void Builder::apply_mask(int mask)
{
    const auto& lines = mask_lines(mask);
    for (int i = 0; i < size_; ++i) {
        const auto maskable = ~function_[i] & (~Line() >> (max_size - size_));
        rows_[i] ^= lines.rows[i % 12] & maskable;
        columns_[i] ^= lines.columns[i % 12] & maskable;
    }
}

int Builder::penalty() const
{
    const auto has_next = ~Line() >> (max_size - size_ + 1);
    int penalty = 0;
    std::size_t dark = 0;
    for (int i = 0; i < size_; ++i) {
        penalty += line_penalty(rows_[i], has_next) + line_penalty(columns_[i], has_next);
        dark += rows_[i].count();
    }
    for (int i = 0; i + 1 < size_; ++i) {
        const auto& upper = rows_[i];
        const auto& lower = rows_[i + 1];
        const auto squares = ~(upper ^ (upper >> 1)) & ~(lower ^ (lower >> 1)) & ~(upper ^ lower) & has_next;
        penalty += 3 * squares.count();
    }
    const int total = size_ * size_;
    const int imbalance = std::abs(20 * static_cast<int>(dark) - 10 * total);
    const int steps = (imbalance + total - 1) / total;
    return penalty + 10 * std::max(steps - 1, 0);
}

base::Bytes Builder::modules() const
{
    base::Bytes modules;
    modules.reserve(size_ * size_);
    for (int row = 0; row < size_; ++row) {
        for (int column = 0; column < size_; ++column)
            modules.push_back(rows_[row][column]);
    }
    return modules;
}

int best_mask(Builder& builder, ErrorCorrection level)
{
    int best = 0, lowest = std::numeric_limits<int>::max();
    for (int mask = 0; mask < mask_count; ++mask) {
        builder.apply_mask(mask);
        builder.draw_format(level, mask);
        const int penalty = builder.penalty();
        builder.apply_mask(mask); // takes it off again
        if (penalty < lowest) {
            best = mask;
            lowest = penalty;
        }
    }
    return best;
}

} // namespace

std::expected<QrCode, DataTooLong> QrCode::encode_text(std::string_view text, ErrorCorrection level)
{
    const auto codewords = codewords_of(text, level);
    if (!codewords)
        return std::unexpected(DataTooLong{});

    Builder builder(codewords->version);
    builder.place(codewords->bytes);
    const int mask = best_mask(builder, level);
    builder.apply_mask(mask);
    builder.draw_format(level, mask);
    return QrCode{builder.modules(), size_of(codewords->version), codewords->version, mask};
}

} // namespace keldo_cli::qrcode
