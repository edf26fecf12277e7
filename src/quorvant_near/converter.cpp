/*
 * Builds the payload that a signer sees, from a transaction, a bare intents message or a NEP-413
 * message. `to_quorvant_payload` settles the network and starts a `Conversion`, whose `convert`
 * overloads append rows to one shared list and finally move it into the payload. The order of the
 * calls is therefore the order on the screen, and a conversion can be used only once. An error at
 * any step that returns one drops the rows gathered so far.
 */
#include "quorvant_near/converter.h"

#include "base/hex.h"
#include "base/text.h"
#include "quorvant/field_builders.h"
#include "quorvant_intents/render.h"
#include "quorvant_intents/text.h"
#include "quorvant_near/actions.h"
#include "quorvant_near/presets/wrap.h"

#include <algorithm>
#include <iterator>
#include <memory>

#include <fmt/format.h>

namespace quorvant_near
{
namespace
{

using namespace quorvant::field_builders;
using actions::Fields;
using quorvant::QuorvantError;
using quorvant::Result;
using quorvant_intents::charset_escaped;
using quorvant_intents::DefusePayload;
using quorvant_intents::Nep413Payload;
using quorvant_intents::SettlementNetwork;
namespace intents = quorvant_intents;
namespace tokens = quorvant_intents::tokens;

// Stops the build here, rather than at some distant use, if the converter no longer fits the
// interface.
static_assert(quorvant::varuvaro::QuorvantConverter<NearQuorvantConverter, NearTransaction>);

std::unexpected<QuorvantError> refuse(std::string text)
{
    return quorvant::refuse(QuorvantError::Kind::ValidationError, std::move(text));
}

// There are three outcomes: nothing if the metadata names no network, a network for a known name,
// and an error for an unknown one. An unknown name must not fall back to a default, because the
// accounts would then be checked against the wrong network.
Result<std::optional<SettlementNetwork>>
extract_network_from_metadata(const std::optional<quorvant::ChainMetadata>& metadata)
{
    const auto* near = metadata ? std::get_if<quorvant::NearMetadata>(&*metadata) : nullptr;
    if (near == nullptr || !near->network_id)
        return std::nullopt;
    // Case doesn't matter: "near_testnet" is Testnet, but "testnet" alone is refused. The error
    // quotes the name as it was given.
    const auto id = base::uppercase(*near->network_id);
    if (id == "NEAR_MAINNET")
        return SettlementNetwork::Mainnet;
    if (id == "NEAR_TESTNET")
        return SettlementNetwork::Testnet;
    return refuse(fmt::format("Invalid NEAR network_id: {}", *near->network_id));
}

// Moves the elements one by one and keeps their order; `more` is left with emptied fields.
void append(Fields& fields, auto&& more)
{
    std::ranges::move(more, std::back_inserter(fields));
}

// A single action gives the transaction its title, by preference with the label of the wrap
// preset. Several actions get the general title, since no one of them speaks for the rest.
std::string title_for(const std::vector<primitives::Action>& all, std::string_view receiver_id)
{
    if (all.size() != 1)
        return "NEAR Transaction";
    const auto* call = std::get_if<primitives::FunctionCall>(&all.front());
    const auto label =
        call != nullptr ? presets::wrap::label(receiver_id, call->method_name, call->args) : std::nullopt;
    return label ? std::string(*label) : actions::kind_name(all.front());
}

// One conversion: the payload as it comes together.
class Conversion
{
public:
    // The row of the network is added here, so every kind of payload begins with it. The converter
    // and the options are kept as references and must outlive the conversion.
    Conversion(SettlementNetwork network, const NearQuorvantConverter& converter,
               const quorvant::QuorvantOptions& options)
        : network_(network), converter_(converter), options_(options)
    {
        add(create_text_field("Network", fmt::format("NEAR {}", name(network))));
    }

    // May be called only on an rvalue, because `payload` moves the rows out of this object.
    Result<quorvant::SignablePayload> convert(const primitives::Transaction& transaction) &&
    {
        const auto& [header, all, mode] = transaction;
        if (all.empty())
            return refuse("NEAR transaction has no actions");
        const std::string_view receiver = header.receiver_id.text;
        // Both accounts must fit the network before any rows are made from them, so a mismatch
        // gives an error and not a payload with a wrong network on top.
        TRY(check_network("signer", header.signer_id.text));
        TRY(check_network("receiver", receiver));
        add(create_address_field("From", header.signer_id.text));
        add(create_address_field("To", receiver));
        // Gives the arguments of a call that runs signed messages, or null. The pointer serves as
        // a yes or no for `any_of` and as the input for decoding below; it points into the
        // transaction and owns nothing.
        const auto signed_messages = [&](const primitives::Action& action) {
            const auto* call = std::get_if<primitives::FunctionCall>(&action);
            return call != nullptr && actions::runs_intents(*call, receiver) ? &call->args : nullptr;
        };
        // Made once for all actions and before any is rendered, so warnings about rejected
        // metadata stand above the actions. A transaction without signed messages gets neither the
        // metadata nor the warnings.
        const auto registry = token_registry(std::ranges::any_of(all, signed_messages));
        for (const auto& action : all) {
            append(fields_, TRY(actions::render_action(action, all.size(), receiver)));
            // The messages are decoded right after the rows of their own call, which keeps them
            // together when there are several calls.
            if (const auto* args = signed_messages(action))
                TRY(intents::render::try_decode_execute_intents(*args, registry, network_, fields_));
        }
        return payload(title_for(all, receiver), "NearTx");
    }

