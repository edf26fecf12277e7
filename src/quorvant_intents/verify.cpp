/*
 * Rebuilds the exact bytes that a wallet signed, hashes them as the standard asks, and checks the
 * signature over them. `check` picks the `signed_bytes` overload by the extra data that came with
 * the payload, then either verifies against the named key or recovers the key from the signature.
 * `extract` reads the intents on its own, so a message can be shown even when its signature fails.
 * `verify_and_extract` brings both results together and adds a remark on undeclared keys.
 */
#include "quorvant_intents/verify.h"

#include "base/base64.h"
#include "base/hash.h"
#include "base/hex.h"
#include "base/json.h"
#include "base/p256.h"
#include "base/result.h"
#include "base/secp256k1.h"
#include "quorvant_intents/strict.h"

#include <charconv>
#include <optional>

#include <fmt/format.h>
#include <nlohmann/json.hpp>
#include <sodium.h>

namespace quorvant_intents::verify
{
namespace
{

using base::Bytes;
using base::ByteView;

// What was signed, or nothing when no wallet would have signed it.
using Signed = std::optional<Bytes>;

// The pieces follow each other in the order of the arguments with nothing between them, so a
// caller that needs lengths or separators has to pass them as pieces.
template<class... Pieces>
Bytes join(const Pieces&... pieces)
{
    Bytes out;
    (base::append(out, pieces), ...);
    return out;
}

Signed signed_bytes(const SignedPayload& payload, std::monostate)
{
    const auto& standard = *payload.standard;
    // The length is counted in bytes, not characters, and written in decimal digits: a text of 12
    // bytes puts "12" between prefix and text.
    const auto length = standard.is_counted ? std::to_string(payload.text.size()) : std::string();
    return join(base::bytes_of(standard.prefix), base::bytes_of(length), base::bytes_of(payload.text));
}

Signed signed_bytes(const SignedPayload&, const Nep413Payload& message)
{
    return message.signed_bytes();
}

// A passkey signs what the browser says about the text: that it was asked for it, and that a person was there.
Signed signed_bytes(const SignedPayload& payload, const WebAuthnAssertion& assertion)
{
    constexpr std::uint8_t user_present = 1;
    constexpr std::uint8_t backup_eligible = 8;
    constexpr std::uint8_t backed_up = 16;
    const auto& data = assertion.authenticator_data;
    // The authenticator data starts with a hash of 32 bytes, one byte of flags and a counter of 4
    // bytes, 37 in all. The size has to be tested first, because the flags are read at index 32.
    if (data.size() < 37 || (data[32] & user_present) == 0)
        return std::nullopt;
    // A credential can't be backed up without being eligible for it: flags 17 (1 + 16) are turned
    // down, 25 (1 + 8 + 16) pass.
    if ((data[32] & backed_up) != 0 && (data[32] & backup_eligible) == 0)
        return std::nullopt;

    const auto client = base::json::parse(assertion.client_data_json, base::json::Numbers::Any);
    // Dereferences `client`, so it may be called only after the tests for a parsed object, which
    // the condition below puts first.
    const auto says = [&](std::string_view key, std::string_view text) {
        const auto found = client->find(key);
        return found != client->end() && *found == text;
    };
    // The challenge ties the assertion to this text: it must be the hash of the text in base64url.
    // Without that comparison, an assertion made for another text would pass.
    if (!client || !client->is_object() || !says("type", "webauthn.get") ||
        !says("challenge", base::base64url(base::sha256(base::bytes_of(payload.text)))) ||
        !client->contains("origin") || !client->at("origin").is_string())
        return std::nullopt;
    // The client data is hashed as it was received. Writing the parsed JSON out again could change
    // spaces or the order of keys, and with them the hash.
    return join(data, base::sha256(base::bytes_of(assertion.client_data_json)));
}

struct TonAddress {
    std::uint32_t workchain;
    base::ByteArray<32> account;
};

// CRC-16 with the polynomial 0x1021, a start value of 0 and the highest bit first. For the single
// byte 0x01, the value starts as 0x0100, reaches 0x8000 after seven shifts, and the eighth pushes
// that bit out and leaves 0x1021.
std::uint16_t crc16(ByteView bytes)
{
    std::uint16_t crc = 0;
    for (const auto byte : bytes) {
        crc = static_cast<std::uint16_t>(crc ^ (byte << 8));
        for (int i = 0; i < 8; ++i)
            crc = static_cast<std::uint16_t>((crc << 1) ^ ((crc & 0x8000) != 0 ? 0x1021 : 0));
    }
    return crc;
}

// "0:" and 64 digits, or 36 bytes in base64: flags, the workchain, the account and a checksum.
std::optional<TonAddress> parse_ton_address(std::string_view text)
{
    if (const auto colon = text.find(':'); colon != text.npos) {
        std::int32_t workchain = 0;
        const auto* const end = text.data() + colon;
        const auto account = base::unhex(text.substr(colon + 1));
        // Both the end and the error code are compared, so the number must fill everything before
        // the colon: "0" and "-1" pass, "0x" and an empty text don't.
        if (std::from_chars(text.data(), end, workchain) != std::from_chars_result{end, std::errc{}} || !account ||
            account->size() != 32)
            return std::nullopt;
        return TonAddress{static_cast<std::uint32_t>(workchain), base::to_array<32>(*account)};
    }
    // 36 bytes make 48 digits in base64 without padding. The URL alphabet is tried first, then the
    // standard one, since an address may be written in either.
    auto bytes = text.size() == 48 ? base::unbase64url(text) : std::nullopt;
    if (!bytes)
        bytes = base::unbase64(text);
    // The checksum is in the last two bytes and covers the 34 before them. The size is tested
    // first, so that the slices stay within the bytes.
    if (!bytes || bytes->size() != 36 ||
        crc16(ByteView(*bytes).first(34)) != base::read_big_endian<std::uint16_t>(ByteView(*bytes).last(2)))
        return std::nullopt;
    // The workchain is one signed byte here and has to be extended with its sign: 0xff becomes -1
    // and then 0xffffffff, the same as "-1:" gives in the other form.
    return TonAddress{static_cast<std::uint32_t>(static_cast<std::int8_t>((*bytes)[1])),
                      base::to_array<32>(ByteView(*bytes).subspan(2, 32))};
}

Signed signed_bytes(const SignedPayload& payload, const TonConnectData& data)
{
    const auto address = parse_ton_address(data.address);
    const auto content = data.is_text ? join(base::bytes_of(payload.text)) : base::unbase64(payload.text);
    // A negative time would turn into a huge number in the unsigned cast below, so it is refused
    // before.
    if (!address || !content || data.timestamp < 0)
        return std::nullopt;
    const auto length = [](const auto& part) { return base::big_endian(static_cast<std::uint32_t>(part.size())); };
    // The domain and the content vary in size, so each has its length as 32 bits before it. This
    // keeps bytes from moving from one to the other while the whole stays the same.
    return join(base::ByteArray<2>{0xff, 0xff}, base::bytes_of("ton-connect/sign-data/"),
                base::big_endian(address->workchain), address->account, length(data.domain),
                base::bytes_of(data.domain), base::big_endian(static_cast<std::uint64_t>(data.timestamp)),
                base::bytes_of(data.is_text ? "txt" : "bin"), length(*content), *content);
}

Bytes hashed(Standard::Hash hash, Bytes bytes)
{
    switch (hash) {
    case Standard::Hash::None:
        return bytes;
    case Standard::Hash::Sha256:
        return base::copy(base::sha256(bytes));
    case Standard::Hash::Keccak256:
        return base::copy(base::keccak256(bytes));
    }
    return {};
}

bool is_signed(const PublicKey& key, ByteView message, const Signature& signature)
{
    // Signatures of secp256k1 go through `recover`, so a payload that names such a key fails here.
    if (key.curve != signature.curve || key.curve == Curve::Secp256k1)
        return false;
    // The stored key lacks the leading byte 4 that marks an uncompressed point, so it is put back.
    // The message is hashed with SHA-256 here, on top of any hash that the standard asked for.
    if (key.curve == Curve::P256)
        return base::p256::verify(base::to_array<64>(signature.bytes), base::sha256(message),
                                  join(base::ByteArray<1>{4}, key.bytes));
    // Any curve left is checked as Ed25519; libsodium returns 0 for a good signature.
    return crypto_sign_verify_detached(signature.bytes.data(), message.data(), message.size(), key.bytes.data()) == 0;
}

// Signatures of secp256k1 name no key, but yield it.
SignatureCheck recover(ByteView digest, ByteView signature)
{
    // The recovery id is the last byte, behind the 64 of the signature. The signature must not be
    // empty.
    const int recovery_id = signature.back();
    if (recovery_id > 3)
        return Malformed{
            fmt::format("malformed signature encoding: recovery id {}, expected 0-3{}", recovery_id,
                        recovery_id == 27 || recovery_id == 28 ? " (Ethereum v=27/28 must be normalized)" : "")};
    const base::secp256k1::RecoverableSignature parts{base::to_array<64>(signature), recovery_id};
    // For every signature there is a second one with the other s that is just as valid. Only the
    // lower one is accepted, so a message can't have two signatures from one signing.
    const auto key = base::secp256k1::is_low_s(parts.signature)
                         ? base::secp256k1::recover(parts, base::to_array<32>(digest))
                         : std::nullopt;
    if (!key)
        return Failed{};
    // The first byte of the recovered key is dropped.
    return Verified{{Curve::Secp256k1, base::copy(ByteView(*key).subspan(1))}};
}

SignatureCheck check(const SignedPayload& payload)
{
    // A payload that no wallet would have signed counts as `Failed`, not as `Malformed`, which is
    // kept for a bad recovery id.
    auto bytes = std::visit([&](const auto& more) { return signed_bytes(payload, more); }, payload.more);
    if (!bytes)
        return Failed{};
    const auto message = hashed(payload.standard->hash, *std::move(bytes));
    if (!payload.public_key)
        return recover(message, payload.signature.bytes);
    if (!is_signed(*payload.public_key, message, payload.signature))
        return Failed{};
    return Verified{*payload.public_key};
}

} // namespace

std::expected<DefusePayload, std::string> extract(const SignedPayload& payload)
{
    // The intents of NEP-413 are inside its own message, so the text of the payload isn't parsed
    // as a `DefusePayload`.
    if (const auto* nep413 = std::get_if<Nep413Payload>(&payload.more))
        return nep413->intents(base::json::Repeats::Replace);
    const auto* ton = std::get_if<TonConnectData>(&payload.more);
    if (ton != nullptr && !ton->is_text)
        return std::unexpected("only text payload supported");
    auto message = TRY(DefusePayload::parse(payload.text, base::json::Repeats::Replace));
    // With a time of signing of 1000, a deadline of 999 is refused and one of 1000 passes.
    if (ton != nullptr && message.content.deadline.seconds < ton->timestamp)
        return std::unexpected("the deadline lies before the time of signing");
    return message;
}

Extracted verify_and_extract(const SignedPayload& payload)
{
    Extracted out{check(payload), extract(payload)};
    const auto keys = payload.standard->content == Standard::Content::Nep413 ? strict::Keys(intents_content_keys)
                                                                             : strict::Keys(defuse_payload_keys);
    // The remark is made only for a message that could be read; otherwise the error in `payload`
    // already says what is wrong.
    if (const auto declared = strict::require_declared_keys(payload.text, keys); out.payload && !declared)
        out.undeclared = declared.error();
    return out;
}

} // namespace quorvant_intents::verify
