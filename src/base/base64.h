#pragma once

#include "base/bytes.h"

#include <optional>
#include <string>
#include <string_view>

namespace base
{

// The standard alphabet, padded; behind a text, if there is one.
std::string base64(ByteView bytes, std::string text = {});

// Reads the standard alphabet with any number of '=' behind it, none included. Bits left over in a short last group are
// ignored; every other character, white space too, refuses the text.
std::optional<Bytes> unbase64(std::string_view text);

// Reads nothing but what `base64` writes: missing padding and left-over bits refuse the text, too.
std::optional<Bytes> unbase64_strict(std::string_view text);

// The alphabet for addresses on the web, without padding. It is read in the other alphabet, too.
std::string base64url(ByteView bytes);
std::optional<Bytes> unbase64url(std::string_view text);

} // namespace base
