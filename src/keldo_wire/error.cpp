/*
 * Renders an error as a sentence for people and as a compact form that names its kind. Both start
 * from one table indexed by the numeric value of Kind; the two kinds that carry numbers take them
 * from the error's fields, and the rest use at most the detail text.
 */
#include "keldo_wire/error.h"

#include <array>

#include <fmt/format.h>

namespace keldo_wire::error
{
namespace
{

struct Row {
    std::string_view name;
    std::string_view message; // followed by the detail, for the kinds that have one
    bool has_detail = false;
};

// In the order of Kind.
constexpr std::array<Row, 26> rows = {{
    {"Malformed", "malformed: ", true},
    {"UnsupportedVersion", "unsupported protocol version "},
    {"UnexpectedMessage", "unexpected message type"},
    {"NoCommonSuite", "no common suite"},
    {"Downgrade", "suite negotiation downgraded"},
    {"SuiteNotPinned", "suite differs from the pairing record"},
    {"PeerMismatch", "peer identity does not match the pin"},
    {"PairingModeMismatch", "pairing flag does not match the pin"},
    {"SasCommitment", "SAS nonce does not match its commitment"},
    {"Confirm", "key confirmation failed"},
    {"Kem", "invalid KEM key or ciphertext"},
    {"Rng", "randomness unavailable"},
    {"SessionClosed", "session closed"},
    {"CounterExhausted", "frame counter limit reached"},
    {"OutOfSequence", "frame out of sequence: expected "},
    {"Decrypt", "frame authentication failed"},
    {"TooLarge", "size limit exceeded: ", true},
    {"PairingSecretUsed", "pairing secret already used"},
    {"SasMismatch", "SAS words do not match"},
    {"SasNotShown", "Keldo shows no SAS words"},
    {"PeerClosed", "peer closed the session"},
    {"Truncated", "session ended without an authenticated close"},
    {"RateLimited", "handshake rate limit reached"},
    {"RequestIdMismatch", "reply request id does not match the request"},
    {"Ur", "UR: ", true},
    {"Cbor", "CBOR: ", true},
}};

const Row& row(Kind kind)
{
    // There is no bounds check: a kind added to the enumeration needs its row at the same
    // position, and the array its new size.
    return rows[static_cast<std::size_t>(kind)];
}

} // namespace

std::string Error::message() const
{
    const auto text = row(kind).message;
    if (kind == Kind::UnsupportedVersion)
        return fmt::format("{}{}", text, expected);
    if (kind == Kind::OutOfSequence)
        return fmt::format("{}{}, got {}", text, expected, got);
    // Appends the detail whatever has_detail says; it is empty unless the error was given one.
    // TooLarge with the detail "envelope" gives "size limit exceeded: envelope".
    return fmt::format("{}{}", text, detail);
}

std::string Error::debug() const
{
    const auto& [name, text, has_detail] = row(kind);
    if (kind == Kind::UnsupportedVersion)
        return fmt::format("{}({})", name, expected);
    if (kind == Kind::OutOfSequence)
        return fmt::format("{} {{ expected: {}, got: {} }}", name, expected, got);
    // Here has_detail decides, so a kind that has a detail shows the quotes even when it is empty,
    // as in Cbor("").
    return has_detail ? fmt::format("{}(\"{}\")", name, detail) : std::string(name);
}

} // namespace keldo_wire::error
