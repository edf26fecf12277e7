/*
 * Turns a decoded transaction into labelled fields: header rows first, then what its input data
 * calls. to_quorvant_payload refuses unsupported types, settles the chain id, and only then picks
 * the ABIs, because they are chosen for that chain. A Context carries these findings to the
 * functions below, which only read it. show_call tries its decoders in a fixed order and ends with
 * the raw bytes, so input that is not empty leaves at least one row.
 */
#include "quorvant_ethereum/converter.h"

#include "base/hex.h"
#include "base/result.h"
#include "quorvant/field_builders.h"
#include "quorvant_ethereum/abi_decoder.h"
#include "quorvant_ethereum/abi_metadata.h"
#include "quorvant_ethereum/erc1155.h"
#include "quorvant_ethereum/erc20.h"
#include "quorvant_ethereum/format.h"
#include "quorvant_ethereum/networks.h"
#include "quorvant_ethereum/uniswap/config.h"
#include "quorvant_ethereum/uniswap/permit2.h"
#include "quorvant_ethereum/uniswap/universal_router.h"

#include <algorithm>
#include <string>
#include <string_view>
#include <utility>
#include <variant>
#include <vector>

#include <fmt/format.h>

namespace quorvant_ethereum
{
namespace
{

using namespace quorvant::field_builders;
using quorvant::QuorvantError;
using quorvant::SignablePayloadField;
using Fields = std::vector<SignablePayloadField>;
using Shown = std::optional<SignablePayloadField>;

// The kinds of contracts whose calls are shown in their own way.
struct ContractVisualizer {
    std::string_view contract_type;
    // An empty result means that the call was not shown, and lets show_call go on to its other
    // ways.
    Shown (*show)(const Tokens& tokens, const EthereumTransaction& transaction);
};

constexpr ContractVisualizer contract_visualizers[] = {
    {uniswap::universal_router_type,
     [](const Tokens& tokens, const EthereumTransaction& transaction) {
         // The recipient can be dereferenced because show_call runs only for transactions that
         // have one.
         return uniswap::universal_router::visualize_tx_commands(tokens, transaction.input, *transaction.to,
                                                                 transaction.value);
     }},
    {uniswap::permit2_type,
     [](const Tokens& tokens, const EthereumTransaction& transaction) {
         return uniswap::permit2::visualize_tx_commands(tokens, transaction.input);
     }},
};

// The position is the numeric value of the transaction type, so a new type needs an entry here
// before it can be looked up. A type whose entry has text is refused under that name, as the value
// 3 is with "EIP-4844".
constexpr std::string_view refused_types[] = {"", "EIP-2930", "", "EIP-4844", "EIP-7702"};

// What is known about a transaction beside itself.
struct Context {
    // Filled in even when the transaction names no chain; whoever needs to know that must ask the
    // transaction itself.
    std::uint64_t chain_id;
    std::optional<AbiRegistry> abis;
    // Permits the last guess in show_call, that an unknown contract is a token.
    bool decode_transfers;
};

// Gives nothing when metadata is absent, belongs to another kind of chain or lacks a network id.
std::optional<std::uint64_t> chain_id_of(const std::optional<quorvant::ChainMetadata>& metadata)
{
    const auto* ethereum = metadata ? std::get_if<quorvant::EthereumMetadata>(&*metadata) : nullptr;
    if (ethereum == nullptr || !ethereum->network_id)
        return std::nullopt;
    return networks::network_id_to_chain_id(*ethereum->network_id);
}

// The transaction's own chain id decides; metadata may only agree or fill a gap. With 137 in the
// transaction, metadata for chain 1 is refused, while metadata for 137, or none, gives 137. When
// neither names a chain, the result is 1, the Ethereum mainnet.
quorvant::Result<std::uint64_t> resolve_chain_id(const EthereumTransaction& transaction,
                                                 const std::optional<quorvant::ChainMetadata>& metadata)
{
    const auto named = chain_id_of(metadata);
    if (!transaction.chain_id)
        return named.value_or(1);
    if (named && *named != *transaction.chain_id)
        return quorvant::refuse(
            QuorvantError::Kind::ValidationError,
            fmt::format("chain_id mismatch: transaction bytes declare chain_id {} but chain_metadata.network_id "
                        "resolves to chain_id {}. The transaction bytes are authoritative; refusing to produce a "
                        "payload.",
                        *transaction.chain_id, *named));
    return *transaction.chain_id;
}

SignablePayloadField show_destination(const EthereumTransaction& transaction, const Context& context,
                                      std::string_view symbol)
{
    // Has to come before the next check, which looks at the recipient alone and would announce
    // code that is not there.
    if (!transaction.to && transaction.input.empty())
        return marked(quorvant::Completeness::Partial,
                      create_text_field("To", "Contract creation without any code: the value is lost"));
    if (!transaction.to)
        return create_text_field("To", "Contract creation: the input data is the code of a new contract");
    // Without ABIs, or without an entry for this address, the pointer is null and the recipient
    // gets no badge.
    const auto* contract = context.abis ? context.abis->find(*transaction.to) : nullptr;
    const bool is_proxy = contract != nullptr && contract->is_proxy;
    return create_address_field("To", checksummed(*transaction.to), "To", {}, std::string(symbol),
                                is_proxy ? std::optional<std::string>("Proxy") : std::nullopt);
}

SignablePayloadField show_value(const base::U256& value, std::string_view symbol)
{
    const auto amount = format_ether(value);
    // Without a symbol for the chain, the field is put together here and holds the bare number.
    if (symbol.empty())
        return {{amount, "Value"}, quorvant::SignablePayloadFieldAmountV2{amount, {}}};
    return create_amount_field("Value", amount, symbol)->signable_payload_field;
}

// Builds the rows that do not depend on the input data's meaning. The priority fee appears only
// for EIP-1559, and the warning only when the transaction has no chain id.
Fields show_header(const EthereumTransaction& transaction, const Context& context)
{
    const auto symbol = networks::native_symbol(context.chain_id).value_or("");
    // For an EIP-1559 transaction read from JSON, gas_price holds maxFeePerGas, so the row "Gas
    // Price" then gives the upper limit and not the price that will be paid.
    Fields fields{create_text_field("Network", networks::get_network_name(context.chain_id)),
                  show_destination(transaction, context, symbol), show_value(transaction.value, symbol),
                  create_text_field("Gas Limit", std::to_string(transaction.gas_limit)),
                  create_text_field("Gas Price", format_gwei(transaction.gas_price) + " gwei")};
    if (transaction.type == TransactionType::Eip1559)
        fields.push_back(
            create_text_field("Max Priority Fee Per Gas", format_gwei(transaction.max_priority_fee_per_gas) + " gwei"));
    fields.push_back(create_text_field("Nonce", std::to_string(transaction.nonce)));
    // Asks the transaction and not the context, whose chain id may come from metadata or the
    // default and is not part of what gets signed.
    if (!transaction.chain_id)
        fields.push_back(
            create_text_field("Warning", "The transaction names no network: once signed, it is valid on all"));
    return fields;
}

SignablePayloadField show_raw(base::ByteView input)
{
    return marked(quorvant::Completeness::Undecoded, create_text_field("Input Data", base::prefixed_hex(input)));
}

Shown show_by_abi(const AbiRegistry::Contract* contract, base::ByteView input)
{
    // A missing contract and a failed decoding end alike: the unexpected value stands in for a
    // decoding error, and the next line drops the error in both cases.
    auto field = contract != nullptr ? abi_decoder::visualize(contract->abi, input) : std::unexpected("");
    return field ? Shown(*std::move(field)) : std::nullopt;
}

SignablePayloadField show_implementation(const Address& address, std::string_view badge)
{
    return create_address_field("Implementation", checksummed(address), "Implementation", {}, {}, std::string(badge));
}

// Shows a call by the ABIs that came with the request; through a proxy, by that of the contract behind it.
Fields show_described_call(const AbiRegistry& abis, const Address& to, base::ByteView input)
{
    const auto* contract = abis.find(to);
    const auto* implementation = contract != nullptr ? abis.find_implementation(*contract) : nullptr;
    // The contract's own ABI is tried even for a proxy, since a call may be meant for the proxy
    // itself.
    auto own = show_by_abi(contract, input);
    // An empty list tells show_call to try its next way. Once the implementation's ABI is at hand,
    // rows are returned even if neither ABI fits the call.
    if (implementation == nullptr && !own)
        return {};

    Fields fields;
    if (!abis.is_verified || implementation != nullptr) // no signature says what is behind a proxy
        fields.push_back(
            create_text_field("Warning", "What this call is said to be comes with the request and is not verified"));
    auto call = show_by_abi(implementation, input);
    // The dereference rests on find_implementation returning a contract only when the proxy's
    // implementation address is set.
    if (implementation != nullptr)
        fields.push_back(show_implementation(*contract->implementation,
                                             call ? "Proxy implementation" : "Proxy implementation (unresolved)"));
    // The implementation's reading comes before the proxy's own, and the raw input is left for a
    // call that fits neither.
    fields.push_back(call ? *std::move(call) : own ? *std::move(own) : show_raw(input));
    return fields;
}

Shown show_token_call(TokenStandard standard, const Address& token, base::ByteView input, const Tokens& tokens)
{
    // Only ERC-20 needs the token's address, to look up how its amounts are written. A token of
    // another standard gives nothing, which the caller turns into raw input.
    switch (standard) {
    case TokenStandard::Erc20:
        return erc20::visualize_tx_commands(tokens, input, token);
    case TokenStandard::Erc1155:
        return erc1155::visualize_tx_commands(tokens, input);
    case TokenStandard::Other:
        break;
    }
    return std::nullopt;
}

// Tries all ways to show a call, the most reliable one first. The last one guesses that a token is called.
Fields show_call(const EthereumTransaction& transaction, const Context& context, const ContractRegistry& registry)
{
    const auto& to = *transaction.to;
    const auto& input = transaction.input;
    const Tokens tokens(context.chain_id, registry);

    const auto type = registry.contract_type(context.chain_id, to);
    const auto* visualizer = std::ranges::find(contract_visualizers, type, &ContractVisualizer::contract_type);
    const bool is_known = visualizer != std::end(contract_visualizers);
    // Comes before the check for empty input, so that a known contract's visualizer also sees
    // transfers that carry no data.
    if (is_known) {
        if (auto field = visualizer->show(tokens, transaction))
            return {*std::move(field)};
    }
    // Nothing is called, and the header already shows recipient and value.
    if (input.empty())
        return {};
    if (const auto standard = registry.get_token_erc_standard(transaction.chain_id, to)) {
        auto field = show_token_call(*standard, to, input, tokens);
        // The search ends here for a registered token: a call that cannot be read is shown raw,
        // and ABIs from the request get no chance to describe it.
        return {field ? *std::move(field) : show_raw(input)};
    }
    if (context.abis) {
        if (auto fields = show_described_call(*context.abis, to, input); !fields.empty())
            return fields;
    }
    // A contract of a known kind is kept out, because a call that its visualizer did not show
    // would otherwise be presented as one to a token.
    if (context.decode_transfers && !is_known && transaction.value == 0) { // tokens refuse the chain's coin
        if (auto field = erc20::visualize_tx_commands(tokens, input, to))
            return {*std::move(field)};
    }
    return {show_raw(input)};
}

} // namespace

EthereumQuorvantConverter EthereumQuorvantConverter::with_policy(std::optional<quorvant::SignerAllowlist> signers,
                                                                 const ContractRegistry* registry)
{
    // A null registry is stored as it is; to_quorvant_payload then takes the built-in contracts at
    // conversion time.
    EthereumQuorvantConverter converter;
    converter.signers_ = std::move(signers);
    converter.registry_ = registry;
    return converter;
}

quorvant::Result<quorvant::ConversionResult>
EthereumQuorvantConverter::to_quorvant_payload(const EthereumTransactionWrapper& wrapper,
                                               const quorvant::QuorvantOptions& options) const
{
    const auto& transaction = wrapper.transaction;
    // Checked first, so that no fields are built for a type whose meaning would be shown
    // incompletely.
    const auto refused = refused_types[static_cast<std::size_t>(transaction.type)];
    if (!refused.empty())
        return quorvant::refuse(QuorvantError::Kind::DecodeError,
                                fmt::format("Unsupported transaction type: {}", refused));
    const auto chain_id = TRY(resolve_chain_id(transaction, options.metadata));
    const Context context{chain_id, try_extract_from_chain_metadata(options.metadata, chain_id, signers_),
                          options.decode_transfers};

    auto fields = show_header(transaction, context);
    if (transaction.to) {
        const auto& registry = registry_ != nullptr ? *registry_ : uniswap::known_contracts();
        // Appended after the header; the list may be empty, as for a plain transfer of value.
        std::ranges::move(show_call(transaction, context, registry), std::back_inserter(fields));
    } else if (!transaction.input.empty()) {
        // The code of a new contract is not decoded. With neither recipient nor code, the header's
        // "To" row already says so.
        fields.push_back(show_raw(transaction.input));
    }
    return quorvant::ConversionResult{
        {0, options.transaction_name.value_or("Ethereum Transaction"), {}, std::move(fields), "EthereumTx"}, {}};
}

quorvant::Result<quorvant::SignablePayload> transaction_to_quorvant(const EthereumTransactionWrapper& wrapper,
                                                                    const quorvant::QuorvantOptions& options)
{
    // The empty policy means no allowlist, so unsigned ABIs are taken too, and the registry is the
    // built-in one.
    return TRY(EthereumQuorvantConverter::with_policy({}).to_quorvant_payload(wrapper, options)).payload;
}

} // namespace quorvant_ethereum
