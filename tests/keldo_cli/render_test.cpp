/*
 * Draws QR codes as PNG files and as lines of block characters, then has independent libraries
 * read them back. The first test takes one text through all 40 versions; the second pins down
 * margin, scale and file size for the smallest code.
 */
#include "keldo_cli/render.h"
#include "tests/keldo_cli/screen.h"

#include <gtest/gtest.h>

using namespace keldo_cli;
using qrcode::ErrorCorrection;
using qrcode::QrCode;

namespace
{

TEST(Render, IsReadByOthersAtEveryVersion)
{
    std::string text = "UR:BYTES/1-9/";
    for (int version = 1; version <= 40; ++version) {
        SCOPED_TRACE(version);
        auto code = QrCode::encode_text(text, ErrorCorrection::L).value();
        while (code.version < version) {
            // Sixteen characters are too few to leap over a version: the first two hold 25 and 47
            // at level L, so 13 characters grow to 29 and land in version 2.
            for (int i = 0; i < 16; ++i)
                text += static_cast<char>('A' + text.size() * text.size() % 26);
            code = QrCode::encode_text(text, ErrorCorrection::L).value();
        }
        ASSERT_EQ(code.version, version);

        const auto colored = render::half_blocks(code, true);
        EXPECT_EQ(test::scan(test::read_png(render::png(code, 3))), text);
        EXPECT_EQ(test::scan(test::draw(colored, test::dark_terminal)), text);
        EXPECT_EQ(test::scan(test::draw(colored, test::light_terminal)), text);
        // Without colors the dark modules take the color of the terminal's text, so only a light
        // terminal shows them dark on light.
        EXPECT_EQ(test::scan(test::draw(render::half_blocks(code, false), test::light_terminal)), text);
    }
}

TEST(Render, LeavesAMargin)
{
    const auto code = QrCode::encode_text("", ErrorCorrection::L).value();
    const auto lines = render::half_blocks(code, false);
    EXPECT_EQ(lines.size(), 15);
    EXPECT_EQ(lines[0], std::string(29, ' '));
    EXPECT_TRUE(lines[2].starts_with("    █▀▀▀▀▀█ ")) << lines[2];

    const auto image = render::png(code, 6);
    // After the signature, each chunk costs 12 bytes besides its data. At 6 pixels a module the
    // picture is 174 wide, and each row has one filter byte: 174 * 175 = 30450. The 2, 5 and 4 are
    // the zlib header, the block header and the checksum.
    EXPECT_EQ(image.size(), 8 + 25 + (12 + 18) + (12 + 2 + 5 + 30450 + 4) + 12); // one stored block
    EXPECT_EQ(test::read_png(image).width, 174);
    // A scale of 0 is drawn as 1.
    EXPECT_EQ(test::read_png(render::png(code, 0)).width, 29);
}

} // namespace
