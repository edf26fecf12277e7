/*
 * Draws a QR code as terminal text or as a PNG image. Both drawings run from `-margin` to `size +
 * margin` and ask `dark` about places outside the symbol, so they count on it answering false
 * there. The image is put together in memory: rows of pixels, then a zlib stream from
 * `put_stored`, then the chunks in order, each framed by `chunk`. The text chunk stands before the
 * pixels so that `is_own_png` can find it in the first bytes.
 */
#include "keldo_cli/render.h"

#include "base/hash.h"

#include <algorithm>

#include <zlib.h>

namespace keldo_cli::render
{
namespace
{

constexpr int margin = 4;
// The length is given because the text contains a zero byte, where a plain literal would end: 8
// letters, the zero and 9 more make 18. It has to change with the name.
constexpr std::string_view software("Software\0keldo-cli", 18); // a picture's entry for who made it

// Appends a zlib stream that holds the data as it is.
void put_stored(base::Bytes& out, base::ByteView data)
{
    // A stored block gives its length in 16 bits. Data of 70000 bytes becomes blocks of 65535 and
    // 4465.
    constexpr std::size_t max_block = 65535;
    base::append(out, base::ByteArray<2>{0x78, 0x01});
    for (auto rest = data; !rest.empty();) {
        const auto block = rest.first(std::min(rest.size(), max_block));
        rest = rest.subspan(block.size());
        const auto length = static_cast<std::uint16_t>(block.size());
        // `rest` has already been shortened, so the final-block mark is set on the last block
        // alone.
        out.push_back(rest.empty() ? 1 : 0);
        base::append(out, base::little_endian(length));
        // The format wants the length's complement as well. `~` works on a widened `int`, so the
        // cast cuts it back to 16 bits.
        base::append(out, base::little_endian(static_cast<std::uint16_t>(~length)));
        base::append(out, block);
    }
    // The inner call returns Adler-32's starting value. The sum covers the data without block
    // headers and is stored big-endian, unlike the lengths.
    const auto checksum = ::adler32_z(::adler32_z(0, nullptr, 0), data.data(), data.size());
    base::append(out, base::big_endian(static_cast<std::uint32_t>(checksum)));
}

} // namespace

std::vector<std::string> half_blocks(const qrcode::QrCode& code, bool color)
{
    constexpr std::string_view black_on_white = "\x1b[30;107m", reset = "\x1b[0m";
    // Indexed by twice the upper module plus the lower one: dark above light is 2, the upper half
    // block.
    constexpr std::string_view characters[] = {" ", "▄", "▀", "█"};

    std::vector<std::string> lines;
    // A code of size 21 has 29 rows with its margins and gives 15 lines. The last line pairs row
    // 24 with row 25, which lies past the margin and is light.
    for (int row = -margin; row < code.size + margin; row += 2) {
        std::string line(color ? black_on_white : "");
        for (int column = -margin; column < code.size + margin; ++column)
            line += characters[2 * code.dark(row, column) + code.dark(row + 1, column)];
        line += color ? reset : "";
        lines.push_back(std::move(line));
    }
    return lines;
}

void chunk(base::Bytes& out, std::string_view type, base::ByteView data)
{
    base::append(out, base::big_endian(static_cast<std::uint32_t>(data.size())));
    // The checksum covers type and data but not the length, so its start is noted after the length
    // is written.
    const auto start = out.size();
    base::append(out, base::bytes_of(type));
    base::append(out, data);
    base::append(out, base::big_endian(base::crc32(base::ByteView(out).subspan(start))));
}

bool is_own_png(base::ByteView head)
{
    // The entry ends at byte 59 of the image: 8 of signature, 25 for the IHDR chunk, 8 of length
    // and type, and 18 of text. A longer entry or an earlier chunk must still fit within
    // `png_head`.
    return base::text_of(head).contains(software);
}

base::Bytes png(const qrcode::QrCode& code, int scale)
{
    scale = std::max(scale, 1);
    const int side = scale * (code.size + 2 * margin);

    base::Bytes pixels;
    pixels.reserve(side * (side + 1));
    for (int y = 0; y < side; ++y) {
        pixels.push_back(0); // this row is not filtered
        // Dividing before taking off the margin keeps the division on numbers that are not
        // negative. At scale 10, pixel 39 gives module -1, in the margin, and pixel 40 gives
        // module 0.
        for (int x = 0; x < side; ++x)
            pixels.push_back(code.dark(y / scale - margin, x / scale - margin) ? 0 : 255);
    }
    base::Bytes compressed;
    compressed.reserve(pixels.size() + pixels.size() / 8192 + 16);
    put_stored(compressed, pixels);

    base::Bytes header;
    base::append(header, base::big_endian(static_cast<std::uint32_t>(side)));
    base::append(header, base::big_endian(static_cast<std::uint32_t>(side)));
    base::append(header, base::ByteArray<5>{8, 0, 0, 0, 0}); // eight bits of grey, nothing special

    base::Bytes out = {0x89, 'P', 'N', 'G', '\r', '\n', 0x1a, '\n'};
    out.reserve(compressed.size() + 64);
    chunk(out, "IHDR", header);
    chunk(out, "tEXt", base::bytes_of(software));
    chunk(out, "IDAT", compressed);
    chunk(out, "IEND", {});
    return out;
}

} // namespace keldo_cli::render
