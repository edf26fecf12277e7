// Measures: quorvant_solana
#include "quorvant_solana/converter.h"

#include <benchmark/benchmark.h>

using namespace quorvant_solana;
using trenvik::Address;

namespace
{

// As many instructions as a message can hold, each with 30 accounts.
SolanaTransactionWrapper full_message(const Address& program, base::Bytes data)
{
    // The header asks for one signature and marks one unsigned account as read-only, which is the
    // last key: the program.
    trenvik::Message message;
    message.header = {1, 0, 1};
    for (std::uint8_t i = 0; i < 30; ++i)
        message.account_keys.push_back({i, 1});
    // Comes after the 30 accounts, so its index is 30, the one that every instruction names.
    message.account_keys.push_back(program);
    base::Bytes accounts(30);
    for (std::size_t i = 0; i < accounts.size(); ++i)
        accounts[i] = static_cast<std::uint8_t>(i);
    // 65,535 is the largest count that fits in 16 bits. The data is moved into one instruction,
    // which assign then copies into all the others.
    message.instructions.assign(65'535, {30, accounts, std::move(data)});
    return {trenvik::Transaction{{}, std::move(message)}};
}

// The message is built once, outside the timing, while each iteration uses a new converter.
void show(benchmark::State& state, const Address& program, const base::Bytes& data)
{
    const auto wrapper = full_message(program, data);
    quorvant::QuorvantOptions options;
    options.decode_transfers = true;
    for (auto _ : state)
        benchmark::DoNotOptimize(SolanaQuorvantConverter().to_quorvant_payload(wrapper, options));
}

} // namespace

// The braces at the end become the instruction's data: the macro passes them on to the function,
// where they initialise a base::Bytes.
BENCHMARK_CAPTURE(show, unknown, trenvik::address("4XDnRtRRUoHQKtzdmrRAM6oGA6YYWLErzX385Hd1xxE7"), {1, 2, 3})
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(show, token, trenvik::address("TokenkegQfeZyiNwAJbNbGKPFXCWuBvf9Ss623VQ5DA"),
                  {3, 1, 0, 0, 0, 0, 0, 0, 0})
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(show, squads, trenvik::address("SQDS4ep65T869zMMBKyuUq6aD6EgTu8psMjkvj52pCf"),
                  {0x90, 0x25, 0xa4, 0x88, 0xbc, 0xd8, 0x2a, 0xf8, 0})
    ->Unit(benchmark::kMillisecond);
