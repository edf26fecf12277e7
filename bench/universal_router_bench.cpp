// Measures: quorvant_ethereum
// Ten commands are shown in less than 100 microseconds, and the time grows in step with their number.
#include "quorvant_ethereum/uniswap/config.h"
#include "quorvant_ethereum/uniswap/universal_router.h"

#include <benchmark/benchmark.h>

using namespace quorvant_ethereum;

namespace
{

void put(base::Bytes& out, std::uint64_t word)
{
    base::append(out, base::big_endian(base::U256(word)));
}

// execute(bytes,bytes[]) with `count` swaps, each through one pool.
base::Bytes swaps(std::size_t count)
{
    const std::size_t command_words = 1 + (count + 31) / 32;
    constexpr std::size_t input_bytes = 32 * 8;
    base::Bytes call{0x24, 0x85, 0x6b, 0xc3};
    put(call, 64);
    put(call, 64 + 32 * command_words);
    put(call, count);
    call.resize(call.size() + 32 * (command_words - 1)); // the code of the swap is 0
    put(call, count);
    for (std::size_t i = 0; i < count; ++i)
        put(call, 32 * count + i * (32 + input_bytes));
    for (std::size_t i = 0; i < count; ++i) {
        for (const std::uint64_t word : {input_bytes, std::size_t{1}, std::size_t{1'000'000}, i, std::size_t{160},
                                         std::size_t{1}, std::size_t{43}})
            put(call, word);
        call.resize(call.size() + 64, 0x11);
    }
    return call;
}

void show(benchmark::State& state)
{
    const auto call = swaps(static_cast<std::size_t>(state.range(0)));
    const Tokens tokens(1, uniswap::known_contracts());
    for (auto _ : state) {
        if (!uniswap::universal_router::visualize_tx_commands(tokens, call, {}, 0))
            state.SkipWithError("the call isn't read");
    }
    state.SetComplexityN(state.range(0));
}
BENCHMARK(show)->RangeMultiplier(10)->Range(10, 10'000)->Unit(benchmark::kMicrosecond)->Complexity(benchmark::oN);

// Builds the tables of contracts and tokens, which happens before the first call is shown.
void build_the_tables(benchmark::State& state)
{
    for (auto _ : state) {
        ContractRegistry registry;
        uniswap::register_contracts(registry);
    }
}
BENCHMARK(build_the_tables)->Unit(benchmark::kMicrosecond);

} // namespace
