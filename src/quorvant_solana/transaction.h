#pragma once

#include "quorvant/errors.h"
#include "trenvik/message.h"

#include <expected>
#include <string>
#include <string_view>
#include <variant>

namespace quorvant_solana
{

// A text that a wallet signs outside of any transaction.
struct OffChainMessage {
    std::string message;
    std::string signer_address; // base58
    bool operator==(const OffChainMessage&) const = default;
};

// What a caller asks to have shown: a transaction in hex or base64, or the JSON envelope of a message.
struct SolanaTransactionWrapper {
    std::variant<trenvik::Transaction, OffChainMessage> content;

    // Bytes behind a whole transaction are ignored.
    static std::expected<SolanaTransactionWrapper, quorvant::TransactionParseError> from_string(std::string_view text);
};

} // namespace quorvant_solana
