/*
 * Adds to a review what matters about a Safe transaction: whose Safe it is, what it calls, and
 * what it pays for gas. `apply` reads target, operation and data from the message and has
 * `analyze_safe_tx` split them into calls, of which the first is the transaction itself and the
 * rest are the entries of batches. The Safe's rows come first, then the message with its operation
 * and data reworded, then the batch, the problems and the refund. Along the way completeness is
 * lowered for whatever can't be vouched for.
 */
#include "keldo_decode/safe_tx.h"

#include "base/eip55.h"
#include "base/hex.h"
#include "base/u256.h"
#include "keldo_decode/eip712/value.h"
#include "keldo_multisig/safe.h"
#include "quorvant_ethereum/uniswap/config.h"
#include "quorvant_ethereum/uniswap/router_texts.h"

#include <fmt/format.h>
#include <nlohmann/json.hpp>

namespace keldo_decode::safe_tx
{
namespace
{

using namespace keldo_multisig::safe;
using namespace review;
using base::U256;
using base::json::Value;
using keldo_multisig::registry::Registration;
using Role = AnalyzedCall::Role;

constexpr std::string_view in_words = "MultiSend batch (decoded below)";

// A value of the message or the domain, as it is hashed.
Result<base::Digest> word(const Value& record, const char* name, std::string_view type)
{
    // A field that is absent makes the request malformed. `type` must be one that `parse_type`
    // knows, because its result is dereferenced at once.
    const auto value = record.find(name);
    if (value == record.end())
        return malformed(fmt::format("SafeTx.{}", name));
    return TRY(eip712::encode(*quorvant_ethereum::abi::parse_type(type), type, *value, name)).word;
}

Result<Address> address(const Value& record, const char* name)
{
    // An ABI word holds an address in its last 20 bytes, behind 12 bytes of padding.
    return base::to_array<20>(base::ByteView(TRY(word(record, name, "address"))).last(20));
}

Result<U256> number(const Value& record, const char* name)
{
    return base::u256_from_big_endian(TRY(word(record, name, "uint256")));
}

// Goes straight to `copy`, so unlike `Rows::push` it quotes nothing: label and value must already
// fit on one line. With `decoded` false, the review drops to Partial.
void push(Rows& rows, std::string_view label, std::string_view value, bool decoded)
{
    rows.copy({std::string(label), std::string(value), decoded});
}

// Whose Safe it is.

struct Safe {
    std::string address;
    // 0 when the domain's chain is absent, unreadable or too large for 64 bits.
    std::uint64_t chain_id;
    // Null for a Safe that isn't registered; otherwise borrowed from the registry of the request.
    const Registration* registration;
};

// Never fails: a domain that can't be read gives the address "unknown" or chain 0, and the Safe is
// then treated as far as it is known.
Safe find_safe(const Document& document, const Request& request)
{
    const auto chain_id = number(document.domain, "chainId");
    const auto contract = address(document.domain, "verifyingContract");
    Safe safe{contract ? base::checksummed(*contract) : "unknown", 0, nullptr};
    // Only a number below 2^64 is cast. Chain 1 shifted by 64 gives 0 and is taken; 2^64 gives 1
    // and is left out, where a plain cast would have cut it to 0.
    if (chain_id && (*chain_id >> 64) == 0)
        safe.chain_id = static_cast<std::uint64_t>(*chain_id);
    if (document.is_safe_domain && safe.chain_id != 0 && request.multisigs != nullptr)
        safe.registration = request.multisigs->lookup(request.vault_id, safe.chain_id, safe.address);
    return safe;
}

void show_stranger(const Safe& safe, Review& review)
{
    review.rows.gap("Safe", safe.address + " (not registered)");
    review.flags.push_back({"Safe not registered: owners and threshold are not verified", FlagLevel::Warning});
}

// These facts come from the registration and not from the request, hence `local`, which leaves the
// completeness as it is.
void show_registration(const Safe& safe, Review& review)
{
    const auto& config = safe.registration->config;
    review.rows.local("Safe", safe.address);
    review.rows.local("Safe version", config.version);
    review.rows.local("Threshold", fmt::format("{} of {}", config.threshold, config.owners.size()));
    for (std::size_t i = 0; i < config.owners.size(); ++i)
        review.rows.local(fmt::format("Owner {}", i + 1),
                          config.owners[i] + (i == config.owner_index ? " (this vault)" : ""));
    if (safe.registration->cosigner_on_device) {
        review.rows.local("Warning", "another vault on this device is an owner");
        review.flags.push_back(
            {"Another vault on this device is a cosigner. One hacked device defeats the quorum.", FlagLevel::Warning});
    }
}

Result<void> show_safe(const Safe& safe, const Request& request, Review& review)
{
    const auto* registration = safe.registration;
    review.multisig = MultisigContext{safe.address, registration != nullptr};
    if (registration == nullptr) {
        show_stranger(safe, review);
        return {};
    }
    // A stranger's Safe is shown with a warning, but for a registered one the owner key is known,
    // so any other key is refused outright.
    if (request.account.path != registration->config.owner_key)
        return refuse(DecodeError::Kind::Multisig,
                      fmt::format("signer {} is not this vault's registered owner key of {}", request.account.path,
                                  safe.address));
    show_registration(safe, review);
    review.multisig_config = registration->config;
    return {};
}

// What it does.

void show_operation(const AnalyzedCall& call, std::string_view label, Rows& rows)
{
    // A DELEGATECALL runs foreign code on the Safe's own storage and funds. It counts as decoded
    // only for a MultiSend batch, whose role must come with a `deployment`.
    const auto operation = call.call.operation;
    if (operation == 0)
        push(rows, label, "0 (CALL)", true);
    else if (call.role == Role::MultiSendBatch)
        push(rows, label, fmt::format("1 (DELEGATECALL to MultiSend {})", call.deployment->version), true);
    else
        push(rows, label, operation == 1 ? "1 (DELEGATECALL)" : "unknown operation", false);
}

// The hex of a batch gives way to a short text, as `show_batch` lists what is in it. Other data is
// raw, so it counts as decoded only when it is empty.
void show_data(const AnalyzedCall& call, std::string_view label, Rows& rows)
{
    if (call.role == Role::MultiSendBatch)
        push(rows, label, in_words, true);
    else
        push(rows, label, base::prefixed_hex(call.call.data), call.call.data.empty());
}

void show_message(const Rows& message, const AnalyzedCall& top, Rows& rows)
{
    // The labels must match exactly those of the rows passed in; a row under any other label is
    // copied unchanged.
    for (const auto& row : message.fields()) {
        if (row.label == "message.operation")
            show_operation(top, row.label, rows);
        else if (row.label == "message.data")
            show_data(top, row.label, rows);
        else
            rows.copy(row);
    }
}

void show_batch(const std::vector<AnalyzedCall>& calls, Rows& rows)
{
    // Starts at 1 because `show_message` has already shown call 0, so the first entry is labelled
    // "batch[1]". Nested batches stand in the same flat list, told apart by their depth.
    for (std::size_t i = 1; i < calls.size(); ++i) {
        const auto& [to, value, data, operation] = calls[i].call;
        const auto prefix = fmt::format("batch[{}]", i);
        push(rows, prefix + ".depth", fmt::to_string(calls[i].depth), true);
        show_operation(calls[i], prefix + ".operation", rows);
        push(rows, prefix + ".to", base::checksummed(to), true);
        push(rows, prefix + ".value", base::decimal(base::u256_from_big_endian(value)), true);
        show_data(calls[i], prefix + ".data", rows);
    }
}

void warn(std::string text, Review& review)
{
    // The row takes the text before it is moved into the flag. As a gap, it also lowers the review
    // to Partial.
    review.rows.gap("Danger", text);
    review.flags.push_back({std::move(text), FlagLevel::Danger});
}

// The message says what the Safe pays for gas, whatever the gas really costs. So a refund can take the Safe's money,
// too.
Result<void> show_refund(const Document& document, const Safe& safe, Review& review)
{
    // Without a price there is no refund, and the other gas fields aren't read. The return also
    // keeps zero out of the division below.
    const auto price = TRY(number(document.message, "gasPrice"));
    if (price == 0)
        return {};
    const auto gas = TRY(number(document.message, "baseGas"));
    const auto token = TRY(address(document.message, "gasToken"));
    const auto receiver = TRY(address(document.message, "refundReceiver"));
    // A product that wraps at 2^256 doesn't divide back: gas 2^255 at price 2 gives 0, and 0 / 2
    // isn't 2^255.
    const U256 amount = gas * price;
    if (amount / price != gas)
        return malformed("SafeTx.baseGas"); // no Safe runs such a transaction

    using namespace quorvant_ethereum;
    const Tokens tokens(safe.chain_id, uniswap::known_contracts());
    const uniswap::RouterTexts texts(tokens);
    // With baseGas 21,000 and gasPrice 2, it names 42,000 units of the token and 2 more for each
    // unit of gas. In the chain's own coin a Safe pays no more than the transaction's real gas
    // price, hence "up to"; in a token it pays gasPrice in full.
    warn(fmt::format("the Safe pays {}{}, and {} more for each unit of gas that is used, to {}",
                     token == uniswap::RouterTexts::coin ? "up to " : "", texts.amount_and_name(token, amount),
                     texts.amount_and_name(token, price),
                     receiver == Address{} ? "whoever submits the transaction" : base::checksummed(receiver)),
         review);
    return {};
}

} // namespace

Result<void> apply(const Document& document, const Request& request, const Rows& rows, Review& review)
{
    const auto to = TRY(address(document.message, "to"));
    // A uint8 stands in the last byte of its word.
    const auto operation = TRY(word(document.message, "operation", "uint8")).back();
    const auto data = TRY(eip712::read_bytes(document.message.at("data"), "SafeTx.data"));
    const auto analysis = analyze_safe_tx(to, operation, data);

    const auto safe = find_safe(document, request);
    TRY(show_safe(safe, request, review));
    // Relies on the analysis to hold at least one call, the transaction itself.
    show_message(rows, analysis.calls.front(), review.rows);
    show_batch(analysis.calls, review.rows);
    for (const auto& problem : analysis.problems)
        warn(problem, review);
    TRY(show_refund(document, safe, review));
    // An unregistered Safe or a refund alone costs only Partial; a problem or call data goes
    // further, whatever the rows above have left.
    if (!analysis.problems.empty() || analysis.has_call_data)
        review.rows.lower_to(Completeness::Undecoded);
    return {};
}

} // namespace keldo_decode::safe_tx
