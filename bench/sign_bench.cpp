// Measures: base
// Signing a PSBT of 4 MiB takes less than 150 ms from start to exit, the phone's part included, and less than 40 MiB.
#include "base/hex.h"
#include "tests/keldo_cli/desk.h"

#include <fstream>
#include <stdexcept>

#include <benchmark/benchmark.h>
#include <nlohmann/json.hpp>
#include <sys/resource.h>

namespace
{

constexpr std::uint32_t filling = (4 << 20) - 4096;

// A transaction that the phone signs, with a large entry of its own behind the unsigned transaction.
std::string large_psbt()
{
    std::ifstream file(PHONE_DATA);
    const auto row = nlohmann::json::parse(file).back();
    const auto record = base::unhex(row["request"].get<std::string>()).value();
    const auto psbt = base::ByteView(record).subspan(3);
    const std::size_t end = 8 + psbt[7]; // behind the magic, a key of two bytes and the transaction with its size
    std::string large(base::text_of(psbt.first(end)));
    large += "\x03\xf0\x01x\xfe";
    large += base::text_of(base::little_endian(filling));
    large.append(filling, '\x80');
    return large += base::text_of(psbt.subspan(end));
}

void sign_psbt(benchmark::State& state)
{
    test::Desk desk;
    if (desk.pair({"--name", "alice"}).status != 0)
        throw std::runtime_error("the phone can't be paired");
    test::fill(desk / "psbt", large_psbt());
    for (auto _ : state) {
        const auto ended = desk.run({"sign", (desk / "psbt").string(), "--session", "alice", "--tcp", desk.address()});
        if (ended.status != 0)
            throw std::runtime_error(ended.err);
    }
    rusage used{};
    getrusage(RUSAGE_CHILDREN, &used); // the phone still runs, so it isn't counted
    state.counters["peak_MiB"] = static_cast<double>(used.ru_maxrss) / 1024;
}
BENCHMARK(sign_psbt)->Unit(benchmark::kMillisecond)->UseRealTime();

} // namespace
