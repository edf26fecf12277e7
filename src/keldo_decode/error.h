/*
 * Defines the one error that decoding fails with, and short ways to return it. A function that
 * returns a Result hands back either its value or a DecodeError.
 */
#pragma once

#include "base/result.h"

#include <cstdint>
#include <expected>
#include <string>

namespace keldo_decode
{

// Why a request can't be reviewed, and so isn't signed.
struct DecodeError {
    // Indexes the table in message(), so a new kind needs its beginning there at the same place.
    enum class Kind : std::uint8_t {
        TooLarge,
        Malformed,
        UnsupportedAccount,
        NothingToSign,
        BadDerivation,
        BadChange,
        Unsupported,
        Multisig,
        WrongNetwork,
        ForeignSpend,
        BadRecipient,
    };

    Kind kind;
    std::string text = {}; // nothing for TooLarge and NothingToSign

    std::string message() const;
    bool operator==(const DecodeError&) const = default;
};

template<class T>
using Result = std::expected<T, DecodeError>;

// Gives a std::unexpected, which converts to a Result of whatever T, so functions with different
// return types can share it.
inline std::unexpected<DecodeError> refuse(DecodeError::Kind kind, std::string text = {})
{
    return std::unexpected(DecodeError{kind, std::move(text)});
}

inline std::unexpected<DecodeError> malformed(std::string text)
{
    return refuse(DecodeError::Kind::Malformed, std::move(text));
}

inline std::unexpected<DecodeError> unsupported(std::string text)
{
    return refuse(DecodeError::Kind::Unsupported, std::move(text));
}

inline std::unexpected<DecodeError> unsupported_account(std::string text)
{
    return refuse(DecodeError::Kind::UnsupportedAccount, std::move(text));
}

} // namespace keldo_decode
