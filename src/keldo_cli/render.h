#pragma once

#include "base/bytes.h"
#include "keldo_cli/qrcode.h"

#include <string>
#include <string_view>
#include <vector>

// Pictures of a QR code, each with the light margin that readers need.
namespace keldo_cli::render
{

// Lines of a terminal, two rows of modules each. With colour they can be read on any background; without, dark modules
// have the colour of text, which must be darker than the background.
std::vector<std::string> half_blocks(const qrcode::QrCode& code, bool color);

// A grey PNG image in which each module is `scale` pixels wide. Its first bytes say that this program made it.
base::Bytes png(const qrcode::QrCode& code, int scale);
inline constexpr std::size_t png_head = 64; // how many of the first bytes `is_own_png` needs
bool is_own_png(base::ByteView head);

// Appends one chunk of a PNG image; the type has four letters.
void chunk(base::Bytes& out, std::string_view type, base::ByteView data);

} // namespace keldo_cli::render
