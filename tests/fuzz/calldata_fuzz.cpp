// Feeds: quorvant_ethereum
#include "base/hex.h"
#include "quorvant_ethereum/abi/json_abi.h"
#include "quorvant_ethereum/abi/type.h"
#include "quorvant_ethereum/converter.h"
#include "quorvant_ethereum/erc1155.h"
#include "quorvant_ethereum/erc20.h"
#include "quorvant_ethereum/uniswap/config.h"
#include "quorvant_ethereum/uniswap/permit2.h"
#include "quorvant_ethereum/uniswap/universal_router.h"
#include "tests/fuzz/weight.h"

#include <algorithm>
#include <cstdlib>

using namespace quorvant_ethereum;

namespace
{

// What is shown of a call must stay a small multiple of it.
void check(const std::optional<quorvant::SignablePayloadField>& field, std::size_t size)
{
    // The fixed part leaves room for short calls: one of 68 bytes may weigh up to 106,800. A call
    // that isn't recognised has no field and passes.
    if (field && weight(*field) > 100'000 + 100 * size)
        std::abort();
}

void show_values(base::ByteView input)
{
    // The bytes before the first zero name a type, and the rest are values to show as that type.
    // Without a zero byte the whole input is the name and there are no values.
    const auto end = std::ranges::find(input, std::uint8_t{0});
    const auto name = input.first(static_cast<std::size_t>(end - input.begin()));
    const auto type = abi::parse_type(base::text_of(name));
    if (!type)
        return;
    // The zero byte isn't skipped, so it is the first byte of the values.
    const auto values = input.subspan(name.size());
    std::size_t allowance = values.size();
    abi::Reader reader(values, allowance);
    const auto text = abi::format_dyn_sol_value(*type, reader);
    if (text && text->size() > 1000 + 100 * input.size())
        std::abort();
}

} // namespace

// libFuzzer calls this once for each input, and an abort marks the input as a finding.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size)
{
    const base::ByteView input(data, size);
    const Tokens tokens(1, uniswap::known_contracts());
    // Each reader gets the same bytes and has to recognise its own calls among them.
    check(uniswap::universal_router::visualize_tx_commands(tokens, input, {}, 0), size);
    check(uniswap::permit2::visualize_tx_commands(tokens, input), size);
    check(erc20::visualize_tx_commands(tokens, input, {}), size);
    check(erc1155::visualize_tx_commands(tokens, input), size);
    show_values(input);

    // Spelled as hex because this reader takes text, which arbitrary bytes would seldom form.
    const auto wrapper = EthereumTransactionWrapper::from_string_with_options(base::prefixed_hex(input), {true});
    if (wrapper && !transaction_to_quorvant(*wrapper, {.decode_transfers = true}))
        std::abort(); // what is read can be shown
    (void)decode_json_transaction(base::text_of(input));
    (void)abi::parse_json_abi(base::text_of(input));
    return 0;
}
