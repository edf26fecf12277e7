/*
 * Words an error by setting its text between the two halves of a phrase, which the error's kind
 * picks from a table by its number.
 */
#include "quorvant/errors.h"

#include <string_view>

namespace quorvant::errors
{
namespace
{

struct Phrase {
    std::string_view before, after;
};

// Rows follow the order of `TransactionParseError::Kind`: `UnsupportedVersion` is 2 and takes the
// third row. A kind added or moved there needs the same change here, or messages get the wrong
// phrase.
constexpr Phrase parse_phrases[] = {
    {"Invalid transaction format: ", ""},
    {"Decode error: ", ""},
    {"Unsupported transaction version: ", ""},
    {"Unsupported encoding format: ", ""},
};

// Rows follow `QuorvantError::Kind` in the same way.
constexpr Phrase phrases[] = {
    {"Failed to parse transaction: ", ""},
    {"Failed to decode instruction: ", ""},
    {"Missing required data: ", ""},
    {"Conversion failed: ", ""},
    {"Missing required field '", "'"},
    {"Invalid number field: '", "' contains non-numeric characters or is empty."},
    {"Empty field provided", ""},
    {"Validation failed: ", ""},
    {"Invariant violation: ", ""},
    {"Serialization failed: ", ""},
};

std::string around(const Phrase& phrase, std::string_view text)
{
    return std::string(phrase.before).append(text).append(phrase.after);
}

} // namespace

std::string TransactionParseError::message() const
{
    return around(parse_phrases[static_cast<std::size_t>(kind)], text);
}

std::string QuorvantError::message() const
{
    return around(phrases[static_cast<std::size_t>(kind)], text);
}

} // namespace quorvant::errors
