#pragma once

#include "base/bytes.h"

#include <cstdint>
#include <optional>
#include <string_view>

// What a QR code says, before it is drawn.
namespace keldo_cli::qrcode
{

// How much of a symbol may be damaged: about 7, 15, 25 or 30 percent.
enum class ErrorCorrection : std::uint8_t { L, M, Q, H };

constexpr int max_version = 40;

// How many rows, and how many columns, of alignment patterns a version has.
constexpr int alignment_centres(int version)
{
    return version == 1 ? 0 : version / 7 + 2;
}

struct Codewords {
    int version = 0;   // the smallest that holds the text
    base::Bytes bytes; // in the order in which they are drawn
};

// Nothing when no version holds the text.
std::optional<Codewords> codewords_of(std::string_view text, ErrorCorrection level);

} // namespace keldo_cli::qrcode
