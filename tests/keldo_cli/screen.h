/*
 * Turns rendered QR codes back into text, so that tests can compare what was drawn with what was
 * encoded. A PNG file or the lines of a terminal first become a grey picture, through read_png or
 * draw, and scan then looks for a code in it. Bad input to either of the first two throws, while
 * scan returns an empty string.
 */
#pragma once

#include "base/bytes.h"
#include "base/text.h"

#include <stdexcept>
#include <string>
#include <string_view>
#include <vector>

#include <png.h>
#include <zbar.h>

// What a camera would see, and what it reads there.
namespace test
{

// A grey picture, 0 black to 255 white.
struct Picture {
    unsigned width = 0, height = 0;
    // One byte a pixel, row after row without padding, as both libraries below are told to expect.
    base::Bytes pixels;
};

// The text of the one QR code in a picture; empty when there is none.
inline std::string scan(const Picture& picture)
{
    zbar::ImageScanner scanner;
    // ZBAR_NONE addresses every kind of code, so this turns all of them off before the next line
    // turns QR codes on. In the other order nothing would be read.
    scanner.set_config(zbar::ZBAR_NONE, zbar::ZBAR_CFG_ENABLE, 0);
    scanner.set_config(zbar::ZBAR_QRCODE, zbar::ZBAR_CFG_ENABLE, 1);
    zbar::Image image(picture.width, picture.height, "Y800", picture.pixels.data(), picture.pixels.size());
    // More than one code also counts as a failure, so a stray second symbol can't go unnoticed.
    if (scanner.scan(image) != 1)
        return {};
    return image.symbol_begin()->get_data();
}

inline Picture read_png(base::ByteView file)
{
    png_image image{};
    image.version = PNG_IMAGE_VERSION;
    if (!png_image_begin_read_from_memory(&image, file.data(), file.size()))
        throw std::runtime_error(image.message);
    // The format has to be set between the two calls to libpng: the first one fills in the format
    // of the file, and the second converts to what stands here. PNG_IMAGE_SIZE depends on it too,
    // so the buffer is measured only afterwards.
    image.format = PNG_FORMAT_GRAY;
    Picture picture{image.width, image.height, base::Bytes(PNG_IMAGE_SIZE(image))};
    if (!png_image_finish_read(&image, nullptr, picture.pixels.data(), 0, nullptr))
        throw std::runtime_error(image.message);
    return picture;
}

struct Colors {
    std::uint8_t text, background;
};
constexpr Colors dark_terminal = {204, 18};
constexpr Colors light_terminal = {30, 250};

// Draws lines of block characters as a terminal does, with cells twice as high as wide.
inline Picture draw(const std::vector<std::string>& lines, Colors terminal)
{
    // A character becomes 3 pixels wide and 6 high, its halves 3 each, so 15 lines of 29
    // characters give a picture of 87 by 90.
    constexpr unsigned module = 3;
    std::vector<base::Bytes> rows;
    for (std::string_view line : lines) {
        base::Bytes upper, lower;
        // Each line starts with the colors of the terminal again, so a line that wants others has
        // to set them itself.
        auto colors = terminal;
        while (!line.empty()) {
            if (line.starts_with("\x1b[30;107m")) {
                // The sequence asks for black on bright white, which looks the same on every
                // terminal.
                colors = {0, 255};
                line.remove_prefix(9);
                continue;
            }
            if (line.starts_with("\x1b[0m")) {
                colors = terminal;
                line.remove_prefix(4);
                continue;
            }
            // This also removes the character from the line, which is what brings the loop to its
            // end.
            const auto character = base::take_character(line);
            if (character != U' ' && character != U'▀' && character != U'▄' && character != U'█')
                throw std::runtime_error("no block character");
            const bool above = character == U'▀' || character == U'█', below = character == U'▄' || character == U'█';
            upper.insert(upper.end(), module, above ? colors.text : colors.background);
            lower.insert(lower.end(), module, below ? colors.text : colors.background);
        }
        rows.insert(rows.end(), module, upper);
        rows.insert(rows.end(), module, lower);
    }
    // The first row sets the width, so all lines must have the same number of visible characters.
    // Without a line, at throws.
    Picture picture{static_cast<unsigned>(rows.at(0).size()), static_cast<unsigned>(rows.size()), {}};
    for (const auto& row : rows)
        base::append(picture.pixels, row);
    return picture;
}

} // namespace test
