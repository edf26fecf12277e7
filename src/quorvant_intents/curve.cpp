/*
 * Reads keys and signatures from base58 text, and turns keys back into text or into the account
 * named after them. Both `parse` methods go through `parse_bytes`, which settles the curve first,
 * because the table of curves then gives the length that the bytes must have. What `parse` returns
 * therefore fits its curve, while a struct that is filled directly isn't checked.
 */
#include "quorvant_intents/curve.h"

#include "base/base58.h"
#include "base/hash.h"
#include "base/hex.h"
#include "base/result.h"
#include "base/text.h"

#include <algorithm>
#include <iterator>

#include <fmt/format.h>

namespace quorvant_intents
{
namespace
{

struct Sizes {
    std::string_view name;
    std::size_t key;
    std::size_t signature;
};

// In the order of `Curve`.
constexpr Sizes curves[] = {{"ed25519", 32, 64}, {"secp256k1", 64, 65}, {"p256", 64, 64}};

constexpr const Sizes& sizes(Curve curve)
{
    return curves[static_cast<std::size_t>(curve)];
}

struct Parsed {
    Curve curve;
    base::Bytes bytes;
};

// `wanted` picks the column of the table, key or signature; `usual` counts only when the text has
// no colon.
std::expected<Parsed, std::string> parse_bytes(std::string_view text, Curve usual, std::size_t Sizes::* wanted)
{
    auto curve = usual;
    if (const auto colon = text.find(':'); colon != text.npos) {
        // Names must match exactly, and a colon with nothing before it is an unknown curve, not
        // the usual one.
        const auto* const found = std::ranges::find(curves, text.substr(0, colon), &Sizes::name);
        if (found == std::end(curves))
            return std::unexpected("unknown curve " + base::quote(text.substr(0, std::min<std::size_t>(colon, 32))));
        curve = static_cast<Curve>(found - curves);
        text.remove_prefix(colon + 1);
    }
    const auto size = sizes(curve).*wanted;
    // A byte is 1.366 digits of base58. Decoding a longer text would be work without end.
    const auto longest = size * 1366 / 1000 + 1;
    // The limit comes to 44 digits for 32 bytes, 88 for 64 and 89 for 65.
    auto bytes = text.size() <= longest ? base::unbase58(text) : std::nullopt;
    // A text within the limit can still decode to another number of bytes.
    if (!bytes || bytes->size() != size)
        return std::unexpected(fmt::format("expected {} bytes of {} in base58", size, sizes(curve).name));
    return Parsed{curve, *std::move(bytes)};
}

} // namespace

std::string key_text(std::string_view kind, base::ByteView key)
{
    return fmt::format("{}:{}", kind, base::base58(key));
}

std::expected<PublicKey, std::string> PublicKey::parse(std::string_view text, Curve usual)
{
    auto parsed = TRY(parse_bytes(text, usual, &Sizes::key));
    return PublicKey{parsed.curve, std::move(parsed.bytes)};
}

std::string PublicKey::text() const
{
    return key_text(sizes(curve).name, bytes);
}

AccountId PublicKey::account() const
{
    if (curve == Curve::Ed25519)
        return {base::hex(bytes)};
    const auto hash = base::keccak256({base::bytes_of(curve == Curve::P256 ? "p256" : ""), bytes});
    // Keeps the last 20 of the hash's 32 bytes, which become 40 digits behind the prefix.
    return {base::prefixed_hex(base::ByteView(hash).last(20))};
}

std::expected<Signature, std::string> Signature::parse(std::string_view text, Curve usual)
{
    auto parsed = TRY(parse_bytes(text, usual, &Sizes::signature));
    return Signature{parsed.curve, std::move(parsed.bytes)};
}

} // namespace quorvant_intents