    Result<quorvant::SignablePayload> convert(const DefusePayload& message) &&
    {
        const auto& all = message.content.intents;
        // Metadata matters only for amounts of tokens, so a message that moves none isn't burdened
        // with warnings about it.
        const auto registry = token_registry(
            std::ranges::any_of(all, [](const intents::Intent& intent) { return intent.kind->moves_tokens(); }));
        TRY(intents::render::render_single(message, registry, network_, fields_));
        return payload(intents::render::title_for_intents(all), "NearMessage");
    }

    Result<quorvant::SignablePayload> convert(const Nep413Payload& message) &&
    {
        add(create_address_field("NEP-413 Recipient", charset_escaped(message.recipient)));
        add(create_text_field("NEP-413 Nonce", base::prefixed_hex(message.nonce.bytes)));
        if (message.callback_url)
            add(create_text_field("NEP-413 Callback URL", charset_escaped(*message.callback_url)));
        // A message that holds intents goes on in the overload above with the same rows, so the
        // NEP-413 rows come first and the title is that of the intents. Anything else isn't an
        // error but is shown as plain text.
        if (const auto content = message.intents())
            return std::move(*this).convert(*content);
        add(create_text_field("NEP-413 Message", charset_escaped(message.message)));
        return payload("NEAR Message", "NearMessage");
    }

private:
    Result<void> check_network(std::string_view role, std::string_view account) const
    {
        // The mismatch comes as a finished text that names the role; no value means that the
        // account fits.
        if (auto mismatch = intents::network::account_network_mismatch(role, account, network_))
            return refuse(*std::move(mismatch));
        return {};
    }

    // The request's metadata about tokens, if any is needed. Adds a warning for each entry that isn't used.
    tokens::Registry token_registry(bool is_needed)
    {
        // One empty registry is shared by all conversions. It is never changed, and the shared
        // pointer lets each `Registry` hold it without a copy.
        static const auto empty = std::make_shared<const tokens::NearTokenRegistry>();
        if (!is_needed)
            return tokens::Registry(empty);
        // Signers set on the converter replace the default list and aren't added to it. The last
        // argument tells the callee which of the two it was given.
        const auto& own = converter_.token_signers;
        auto [registry, rejected] = intents::token_signature::try_extract_from_chain_metadata(
            options_.metadata, network_, own ? *own : intents::token_signature::authorized_token_metadata_signers(),
            own.has_value());
        append(fields_, intents::render::rejected_metadata_diagnostics(rejected));
        return tokens::Registry(empty, std::move(registry));
    }

    void add(quorvant::SignablePayloadField field) { fields_.push_back(std::move(field)); }

    // Empties `fields_`, so it has to be the last step of a conversion.
    quorvant::SignablePayload payload(std::string title, std::string type)
    {
        return {0, std::move(title), {}, std::move(fields_), std::move(type)};
    }

    SettlementNetwork network_;
    const NearQuorvantConverter& converter_;
    const quorvant::QuorvantOptions& options_;
    Fields fields_;
};

} // namespace

Result<quorvant::ConversionResult>
NearQuorvantConverter::to_quorvant_payload(const NearTransaction& transaction,
                                           const quorvant::QuorvantOptions& options) const
{
    // The network in the metadata goes before the converter's own: a converter set to Mainnet
    // treats a request with NEAR_TESTNET as Testnet.
    const auto named = TRY(extract_network_from_metadata(options.metadata));
    Conversion conversion(named.value_or(network), *this, options);
    // The type of the content picks the `convert` overload. The move only makes the conversion an
    // rvalue, as those overloads require; the visitor runs once, so it isn't used again.
    auto payload = TRY(
        std::visit([&](const auto& content) { return std::move(conversion).convert(content); }, transaction.content));
    return quorvant::ConversionResult{std::move(payload)};
}

} // namespace quorvant_near
