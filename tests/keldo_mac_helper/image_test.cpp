/*
 * Draws QR codes in memory, stores them as PNG or JPEG files and checks what comes back when they
 * are read. The helpers at the top alter the pixels of a picture or encode it, and the fixture
 * writes the encoded bytes to a path that the program can open. One test runs the built program
 * with decode-qr and compares its status and both outputs. The other calls loadImage in this
 * process with cut, altered and oversized files, which lets it also check how much memory was
 * taken.
 */
#include "keldo_mac_helper/platform/QRCode.h"
#include "tests/keldo_cli/program.h"
#include "tests/keldo_cli/temporary_folder.h"

#include <cstdio>
#include <random>

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <jpeglib.h>
#include <png.h>
#include <sys/resource.h>

using keldo_mac_helper::platform::Image;

namespace
{

std::string png(const Image& image)
{
    png_image header{};
    header.version = PNG_IMAGE_VERSION;
    header.width = static_cast<png_uint_32>(image.width);
    header.height = static_cast<png_uint_32>(image.height);
    header.format = PNG_FORMAT_GRAY;
    png_alloc_size_t size = 0;
    // Without a buffer this only stores the needed size, which the second call then fills. A row
    // stride of 0 means that rows follow each other without padding, as they do in luminance.
    png_image_write_to_memory(&header, nullptr, &size, 0, image.luminance.data(), 0, nullptr);
    std::string file(size, '\0');
    png_image_write_to_memory(&header, file.data(), &size, 0, image.luminance.data(), 0, nullptr);
    return file;
}

std::string jpeg(const Image& image, bool progressive = false)
{
    jpeg_compress_struct encoder{};
    jpeg_error_mgr errors{};
    encoder.err = jpeg_std_error(&errors);
    jpeg_create_compress(&encoder);
    unsigned char* content = nullptr;
    unsigned long size = 0;
    // As content is null, libjpeg allocates the buffer itself and replaces it when it grows. The
    // pointer and the size are valid only after jpeg_finish_compress.
    jpeg_mem_dest(&encoder, &content, &size);
    encoder.image_width = static_cast<JDIMENSION>(image.width);
    encoder.image_height = static_cast<JDIMENSION>(image.height);
    encoder.input_components = 1;
    encoder.in_color_space = JCS_GRAYSCALE;
    // Needs in_color_space to be set, and clears any list of scans, so the progressive scans have
    // to be asked for after it.
    jpeg_set_defaults(&encoder);
    if (progressive)
        jpeg_simple_progression(&encoder);
    jpeg_start_compress(&encoder, TRUE);
    while (encoder.next_scanline < encoder.image_height) {
        auto* row = const_cast<JSAMPROW>(image.luminance.data() + encoder.next_scanline * image.width);
        jpeg_write_scanlines(&encoder, &row, 1);
    }
    jpeg_finish_compress(&encoder);
    std::string file(reinterpret_cast<char*>(content), size);
    jpeg_destroy_compress(&encoder);
    // Destroying the encoder leaves the buffer of jpeg_mem_dest to the caller, so it is freed
    // here, after its bytes were copied into the string.
    std::free(content);
    return file;
}

// As a camera sees it in the dark.
Image darkened(Image image)
{
    // Starts from the default seed, so the grain is the same in every run. White (255) becomes 51
    // to 70 and black (0) becomes 0 to 19, so the two never overlap and the sum fits into a byte.
    std::minstd_rand grain;
    for (auto& pixel : image.luminance)
        pixel = static_cast<std::uint8_t>(pixel / 5 + grain() % 20);
    return image;
}

// Two pictures on one white sheet; the second is no higher than the first.
Image side_by_side(const Image& left, const Image& right)
{
    // Starts out white, so the rows below a lower right-hand picture need no filling.
    Image sheet{left.width + right.width, left.height, base::Bytes((left.width + right.width) * left.height, 255)};
    auto place = sheet.luminance.begin();
    for (std::size_t row = 0; row < left.height; ++row) {
        place = std::copy_n(&left.luminance[row * left.width], left.width, place);
        if (row < right.height)
            std::copy_n(&right.luminance[row * right.width], right.width, place);
        // Moves past the right half even where nothing was copied into it, so that the next row
        // starts at the left edge.
        place += static_cast<std::ptrdiff_t>(right.width);
    }
    return sheet;
}

struct Pictures : testing::Test {
    std::string file(std::string_view content) const
    {
        // Each call uses the same path, so a file has to be read before the next one is made.
        test::fill(folder / "picture", content);
        return folder / "picture";
    }
    test::TemporaryFolder folder;
    std::string text = "UR:KELDO-PAIR/TEST";
    // Is drawn from text, which therefore has to be declared before it.
    Image code = keldo_mac_helper::platform::drawQRCode(text).value();
};

TEST_F(Pictures, AreReadFromFiles)
{
    const std::string other_text = "UR:KELDO-PAIR/SMALL";
    const auto small = halved(halved(keldo_mac_helper::platform::drawQRCode(other_text).value()));
    const auto two = side_by_side(code, small);
    // For the sheets with two codes the expected output starts with the right-hand one, so the
    // lines don't follow the sheet from left to right.
    const std::pair<std::string, std::string> cases[] = {
        {png(code), text + '\n'},
        {jpeg(code), text + '\n'},
        {png(darkened(code)), text + '\n'},
        {png(two), other_text + '\n' + text + '\n'},
        {png(darkened(two)), other_text + '\n' + text + '\n'},
    };
    for (const auto& [content, out] : cases) {
        const auto decoded = test::run("keldo-mac-helper", {"decode-qr", file(content)});
        EXPECT_EQ(decoded.status, 0) << decoded.err;
        EXPECT_EQ(decoded.out, out);
        EXPECT_EQ(decoded.err, "");
    }
    // A code that can be read but holds no UR text counts as no code at all.
    const auto address = png(keldo_mac_helper::platform::drawQRCode("https://docs.example.org/").value());
    const auto other = test::run("keldo-mac-helper", {"decode-qr", file(address)});
    EXPECT_EQ(other.status, 1);
    EXPECT_EQ(other.err, "keldo-mac-helper: no UR QR code found\n");
}

TEST_F(Pictures, MayBeDamagedOrLie)
{
    using keldo_mac_helper::platform::loadImage;
    for (const auto& content : {png(code), jpeg(code)}) {
        // Cuts the file at every fiftieth of its size: 5000 bytes would be cut to 0, 100, 200 and
        // so on up to 4900. The file needs at least 50 bytes for the step not to be 0.
        for (std::size_t length = 0; length < content.size(); length += content.size() / 50)
            (void)loadImage(file(content.substr(0, length)));
        for (std::size_t at = 0; at < content.size(); at += content.size() / 200 + 1) {
            auto damaged = content;
            // Flips all bits of one byte. Whether such a file still loads is left open; the loop
            // only needs loadImage to return.
            damaged[at] = static_cast<char>(~damaged[at]);
            (void)loadImage(file(damaged));
        }
    }
    EXPECT_THAT(loadImage(file("\x89PNG and no more")).error().message, testing::StartsWith("cannot read "));
    for (const bool progressive : {false, true}) {
        auto huge = jpeg(code, progressive);
        // Finds the start-of-frame marker, ff c2 for progressive and ff c0 for baseline files. Two
        // bytes of marker, two of length and one of precision come before the height and width,
        // hence the 5. Both sides become 0xffdc = 65500, the most that libjpeg takes, which makes
        // over four billion pixels.
        const auto size = huge.find(progressive ? "\xff\xc2" : "\xff\xc0") + 5;
        huge.replace(size, 4, "\xff\xdc\xff\xdc");
        EXPECT_THAT(loadImage(file(huge)).error().message, testing::EndsWith("the picture is empty or too large"));
    }
    rusage used{};
    getrusage(RUSAGE_SELF, &used);
    // Linux counts ru_maxrss in KiB, so the limit is 1 GiB. It is the peak of the whole process so
    // far, so it has to be read after the huge pictures were tried.
    EXPECT_LT(used.ru_maxrss, 1 << 20) << "memory was taken for a picture that is refused";
    // Each scan is a few bytes of the file, and goes over the whole picture.
    auto endless = jpeg(code, true);
    // The last two bytes are the end marker. The last scan, from its ff da marker up to there, is
    // inserted 200 more times in front of it.
    const auto end = endless.size() - 2;
    const auto scan = endless.substr(endless.rfind("\xff\xda"), end - endless.rfind("\xff\xda"));
    for (int i = 0; i < 200; ++i)
        endless.insert(end, scan);
    EXPECT_THAT(loadImage(file(endless)).error().message, testing::HasSubstr("Invalid progressive"));
}

} // namespace
