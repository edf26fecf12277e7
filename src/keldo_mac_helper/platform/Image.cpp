/*
 * Loads PNG and JPEG files as 8-bit grey pictures and halves such pictures. loadImage() reads the
 * whole file into memory, picks a decoder by the first bytes rather than the file's name, and puts
 * the path in front of any error. Both decoders read the header first, let blankImage() check the
 * size, and only then decode pixels into the buffer it made. The limits below bound the memory and
 * work that a file can ask for.
 */
#include "keldo_mac_helper/platform/Image.h"

#include <cerrno>
#include <csetjmp>
#include <cstdio>
#include <memory>

#include <jerror.h>
#include <jpeglib.h>
#include <png.h>

namespace keldo_mac_helper::platform
{
namespace
{

constexpr std::size_t maxFileSize = 64 << 20;
// At one byte a pixel, this also bounds the buffer to 100 million bytes.
constexpr std::size_t maxPixels = 100'000'000;
constexpr int maxScans = 100; // of a JPEG, each of which may be tiny and still touch every pixel

Result<base::Bytes> readFile(const std::string& path)
{
    const std::unique_ptr<std::FILE, int (*)(std::FILE*)> file(std::fopen(path.c_str(), "rbe"), std::fclose);
    if (!file)
        return failure(systemText(errno));
    base::Bytes content;
    base::Bytes block(1 << 16);
    // A length of zero means the end or an error, which ferror() tells apart below. The size is
    // checked block by block, so at most one block beyond the limit is ever held.
    while (const auto length = std::fread(block.data(), 1, block.size(), file.get())) {
        base::append(content, base::ByteView(block).first(length));
        if (content.size() > maxFileSize)
            return failure("the file is too large");
    }
    if (std::ferror(file.get()) != 0)
        return failure(systemText(errno));
    return content;
}

Result<Image> blankImage(std::size_t width, std::size_t height)
{
    // Dividing avoids an overflow of width * height. With a height of 5000 the limit is 20000, so
    // 20000 x 5000 passes and 20001 x 5000 doesn't.
    if (width == 0 || height == 0 || width > maxPixels / height)
        return failure("the picture is empty or too large");
    return Image{width, height, base::Bytes(width * height)};
}

Result<Image> decodePNG(base::ByteView file)
{
    png_image png{};
    png.version = PNG_IMAGE_VERSION;
    const std::unique_ptr<png_image, void (*)(png_image*)> cleanup(&png, png_image_free);
    if (png_image_begin_read_from_memory(&png, file.data(), file.size()) == 0)
        return failure(png.message);
    // Set after the header is read, which fills in the file's own format, and before the pixels
    // are decoded.
    png.format = PNG_FORMAT_GRAY;
    auto image = TRY(blankImage(png.width, png.height));
    const png_color white{255, 255, 255};
    // Transparent parts are blended onto white, as the grey format has no alpha. A row stride of 0
    // means rows without padding, as Image has them.
    if (png_image_finish_read(&png, &white, image.luminance.data(), 0, nullptr) == 0)
        return failure(png.message);
    return image;
}

// Extends the library's error manager, so that stopDecoding() can get from the decoder's err
// pointer to the jump target and the message.
struct JPEGErrors : jpeg_error_mgr {
    std::jmp_buf stop;
    char message[JMSG_LENGTH_MAX];
};

// The library's error_exit must not return, and its default ends the process. The text is
// formatted before the jump, while the decoder still holds the error's details.
[[noreturn]] void stopDecoding(j_common_ptr decoder)
{
    auto* const errors = static_cast<JPEGErrors*>(decoder->err);
    errors->format_message(decoder, errors->message);
    std::longjmp(errors->stop, 1);
}

// Called by the library as it decodes. Scan 100 passes; scan 101 raises an error that ends in
// stopDecoding().
void limitScans(j_common_ptr decoder)
{
    if (reinterpret_cast<j_decompress_ptr>(decoder)->input_scan_number > maxScans)
        ERREXIT(decoder, JERR_BAD_PROGRESSION);
}

// The library leaves these functions with a jump when it meets an error, so they own nothing.
bool readHeader(jpeg_decompress_struct& decoder, JPEGErrors& errors, base::ByteView file)
{
    if (setjmp(errors.stop) != 0)
        return false;
    jpeg_mem_src(&decoder, file.data(), file.size());
    jpeg_read_header(&decoder, TRUE);
    return true;
}

bool readRows(jpeg_decompress_struct& decoder, JPEGErrors& errors, Image& image)
{
    // A new jump target, because the one set in readHeader() became invalid when that function
    // returned.
    if (setjmp(errors.stop) != 0)
        return false;
    // Must follow the header, which sets a default, and precede the start of decompression.
    decoder.out_color_space = JCS_GRAYSCALE;
    jpeg_start_decompress(&decoder);
    while (decoder.output_scanline < decoder.output_height) {
        // The library advances output_scanline with each row read. At 640 pixels a row, row 3
        // starts at byte 1920.
        JSAMPROW row = image.luminance.data() + decoder.output_scanline * image.width;
        jpeg_read_scanlines(&decoder, &row, 1);
    }
    return true;
}

Result<Image> decodeJPEG(base::ByteView file)
{
    JPEGErrors errors{};
    jpeg_decompress_struct decoder{};
    // The error manager must be in place before the decoder is created, since creation may already
    // report errors.
    decoder.err = jpeg_std_error(&errors);
    errors.error_exit = stopDecoding;
    // Keeps the library's warnings off standard error.
    errors.output_message = [](j_common_ptr) {};
    jpeg_create_decompress(&decoder);
    const std::unique_ptr<jpeg_decompress_struct, void (*)(jpeg_decompress_struct*)> cleanup(&decoder,
                                                                                             jpeg_destroy_decompress);
    jpeg_progress_mgr progress{};
    progress.progress_monitor = limitScans;
    // Set after jpeg_create_decompress(), which clears the structure apart from its error manager.
    decoder.progress = &progress;
    if (!readHeader(decoder, errors, file))
        return failure(errors.message);
    auto image = TRY(blankImage(decoder.image_width, decoder.image_height));
    if (!readRows(decoder, errors, image))
        return failure(errors.message);
    return image;
}

Result<Image> decodeFile(const std::string& path)
{
    const auto file = TRY(readFile(path));
    constexpr std::uint8_t pngStart[] = {0x89, 'P', 'N', 'G'};
    constexpr std::uint8_t jpegStart[] = {0xff, 0xd8};
    const auto startsWith = [&](base::ByteView start) {
        // The length is checked first, so an empty or very short file matches neither format.
        return file.size() >= start.size() && base::equal(base::ByteView(file).first(start.size()), start);
    };
    if (startsWith(pngStart))
        return decodePNG(file);
    if (startsWith(jpegStart))
        return decodeJPEG(file);
    return failure("neither a PNG nor a JPEG picture");
}

} // namespace

// An odd last column or row is dropped: 5 x 3 becomes 2 x 1. The sum is computed as int, so four
// bytes can't overflow it, and the mean is rounded down: 10, 11, 12 and 14 give 47 / 4 = 11.
Image halved(const Image& image)
{
    Image half{image.width / 2, image.height / 2, base::Bytes((image.width / 2) * (image.height / 2))};
    for (std::size_t row = 0; row < half.height; ++row) {
        const auto* const upper = image.luminance.data() + 2 * row * image.width;
        const auto* const lower = upper + image.width;
        auto* const pixels = half.luminance.data() + row * half.width;
        for (std::size_t i = 0; i < half.width; ++i)
            pixels[i] =
                static_cast<std::uint8_t>((upper[2 * i] + upper[2 * i + 1] + lower[2 * i] + lower[2 * i + 1]) / 4);
    }
    return half;
}

Result<Image> loadImage(const std::string& path)
{
    auto image = decodeFile(path);
    if (!image)
        return failure("cannot read " + path + ": " + image.error().message);
    return image;
}

} // namespace keldo_mac_helper::platform
