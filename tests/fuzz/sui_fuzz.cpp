// Feeds: quorvant_sui
#include "quorvant_sui/converter.h"
#include "quorvant_sui/signature.h"
#include "tests/fuzz/weight.h"

#include <cstdlib>

using namespace quorvant_sui;

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size)
{
    const base::ByteView input(data, size);
    (void)base::packed::read<UserSignature>(input, base::packed::bcs);

    const auto wrapper = SuiTransactionWrapper::from_bytes(input);
    if (!wrapper)
        return 0;
    const bool is_bare = input.front() == 0;
    if (is_bare && !base::equal(encode(wrapper->transaction), input))
        std::abort(); // what is read is written in the same form
    const auto result = SuiQuorvantConverter().to_quorvant_payload(
        *wrapper, {.decode_transfers = true, .include_intermediate_output = true});
    if (!result)
        return 0;
    std::size_t sum = 0;
    for (const auto& field : result->payload.fields)
        sum += weight(field);
    if (sum > 100'000 + 2'000 * size)
        std::abort(); // what is shown stays a bounded multiple of the input
    return 0;
}
