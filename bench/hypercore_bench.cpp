// Measures: keldo_hypercore
// A request takes time in step with its size, whether it is good or hostile.
#include "keldo_hypercore/request.h"

#include <string>

#include <benchmark/benchmark.h>
#include <fmt/format.h>

using namespace keldo_hypercore;

namespace
{

// Doubled braces stand for single ones in the format, and {0:040} writes 1 as 40 digits with
// leading zeros. The action goes in as it is, so it must be JSON already.
std::string request(const std::string& action)
{
    return fmt::format(
        R"({{"version":1,"request_id":"00000000000000000000000000000000","network":"mainnet","role":"member",)"
        R"("signer":"0x{0:040}","path":"m/44'/60'/0'/0/0","leader":"0x{0:040}","nonce":1,"action":{1},)"
        R"("multisig":{{"address":"0x{2:040}","authorized_users":["0x{0:040}"],"threshold":1}}}})",
        1, action, 2);
}

// A result other than the expected one marks the run as failed, so a quick refusal can't pass for
// a quick reading.
void read(benchmark::State& state, const std::string& text, bool good)
{
    for (auto _ : state)
        if (Request::from_json(text).has_value() != good)
            state.SkipWithError("read otherwise than expected");
    state.SetBytesProcessed(state.iterations() * static_cast<std::int64_t>(text.size()));
}

void orders(benchmark::State& state)
{
    std::string list;
    for (int i = 0; i < state.range(0); ++i)
        list += fmt::format(R"({}{{"a":{},"b":true,"p":"30.5","s":"0.1","r":false,"t":{{"limit":{{"tif":"Gtc"}}}}}})",
                            i == 0 ? "" : ",", i);
    read(state, request(fmt::format(R"({{"type":"order","orders":[{}],"grouping":"na"}})", list)), true);
}
BENCHMARK(orders)->Arg(1)->Arg(10)->Arg(100);

// The argument bounds the whole request in bytes. Filling stops about 1,000 bytes earlier, which
// leaves room for the fields around the action.
void unknown_fields(benchmark::State& state)
{
    std::string fields = R"("type":"order")";
    // Each name is the length of the text so far, so none repeats: the list starts with 14
    // characters, and "14" is followed by "21".
    while (fields.size() + 1'000 < static_cast<std::size_t>(state.range(0)))
        fields += fmt::format(R"(,"{}":0)", fields.size());
    read(state, request('{' + fields + '}'), false);
}
BENCHMARK(unknown_fields)->Arg(4 << 10)->Arg(32 << 10)->Arg(256 << 10);

} // namespace
