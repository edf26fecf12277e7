#pragma once

#include "base/bytes.h"
#include "keldo_cli/qrcode/codewords.h"

#include <expected>
#include <string_view>

// QR Code Model 2 (ISO/IEC 18004) for texts of one kind of characters: letters and digits in capitals, or any bytes.
namespace keldo_cli::qrcode
{

struct DataTooLong {
    static constexpr std::string_view message = "data too long for a QR code";
};

struct QrCode {
    base::Bytes modules; // row by row from the top left; 1 is dark, 0 is light
    int size = 0;        // modules a side, 21 to 177
    int version = 0;     // 1 to 40
    int mask = 0;

    // Everything around the symbol is light.
    bool dark(int row, int column) const
    {
        const bool inside = row >= 0 && row < size && column >= 0 && column < size;
        return inside && modules[row * size + column] != 0;
    }

    // Makes the smallest symbol that holds the text. Capitals, digits and " $%*+-./:" alone take the least room.
    static std::expected<QrCode, DataTooLong> encode_text(std::string_view text, ErrorCorrection level);
};

} // namespace keldo_cli::qrcode
