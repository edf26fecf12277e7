#pragma once

#include "quorvant_intents/curve.h"
#include "quorvant_intents/message.h"
#include "quorvant_intents/signed_payload.h"

#include <expected>
#include <string>
#include <variant>

namespace quorvant_intents::verify
{

struct Verified {
    PublicKey signer;
};
struct Failed {
};
struct Malformed {
    std::string reason;
};
using SignatureCheck = std::variant<Verified, Failed, Malformed>;

struct Extracted {
    SignatureCheck signature;
    std::expected<DefusePayload, std::string> payload;

    // What to say about keys that the message may not have. The verifier passes over them and runs the intents.
    std::string undeclared = {};
};

// Reads the message without checking the signature.
std::expected<DefusePayload, std::string> extract(const SignedPayload& payload);

// Checks the signature, and reads the message whether it is good or not.
Extracted verify_and_extract(const SignedPayload& payload);

} // namespace quorvant_intents::verify
