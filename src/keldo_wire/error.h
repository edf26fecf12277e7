#pragma once

#include "base/result.h"

#include <cstdint>
#include <expected>
#include <string>
#include <string_view>

namespace keldo_wire::error
{

enum class Kind : std::uint8_t {
    Malformed,
    UnsupportedVersion,
    UnexpectedMessage,
    NoCommonSuite,
    Downgrade,
    SuiteNotPinned,
    PeerMismatch,
    PairingModeMismatch,
    SasCommitment,
    Confirm,
    Kem,
    Rng,
    SessionClosed,
    CounterExhausted,
    OutOfSequence,
    Decrypt,
    TooLarge,
    PairingSecretUsed,
    SasMismatch,
    SasNotShown,
    PeerClosed,
    Truncated,
    RateLimited,
    RequestIdMismatch,
    Ur,
    Cbor,
};

// What went wrong in the wire protocol. Details are constant texts of this program, never the phone's, so an error owns
// no memory and may be shown as it is.
struct Error {
    Kind kind;
    std::string_view detail = {};
    std::uint64_t expected = 0; // the version byte of UnsupportedVersion, or the frame counter that was due
    std::uint64_t got = 0;

    std::string message() const;
    std::string debug() const;
    bool operator==(const Error&) const = default;
};

} // namespace keldo_wire::error

namespace keldo_wire
{

using error::Error;
using error::Kind;

template<class T>
using Result = std::expected<T, Error>;

inline std::unexpected<Error> refuse(Kind kind, std::string_view detail = {})
{
    return std::unexpected(Error{kind, detail});
}

inline std::unexpected<Error> refuse_version(std::uint8_t version)
{
    return std::unexpected(Error{Kind::UnsupportedVersion, {}, version});
}

} // namespace keldo_wire
