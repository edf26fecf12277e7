// Measures: keldo_wire
// Reading an envelope with the largest body takes less time than copying its bytes three times.
#include "keldo_wire/envelope.h"

#include <benchmark/benchmark.h>

using namespace keldo_wire;

namespace
{

const base::Bytes& encoded()
{
    static const auto bytes = envelope::Payload{qr::UrType::Psbt, base::Bytes(envelope::max_body, 1), {}}.encode();
    return bytes;
}

void copy_three_times(benchmark::State& state)
{
    for (auto _ : state)
        for (int i = 0; i < 3; ++i)
            benchmark::DoNotOptimize(base::copy(encoded()));
}
BENCHMARK(copy_three_times);

void decode_envelope(benchmark::State& state)
{
    for (auto _ : state)
        benchmark::DoNotOptimize(envelope::Reply::decode(encoded(), {}));
}
BENCHMARK(decode_envelope);

} // namespace
