// Measures: keldo_wire
#include "keldo_wire/qr.h"

#include <algorithm>
#include <random>

#include <benchmark/benchmark.h>

using namespace keldo_wire::qr;

namespace
{

struct Scan {
    std::vector<std::string> texts; // as a camera reads them if it misses every third part
    std::size_t fragments;
};

// The seed determines the message, so the same arguments give the same bytes in each run.
Scan scan(std::size_t fragments, std::size_t fragment_length, unsigned seed)
{
    base::Bytes message(fragments * fragment_length);
    std::mt19937 random(seed);
    std::ranges::generate(message, [&] { return static_cast<std::uint8_t>(random()); });
    auto encoder = UrEncoder::make(UrType::CryptoPsbt, message, fragment_length).value();
    Scan scan{{}, fragments};
    UrDecoder decoder;
    // The count starts at 1, so parts 3, 6, 9 and so on are lost. Of the first 300 parts 200
    // arrive, and the loop goes on until the decoder has the whole message.
    for (std::size_t i = 1;; ++i) {
        auto text = encoder.next_part().value();
        if (i % 3 == 0)
            continue;
        scan.texts.push_back(std::move(text));
        if (decoder.receive(scan.texts.back())->complete)
            return scan;
    }
}

void read(const Scan& scan)
{
    // A new decoder for each pass, so nothing is known from the last one.
    UrDecoder decoder;
    for (const auto& text : scan.texts)
        benchmark::DoNotOptimize(decoder.receive(text));
}

void every_third_part_missed(benchmark::State& state)
{
    const auto texts = scan(static_cast<std::size_t>(state.range(0)), 200, 1);
    for (auto _ : state)
        read(texts);
}
BENCHMARK(every_third_part_missed)->Arg(300)->Arg(1001)->Unit(benchmark::kMillisecond);

void parts_needed_for_a_fragment(benchmark::State& state)
{
    constexpr unsigned messages = 200;
    double sum = 0, most = 0;
    for (auto _ : state) {
        for (unsigned seed = 0; seed < messages; ++seed) {
            const auto one = scan(300, 50, seed);
            // Counts only parts that arrived: 360 of them for 300 fragments give 1.2.
            const auto needed = static_cast<double>(one.texts.size()) / 300;
            sum += needed;
            most = std::max(most, needed);
        }
    }
    // Divides by the messages of one pass, so the mean is right only with the single iteration set
    // below.
    state.counters["mean"] = sum / messages;
    state.counters["most"] = most;
}
BENCHMARK(parts_needed_for_a_fragment)->Iterations(1)->Unit(benchmark::kMillisecond);

} // namespace
