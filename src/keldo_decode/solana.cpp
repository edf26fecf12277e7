/*
 * Turns a Solana message into a payload that one account can sign and rows that a person can read.
 * The entry strings the steps together: read parses and sanitizes the payload, write encodes the
 * message again, sign looks the account up among the required signers, and show fills the review.
 * Since show takes the signer and its index from review.sign, the result of sign has to be stored
 * there first.
 */
#include "base/base58.h"
#include "keldo_decode/addresses.h"
#include "keldo_decode/review/store.h"
#include "quorvant_solana/converter.h"

#include <algorithm>
#include <span>

#include <fmt/format.h>
#include <fmt/ranges.h>

namespace keldo_decode::solana
{
namespace
{

using namespace review;
using trenvik::Message;

// In a versioned message the first byte has its high bit set and holds the version in the other
// seven. A legacy message starts with its signature count instead.
constexpr std::uint8_t version_mark = 0x80;

Result<Message> read(const Request& request)
{
    // An empty payload counts as 0 here and is left to read_message. Byte 0x80 is version 0 and
    // passes, while 0x81 is refused as version 1.
    const auto first = request.payload.empty() ? 0 : request.payload.front();
    if (first > version_mark)
        return unsupported(fmt::format("Solana message version {}", first - version_mark));
    auto message = trenvik::read_message(request.payload);
    if (!message)
        return malformed(std::move(message).error());
    if (const auto fault = trenvik::sanitize(*message))
        return malformed(std::string(*fault));
    return *std::move(message);
}

Result<SignPayload> sign(const Message& message, const Request& request)
{
    const auto key = TRY(addresses::ed25519(request.account.public_key));
    // Required signers are the leading account keys. The header's count must not exceed the number
    // of keys, a precondition of first().
    const auto signers = std::span(message.account_keys).first(message.header.required_signatures);
    const auto signer = std::ranges::find(signers, key);
    if (signer == signers.end())
        return refuse(DecodeError::Kind::NothingToSign);
    // The index is the place among the signers: the key at account_keys[1] gets 1, which show
    // prints as signer 2.
    return SolanaMessage{base::copy(request.payload), key, static_cast<std::uint8_t>(signer - signers.begin())};
}

std::string list(base::ByteView indexes)
{
    return fmt::format("[{}]", fmt::join(indexes, ", "));
}

Result<void> show(const Message& message, const Request&, Review& review)
{
    // std::get throws unless review.sign holds the alternative that sign returned.
    const auto& [_, signer, index] = std::get<SolanaMessage>(review.sign);
    // The converter takes a whole transaction, so the message is wrapped in one without
    // signatures.
    const auto payload = quorvant_solana::SolanaQuorvantConverter().to_quorvant_payload(
        {trenvik::Transaction{{}, message}}, {.decode_transfers = true, .signer = base::base58(signer)});
    if (!payload)
        return malformed(payload.error().message());
    auto& rows = review.rows;
    rows.local("Fee Payer", fmt::format("{} ({} account)", base::base58(message.account_keys.front()),
                                        index == 0 ? "this" : "another"));
    rows.local("Signing As", fmt::format("{} (signer {})", base::base58(signer), index + 1));
    review.title = payload->payload.title;
    rows.add(payload->payload.fields);
    // The message names accounts in a table by index alone, so their addresses can't be shown.
    // They become gaps rather than ordinary rows.
    for (const auto& [table, writable, readonly] : message.address_table_lookups)
        rows.gap("Address Lookup Table", fmt::format("{} writable {} readonly {} (unresolved: accounts not shown)",
                                                     base::base58(table), list(writable), list(readonly)));
    return {};
}

constexpr Entry<Message> message{
    .chain = ChainKind::Solana,
    .accounts = {"solana", "ed25519"},
    .read = read,
    .write = trenvik::write,
    .not_canonical = "message is not a canonical encoding",
    .sign = sign,
    .show = show,
};

} // namespace
} // namespace keldo_decode::solana

namespace keldo_decode::review
{

Result<std::uint64_t> ReviewStore::decode_solana_message(const Request& request, std::uint64_t now)
{
    return insert(solana::message, request, now);
}

} // namespace keldo_decode::review
