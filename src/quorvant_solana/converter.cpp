/*
 * Turns a Solana transaction or off-chain message into the titled list of fields that a signer
 * reads. A message gives two fields, its escaped text and its signer. For a transaction, the
 * registry of program descriptions is built first and then serves both the instruction decoding
 * and the optional intermediate output, so both work from the same accepted documents. Decoding
 * may also yield a summary and a priority fee, which go ahead of transfers, instructions and
 * accounts. A transaction without account keys is refused, while a failed transfer decoding just
 * leaves a note among the fields.
 */
#include "quorvant_solana/converter.h"

#include "base/base58.h"
#include "base/result.h"
#include "quorvant/field_builders.h"
#include "quorvant_solana/idl_registry.h"
#include "quorvant_solana/instructions.h"
#include "quorvant_solana/intermediate.h"
#include "quorvant_solana/message_fields.h"
#include "trenvik/parser.h"

#include <algorithm>
#include <iterator>
#include <string>
#include <string_view>
#include <utility>
#include <variant>
#include <vector>

#include <fmt/format.h>

namespace quorvant_solana
{
namespace
{

using namespace quorvant::field_builders;
using quorvant::SignablePayload;
using Fields = std::vector<quorvant::SignablePayloadField>;

void append(Fields& fields, Fields more)
{
    std::ranges::move(more, std::back_inserter(fields));
}

// Writes each character that isn't plain as "%" and the digits of its bytes, so that no character hides or moves
// others.
std::string escape_message(std::string_view message)
{
    std::string text;
    for (const char c : message) {
        // Escaping "%" too keeps the result unambiguous: a line feed becomes "%0A", while a typed
        // "%0A" becomes "%250A". Without the cast, a byte such as 0xC3 would print as a negative
        // number where char is signed.
        if (c >= ' ' && c <= '~' && c != '%' && c != '\\')
            text += c;
        else
            text += fmt::format("%{:02X}", static_cast<unsigned char>(c));
    }
    return text;
}

SignablePayload show_message(const OffChainMessage& message)
{
    return {0,
            "Solana Message",
            {},
            {create_text_field("Message", escape_message(message.message)),
             create_text_field("Signer", message.signer_address)},
            "SolanaMessage"};
}

// Null both when there is no metadata and when it isn't Solana's.
const quorvant::SolanaMetadata* metadata_of(const quorvant::QuorvantOptions& options)
{
    return options.metadata ? std::get_if<quorvant::SolanaMetadata>(&*options.metadata) : nullptr;
}

ConfidentialTransferHints confidential_transfer_hints(const quorvant::SolanaMetadata* metadata)
{
    ConfidentialTransferHints hints;
    if (metadata == nullptr)
        return hints;
    for (const auto& [index, hint] : metadata->confidential_transfer_hints) {
        // An entry without an amount is left out, so its instruction counts as having no hint.
        if (hint.amount)
            hints.emplace(index, *hint.amount);
    }
    return hints;
}

Fields show_transfers(const trenvik::Message& message)
{
    const auto transfers = trenvik::decode_transfers(message);
    if (!transfers)
        return {marked(quorvant::Completeness::Partial,
                       create_text_field("Transfer Decoding Note", "Transfer decoding failed: " + transfers.error()))};
    return create_transfer_fields(*transfers,
                                  message.version == trenvik::Version::V0 ? "V0 SPL Transfer" : "SPL Transfer");
}

quorvant::Result<SignablePayload> show_transaction(const trenvik::Message& message, const IdlRegistry& idls,
                                                   const quorvant::QuorvantOptions& options)
{
    const bool is_v0 = message.version == trenvik::Version::V0;
    // Has to come before key 0 is read below: value_or evaluates its argument even if the caller
    // names a signer.
    if (message.account_keys.empty())
        return refuse(fmt::format("{} transaction has no account keys", is_v0 ? "v0" : "legacy"));
    const auto sender = options.signer.value_or(base::base58(message.account_keys[0]));
    auto decoded = decode_instructions(message, sender, confidential_transfer_hints(metadata_of(options)), idls);

    std::string title = options.transaction_name.value_or(is_v0 ? "Solana V0 Transaction" : "Solana Transaction");
    std::optional<std::string> subtitle;
    Fields fields{create_text_field("Network", is_v0 ? "Solana (V0)" : "Solana")};
    // A transaction name from the caller drops the whole summary, with its fields and the "From"
    // row, and not just its title.
    if (decoded.summary && !options.transaction_name) {
        title = std::move(decoded.summary->title);
        subtitle = std::move(decoded.summary->subtitle);
        fields.push_back(create_address_field("From", sender));
        std::ranges::move(decoded.summary->fields, std::back_inserter(fields));
    }
    if (decoded.priority_fee)
        fields.push_back(*std::move(decoded.priority_fee));
    if (!message.address_table_lookups.empty())
        fields.push_back(create_address_lookup_table_field(message));
    // Oversized messages get no transfer rows, by the same test that makes decode_instructions
    // leave them undecoded.
    auto transfers = options.decode_transfers && !is_too_large(message) ? show_transfers(message) : Fields();
    // V0 shows instructions before transfers, legacy the other way round. The two conditions
    // mirror each other so that each list is moved once; changing one alone would show one list
    // twice moved and lose the other.
    append(fields, std::move(is_v0 ? decoded.fields : transfers));
    append(fields, std::move(is_v0 ? transfers : decoded.fields));
    fields.push_back(create_accounts_field(message));
    return SignablePayload(0, std::move(title), std::move(subtitle), std::move(fields), "SolanaTx");
}

} // namespace

quorvant::Result<quorvant::ConversionResult>
SolanaQuorvantConverter::to_quorvant_payload(const SolanaTransactionWrapper& wrapper,
                                             const quorvant::QuorvantOptions& options) const
{
    if (const auto* message = std::get_if<OffChainMessage>(&wrapper.content))
        return quorvant::ConversionResult{show_message(*message), {}};
    const auto& [signatures, message] = std::get<trenvik::Transaction>(wrapper.content);
    const auto idls = create_idl_registry_from_options(options);
    // A refusal returns from here, before any intermediate output is built.
    quorvant::ConversionResult result{TRY(show_transaction(message, idls, options)), {}};
    if (options.include_intermediate_output)
        result.intermediate_output = build_intermediate_output(message, idls, metadata_of(options));
    return result;
}

} // namespace quorvant_solana
