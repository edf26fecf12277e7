/*
 * Turns the text of a request into either an off-chain message or a transaction. Text that opens
 * with a brace is read as a JSON envelope; anything else is decoded to bytes and then parsed as a
 * transaction. The first failure ends the work and is returned with a kind, which tells an
 * unsupported version from input that can't be decoded.
 */
#include "quorvant_solana/transaction.h"

#include "base/json.h"
#include "base/result.h"
#include "base/text.h"
#include "quorvant/encodings.h"

#include <optional>
#include <utility>

#include <fmt/format.h>
#include <nlohmann/json.hpp>

namespace quorvant_solana
{
namespace
{

using quorvant::TransactionParseError;
using Kind = TransactionParseError::Kind;

template<class T>
using Result = std::expected<T, TransactionParseError>;

std::unexpected<TransactionParseError> refuse(Kind kind, std::string text)
{
    return std::unexpected(TransactionParseError{kind, std::move(text)});
}

std::expected<OffChainMessage, std::string> read_envelope(std::string_view text)
{
    const auto envelope = base::json::parse(text, base::json::Numbers::Any, base::json::Repeats::RefusedKey);
    if (!envelope) {
        // Only the start of the parser's message is swapped, so "duplicate key" becomes "duplicate
        // field" and the details after it stay.
        constexpr std::string_view repeated = "duplicate key";
        return std::unexpected(envelope.error().starts_with(repeated)
                                   ? "duplicate field" + envelope.error().substr(repeated.size())
                                   : envelope.error());
    }
    const auto fault = [&](std::string reason, std::vector<std::size_t> path = {}) {
        return std::unexpected(reason + base::json::place(text, path));
    };
    std::optional<std::string> message;
    std::optional<std::string> signer;
    std::size_t position = 0;
    // Just two fields are allowed, and any other is refused. The position counts the fields
    // already accepted, so in a fault it is the index of the one at hand.
    for (const auto& [key, value] : envelope->items()) {
        auto* const member = key == "message" ? &message : key == "signerAddress" ? &signer : nullptr;
        if (member == nullptr)
            return fault("unexpected field " + base::quote(key), {position});
        if (!value.is_string())
            return fault(fmt::format("invalid type: {}, expected a string", value.type_name()), {position});
        *member = value.get<std::string>();
        ++position;
    }
    if (!message)
        return fault("envelope has no message field");
    if (!signer)
        return fault("envelope has no signerAddress field");
    if (!trenvik::parse_address(*signer))
        return fault("signerAddress is not a Solana address");
    return OffChainMessage{*std::move(message), *std::move(signer)};
}

Result<base::Bytes> read_bytes(std::string_view text)
{
    auto bytes = quorvant::encodings::decode(text);
    if (!bytes)
        return refuse(Kind::DecodeError, std::move(bytes).error());
    return *std::move(bytes);
}

// Whether the message behind the signatures announces the version that no program here reads yet.
bool holds_v1_message(base::ByteView bytes)
{
    base::Cursor input(bytes);
    // The signatures have to be read first, since that moves the cursor to the message. The test
    // for the end comes before front(), which needs at least one byte.
    return trenvik::read_signatures(input) && !input.done() && input.rest().front() == 0x81;
}

Result<trenvik::Transaction> read_transaction(base::ByteView bytes)
{
    auto transaction = trenvik::read_transaction(bytes, trenvik::Trailing::Ignored);
    if (transaction)
        return *std::move(transaction);
    const auto& error = transaction.error();
    // The version checks run only after parsing has failed, so they choose the reason and can't
    // reject a transaction that was read.
    if (holds_v1_message(bytes))
        return refuse(Kind::UnsupportedVersion, "Solana message format v1 (SIMD-0385) is not supported");
    // A first byte of 0x81 is only a hint, so the decode error stays in the text: a signature
    // count of 129 is written 0x81 0x01 and starts the same way.
    if (!bytes.empty() && bytes.front() == 0x81)
        return refuse(Kind::UnsupportedVersion,
                      fmt::format("Solana transaction format v1 (SIMD-0385) is not supported (leading byte 0x81 "
                                  "matches the v1 version marker; decode error: {})",
                                  error));
    return refuse(Kind::DecodeError, error);
}

} // namespace

Result<SolanaTransactionWrapper> SolanaTransactionWrapper::from_string(std::string_view text)
{
    const auto trimmed = base::trim(text);
    // After this brace there is no way back: a broken envelope is an error and isn't tried as an
    // encoded transaction.
    if (trimmed.starts_with('{')) {
        auto envelope = read_envelope(trimmed);
        if (!envelope)
            return refuse(Kind::DecodeError, "input is JSON but not a Solana message envelope: " + envelope.error());
        return SolanaTransactionWrapper{*std::move(envelope)};
    }
    return SolanaTransactionWrapper{TRY(read_transaction(TRY(read_bytes(text))))};
}

} // namespace quorvant_solana
