// Measures: base
#include "base/bytes.h"
#include "tests/keldo_cli/desk.h"

#include <stdexcept>

#include <benchmark/benchmark.h>
#include <sys/resource.h>

namespace
{

// A transaction of nearly 4 MiB: the demonstration's, with ballast in a field that nobody knows.
std::string large_psbt()
{
    auto psbt = test::content(DEMO_DATA "bitcoin.psbt");
    const std::size_t transaction = psbt.find(std::string_view("\xff\x01\x00", 3)) + 3;
    const auto end = transaction + 1 + static_cast<unsigned char>(psbt[transaction]);
    const std::string ballast((4 << 20) - psbt.size() - 64, 'x');
    const auto size = base::little_endian(static_cast<std::uint32_t>(ballast.size()));
    return psbt.insert(end, "\x02\xf0\x01\xfe" + std::string(base::text_of(size)) + ballast);
}

// From the program's start to its exit, with the phone's own work and everything that goes over the loopback.
void sign_4_mib(benchmark::State& state)
{
    test::Desk desk;
    test::fill(desk / "large.psbt", large_psbt());
    if (const auto paired = desk.pair({"--name", "phone"}); paired.status != 0)
        throw std::runtime_error(paired.err);
    for (auto _ : state) {
        const auto signed_one = desk.run({"sign", desk / "large.psbt", "--session", "phone", "--tcp", desk.address()});
        if (signed_one.status != 0)
            throw std::runtime_error(signed_one.err);
    }
    rusage usage{};
    getrusage(RUSAGE_CHILDREN, &usage); // the phone is still running, so this is the desktop's
    state.counters["peak_MiB"] = static_cast<double>(usage.ru_maxrss) / 1024;
}

BENCHMARK(sign_4_mib)->Unit(benchmark::kMillisecond)->UseRealTime();

} // namespace
