#pragma once

#include "base/bytes.h"
#include "quorvant_intents/account.h"

#include <cstdint>
#include <expected>
#include <string>
#include <string_view>

namespace quorvant_intents
{

enum class Curve : std::uint8_t { Ed25519, Secp256k1, P256 };

// A key as NEAR writes it: the name of its kind, a colon, and base58.
std::string key_text(std::string_view kind, base::ByteView key);

struct PublicKey {
    Curve curve = Curve::Ed25519;
    base::Bytes bytes = {}; // 32; of the other curves x and y

    // A text without a curve's name is a key of the usual one.
    static std::expected<PublicKey, std::string> parse(std::string_view text, Curve usual = Curve::Ed25519);

    std::string text() const;

    // The account whose name is made of this key.
    AccountId account() const;

    bool operator==(const PublicKey&) const = default;
};

struct Signature {
    Curve curve = Curve::Ed25519;
    base::Bytes bytes = {}; // 64; of secp256k1 with the recovery id behind them

    static std::expected<Signature, std::string> parse(std::string_view text, Curve usual = Curve::Ed25519);
};

} // namespace quorvant_intents
