#pragma once

#include "quorvant/errors.h"
#include "quorvant_intents/message.h"
#include "quorvant_near/primitives.h"

#include <expected>
#include <optional>
#include <string_view>
#include <variant>

namespace quorvant_near
{

struct NearParseOptions {
    bool allow_signed_transactions = false; // for developers: the signature is dropped
};

// What a NEAR wallet is asked to sign: a transaction, or a message for the verifier, by itself or within a NEP-413
// message.
struct NearTransaction {
    std::variant<primitives::Transaction, quorvant_intents::DefusePayload, quorvant_intents::Nep413Payload> content;

    static std::expected<NearTransaction, quorvant::TransactionParseError> from_string(std::string_view text);
    static std::expected<NearTransaction, quorvant::TransactionParseError>
    from_string_with_options(std::string_view text, std::optional<NearParseOptions> options);
};

} // namespace quorvant_near
