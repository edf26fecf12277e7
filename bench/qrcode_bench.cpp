// Measures: keldo_cli qrencode
#include "keldo_cli/qrcode.h"

#include <memory>
#include <string>

#include <benchmark/benchmark.h>
#include <qrencode.h>

// One frame of an animated code: a part of 1000 characters. Both encoders choose the same version.
namespace
{

const std::string part = [] {
    std::string text = "UR:CRYPTO-PSBT/17-300/";
    for (unsigned i = 0; text.size() < 1000; ++i)
        text += static_cast<char>('A' + i * i * 7 % 26);
    return text;
}();

void keldo(benchmark::State& state)
{
    using namespace keldo_cli::qrcode;
    for (auto _ : state)
        state.counters["version"] = QrCode::encode_text(part, ErrorCorrection::L)->version;
}
BENCHMARK(keldo)->Unit(benchmark::kMicrosecond);

void libqrencode(benchmark::State& state)
{
    for (auto _ : state) {
        const std::unique_ptr<QRcode, decltype(&QRcode_free)> code(
            QRcode_encodeString(part.c_str(), 0, QR_ECLEVEL_L, QR_MODE_8, 1), QRcode_free);
        state.counters["version"] = code->version;
    }
}
BENCHMARK(libqrencode)->Unit(benchmark::kMicrosecond);

} // namespace
