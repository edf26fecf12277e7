#pragma once

#include "base/bytes.h"
#include "base/json.h"
#include "quorvant_intents/account.h"
#include "quorvant_intents/intent.h"
#include "quorvant_intents/timestamp.h"

#include <array>
#include <expected>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// The messages that people sign for the verifier.
namespace quorvant_intents
{

struct Nonce {
    base::ByteArray<32> bytes{};
};

// What an account asks for. The verifier and the nonce are named beside it: in a `DefusePayload`, or in the envelope of
// a NEP-413 message.
struct IntentsContent {
    AccountId signer_id;
    Timestamp deadline;
    std::vector<Intent> intents = {};
    static const base::json::Record record;
};

struct DefusePayload {
    IntentsContent content;
    AccountId verifying_contract;
    Nonce nonce;
    static const base::json::Record record;

    // In messages that others have signed, the last value of a repeated key should count, as it does for the verifier.
    static std::expected<DefusePayload, std::string>
    parse(std::string_view json, base::json::Repeats repeats = base::json::Repeats::RefusedField);
};

// The message that NEAR's wallets sign off the chain. Its text may ask for intents.
struct Nep413Payload {
    std::string message;
    Nonce nonce;
    std::string recipient;
    std::optional<std::string> callback_url = {};
    static const base::json::Record record;

    static std::expected<Nep413Payload, std::string> parse(std::string_view json);

    // The intents in the text, for which the recipient is the verifier.
    std::expected<DefusePayload, std::string>
    intents(base::json::Repeats repeats = base::json::Repeats::RefusedField) const;

    // The bytes whose SHA-256 is signed.
    base::Bytes signed_bytes() const;
};

// The JSON keys that each kind of message may have.
inline constexpr std::array<std::string_view, 5> defuse_payload_keys{"signer_id", "verifying_contract", "deadline",
                                                                     "nonce", "intents"};
inline constexpr std::array<std::string_view, 3> intents_content_keys{"signer_id", "deadline", "intents"};
inline constexpr std::array<std::string_view, 4> nep413_keys{"message", "nonce", "recipient", "callbackUrl"};

} // namespace quorvant_intents
