#pragma once

#include "base/bytes.h"

#include <optional>
#include <string>
#include <string_view>

namespace base
{

// Appends the bytes to the text, in the standard alphabet and padded.
std::string base64(ByteView bytes, std::string text = {});

// Reads the standard alphabet with any number of '=' behind it, or with none. Bits left over in a short last group are
// ignored; every other character, white space too, refuses the text.
std::optional<Bytes> unbase64(std::string_view text);

// Reads nothing but what `base64` writes: missing padding and left-over bits refuse the text, too.
std::optional<Bytes> unbase64_strict(std::string_view text);

// The alphabet for URLs, without padding. `unbase64url` also reads the standard alphabet, and padding.
std::string base64url(ByteView bytes);
std::optional<Bytes> unbase64url(std::string_view text);

} // namespace base
