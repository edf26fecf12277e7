/*
 * Finds QR codes in grey pictures with ZBar and draws them with libqrencode. Both directions use
 * Image's layout of one byte a pixel without padding, and both libraries' objects are freed by
 * their unique_ptr on every return.
 */
#include "keldo_mac_helper/platform/QRCode.h"

#include <algorithm>
#include <memory>

#include <qrencode.h>
#include <zbar.h>

namespace keldo_mac_helper::platform
{
namespace
{

constexpr std::size_t moduleSize = 10;
constexpr std::size_t quietZone = 40;

using Scanner = std::unique_ptr<zbar::zbar_image_scanner_t, void (*)(zbar::zbar_image_scanner_t*)>;
using ScannedImage = std::unique_ptr<zbar::zbar_image_t, void (*)(zbar::zbar_image_t*)>;

Scanner makeScanner()
{
    Scanner scanner(zbar::zbar_image_scanner_create(), zbar::zbar_image_scanner_destroy);
    // What is scanned is for the parent alone, not for the system's message bus.
    zbar::zbar_image_scanner_request_dbus(scanner.get(), 0);
    // ZBAR_NONE addresses all kinds of code, so this has to come before QR codes are turned on
    // again.
    zbar::zbar_image_scanner_set_config(scanner.get(), zbar::ZBAR_NONE, zbar::ZBAR_CFG_ENABLE, 0);
    zbar::zbar_image_scanner_set_config(scanner.get(), zbar::ZBAR_QRCODE, zbar::ZBAR_CFG_ENABLE, 1);
    return scanner;
}

} // namespace

Result<std::vector<std::string>> detectQRCodes(const Image& image)
{
    const auto scanner = makeScanner();
    const ScannedImage scanned(zbar::zbar_image_create(), zbar::zbar_image_destroy);
    // Y800 is 8 bits of grey a pixel, just as Image stores it.
    zbar::zbar_image_set_format(scanned.get(), zbar_fourcc('Y', '8', '0', '0'));
    zbar::zbar_image_set_size(scanned.get(), static_cast<unsigned>(image.width), static_cast<unsigned>(image.height));
    // Without a cleanup function the pixels stay the property of `image`, which outlives
    // `scanned`.
    zbar::zbar_image_set_data(scanned.get(), image.luminance.data(), image.luminance.size(), nullptr);
    if (zbar::zbar_scan_image(scanner.get(), scanned.get()) < 0)
        return failure("the picture cannot be searched for QR codes");
    std::vector<std::string> texts;
    // A symbol's text belongs to `scanned`, so it's copied, by length rather than up to a zero
    // byte. A picture without codes gives an empty list, not a failure.
    for (auto* symbol = zbar::zbar_image_first_symbol(scanned.get()); symbol != nullptr;
         symbol = zbar::zbar_symbol_next(symbol))
        texts.emplace_back(zbar::zbar_symbol_get_data(symbol), zbar::zbar_symbol_get_data_length(symbol));
    return texts;
}

Result<Image> drawQRCode(std::string_view text)
{
    // The copy supplies the terminating zero; the text ends at the first zero byte. Version 0 lets
    // the library choose the smallest code that fits.
    const std::unique_ptr<QRcode, void (*)(QRcode*)> code(
        QRcode_encodeString8bit(std::string(text).c_str(), 0, QR_ECLEVEL_M), QRcode_free);
    if (!code)
        return failure("the text does not fit into a QR code");
    const auto modules = static_cast<std::size_t>(code->width);
    // A code of 21 modules gives 21 * 10 + 2 * 40 = 290 pixels a side.
    const std::size_t size = modules * moduleSize + 2 * quietZone;
    Image image{size, size, base::Bytes(size * size, 255)};
    for (std::size_t row = 0; row < modules * moduleSize; ++row) {
        auto* const pixels = image.luminance.data() + (row + quietZone) * size + quietZone;
        for (std::size_t column = 0; column < modules; ++column) {
            // The lowest bit of a module's byte is its colour. Pixel row 25 falls into module row
            // 2.
            const bool dark = (code->data[row / moduleSize * modules + column] & 1) != 0;
            std::fill_n(pixels + column * moduleSize, moduleSize, dark ? 0 : 255);
        }
    }
    return image;
}

} // namespace keldo_mac_helper::platform
