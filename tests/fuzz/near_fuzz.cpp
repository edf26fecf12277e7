// Feeds: quorvant_near
#include "base/hex.h"
#include "quorvant_intents/render.h"
#include "quorvant_near/converter.h"

#include <cstdlib>

using namespace quorvant_near;

namespace
{

// What is shown must stay a small multiple of what is asked for.
void check(const std::vector<quorvant::SignablePayloadField>& fields, std::size_t size)
{
    // Only the label and the fallback text of the outermost fields are counted.
    std::size_t sum = 0;
    for (const auto& field : fields)
        sum += field.common.label.size() + field.common.fallback_text.size();
    if (sum > 10'000 + 100 * size)
        std::abort();
}

void show(std::string_view text)
{
    const auto transaction = NearTransaction::from_string_with_options(text, NearParseOptions{true});
    if (!transaction)
        return;
    // Refusing to show a transaction is fine; the limit holds for what is shown.
    if (const auto shown = NearQuorvantConverter().to_quorvant_payload(*transaction, {}))
        check(shown->payload.fields, text.size());
}

} // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size)
{
    using quorvant_intents::tokens::NearTokenRegistry;
    const base::ByteView input(data, size);
    show(base::text_of(input)); // messages
    // The limit follows the length of the text, and hex takes two characters a byte, so the same
    // input is allowed about twice as much here.
    show(base::prefixed_hex(input));
    const quorvant_intents::tokens::Registry registry(std::make_shared<const NearTokenRegistry>());
    // Filled by the call below, whose result is dropped: what it leaves here is limited even if it
    // gives up halfway.
    quorvant_intents::render::Fields fields;
    (void)quorvant_intents::render::try_decode_execute_intents(input, registry,
                                                               quorvant_intents::SettlementNetwork::Mainnet, fields);
    check(fields, size);

    const auto transaction = base::packed::read<primitives::Transaction>(input, primitives::borsh);
    // Borsh has a single encoding for each value, so a transaction that was read must be written
    // as the very same bytes. Otherwise the hash of the written form would differ from that of the
    // input.
    if (transaction && !base::equal(base::packed::write(*transaction, primitives::borsh), input))
        std::abort();
    return 0;
}
