#pragma once

#include "base/result.h"

#include <cstdint>
#include <expected>
#include <string>
#include <utility>

namespace quorvant::errors
{

// Why a text can't be read as a chain's transaction.
struct TransactionParseError {
    enum class Kind : std::uint8_t { InvalidFormat, DecodeError, UnsupportedVersion, UnsupportedEncoding };

    Kind kind;
    std::string text;

    std::string message() const;
    bool operator==(const TransactionParseError&) const = default;
};

// Why a transaction can't be shown, or a field can't be built.
struct QuorvantError {
    enum class Kind : std::uint8_t {
        ParseError,
        DecodeError,
        MissingData,
        ConversionError,
        MissingField,
        InvalidNumberField,
        EmptyField,
        ValidationError,
        InvariantViolation,
        SerializationError,
    };

    QuorvantError(Kind kind_of_error, std::string detail = {}) : kind(kind_of_error), text(std::move(detail)) {}
    QuorvantError(const TransactionParseError& error) : kind(Kind::ParseError), text(error.message()) {}

    Kind kind;
    std::string text; // for ParseError, the message of the TransactionParseError

    std::string message() const;
    bool operator==(const QuorvantError&) const = default;
};

} // namespace quorvant::errors

namespace quorvant
{

using errors::QuorvantError;
using errors::TransactionParseError;

template<class T>
using Result = std::expected<T, QuorvantError>;

inline std::unexpected<QuorvantError> refuse(QuorvantError::Kind kind, std::string text = {})
{
    return std::unexpected(QuorvantError(kind, std::move(text)));
}

} // namespace quorvant
