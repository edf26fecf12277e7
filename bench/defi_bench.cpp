// Measures: quorvant_solana
// Twenty DeFi instructions are shown in a few milliseconds, and the largest transaction that is put into words in less
// than half a second.
#include "base/hex.h"
#include "quorvant_solana/converter.h"
#include "trenvik/idl_document.h"

#include <benchmark/benchmark.h>

using namespace quorvant_solana;
using trenvik::Address;
using trenvik::address;

namespace
{

constexpr auto drift = address("dRiftyHA39MWEi3m9aunc5MzRF1JYuBsbn6VPcn33UH");
constexpr auto jupiter = address("JUP6LkbZbjS1jKKwapdHNy74zcZ3tLUZoi5QNyVTaV4");

// A transaction with `calls` calls of a program, each with `accounts` accounts.
std::string transaction(const Address& program, std::size_t calls, std::size_t accounts, std::string_view data)
{
    trenvik::Message message;
    message.header = {1, 0, 1};
    message.account_keys = {{1}, program};
    const trenvik::CompiledInstruction call{1, base::Bytes(accounts), *base::unhex(data)};
    message.instructions.assign(calls, call);
    return base::hex(write(trenvik::Transaction{{{}}, message}));
}

void show(benchmark::State& state, const std::string& text)
{
    for (auto _ : state) {
        const auto wrapper = SolanaTransactionWrapper::from_string(text);
        if (!wrapper || !SolanaQuorvantConverter().to_quorvant_payload(*wrapper, {.decode_transfers = true}))
            state.SkipWithError("the transaction isn't shown");
    }
    state.SetBytesProcessed(state.iterations() * static_cast<std::int64_t>(text.size() / 2));
}

constexpr std::string_view swap = "bb64facc31c4af1460e3160000000000803822b001000000320000000000010000000710270001";
constexpr std::string_view deposit = "f223c68952e1f2b6010060e316000000000000";

BENCHMARK_CAPTURE(show, twenty_swaps, transaction(jupiter, 20, 10, swap))->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(show, twenty_deposits, transaction(drift, 20, 8, deposit))->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(show, largest_of_swaps, transaction(jupiter, 1000, 22, swap))->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(show, largest_of_deposits, transaction(drift, 1000, 42, deposit))->Unit(benchmark::kMillisecond);

// Reads the document of a program, which happens before its first instruction is shown.
void read_document(benchmark::State& state, std::string_view name)
{
    const auto text = idl_json(*trenvik::builtin_document(name)->idl());
    for (auto _ : state)
        benchmark::DoNotOptimize(trenvik::decode_idl_data(text));
}
BENCHMARK_CAPTURE(read_document, drift, "drift")->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(read_document, jupiter, "jupiter_v6")->Unit(benchmark::kMicrosecond);

} // namespace
