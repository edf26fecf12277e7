// Feeds: quorvant_solana
#include "base/hex.h"
#include "quorvant_solana/converter.h"
#include "tests/fuzz/weight.h"
#include "trenvik/parser.h"
#include "trenvik/vault_message.h"

#include <algorithm>
#include <cstdlib>

namespace
{

// Every instruction has its field, and what is shown grows in step with the input.
void show(trenvik::Message message)
{
    // Size, instruction count and presence of accounts are taken before the message is moved into
    // the transaction below.
    const auto size = write(message).size();
    const auto instructions = message.instructions.size();
    const bool has_accounts = !message.account_keys.empty();
    quorvant::QuorvantOptions options;
    options.decode_transfers = true;
    options.include_intermediate_output = true;
    const auto shown = quorvant_solana::SolanaQuorvantConverter().to_quorvant_payload(
        {trenvik::Transaction{{}, std::move(message)}}, options);
    // A message without account keys has to be refused and one with keys has to be shown; either
    // mismatch aborts.
    if (shown.has_value() != has_accounts)
        std::abort();
    if (!shown)
        return;
    std::size_t sum = 0;
    std::size_t shown_instructions = 0;
    for (const auto& field : shown->payload.fields) {
        sum += weight(field);
        shown_instructions += field.common.label.starts_with("Instruction ");
    }
    // Counting the labels catches an instruction that was dropped or shown twice. The constant
    // leaves room for small inputs: a message of 100 bytes may weigh up to 300'000.
    if (shown_instructions != instructions || sum > 100'000 + 2'000 * size)
        std::abort();
}

} // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size)
{
    const base::ByteView input(data, size);
    if (const auto message = trenvik::read_message(input)) {
        // Compares the messages and not the bytes, so input in another form passes if it reads as
        // the same message.
        if (trenvik::read_message(write(*message)) != message)
            std::abort();
        show(*message);
    }
    if (const auto message = trenvik::read_vault_message(input))
        show(*message);
    // The results are dropped: these calls need only return, whatever the input and with either
    // flag.
    for (const bool full_transaction : {false, true})
        (void)trenvik::parse_transaction(base::hex(input), full_transaction);
    (void)quorvant_solana::SolanaTransactionWrapper::from_string(base::text_of(input));
    return 0;
}
