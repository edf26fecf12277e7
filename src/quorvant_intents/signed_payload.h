#pragma once

#include "base/bytes.h"
#include "base/json.h"
#include "quorvant_intents/curve.h"
#include "quorvant_intents/message.h"

#include <cstdint>
#include <expected>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

// What "execute_intents" is called with: messages for the verifier, each signed by the wallet of its owner.
namespace quorvant_intents
{

// How one kind of wallets signs a text.
struct Standard {
    enum class Content : std::uint8_t { Text, Nep413, WebAuthn, TonConnect };
    enum class Hash : std::uint8_t { None, Sha256, Keccak256 };

    std::string_view name;
    Curve curve;
    Hash hash; // of the bytes that are signed
    Content content = Content::Text;

    // What stands in front of a plain text, and whether its length follows in digits.
    std::string_view prefix = {};
    bool is_counted = false;
};

struct WebAuthnAssertion {
    base::Bytes authenticator_data;
    std::string client_data_json;
};

struct TonConnectData {
    std::string address;
    std::string domain;
    std::int64_t timestamp = 0; // in seconds
    bool is_text = true;        // else it is base64, in which no intents can stand
};

struct SignedPayload {
    const Standard* standard = nullptr;
    std::string text;                         // in which the intents stand
    std::optional<PublicKey> public_key = {}; // none for secp256k1, where the signature yields it
    Signature signature = {};
    std::variant<std::monostate, Nep413Payload, WebAuthnAssertion, TonConnectData> more = {};
};

namespace args
{

struct ExecuteIntentsArgs {
    std::vector<SignedPayload> signed_payloads;
    static const base::json::Record record;
};

std::expected<ExecuteIntentsArgs, std::string> decode_args(base::ByteView json);

} // namespace args
} // namespace quorvant_intents
