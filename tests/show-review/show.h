#pragma once

#include "keldo_decode/review.h"

#include <expected>
#include <string>
#include <string_view>

namespace test
{

// The whole review of a request, or why there is none. The request is a JSON object with the members that a browser
// prepares a signature with: "chain", "kind", "payloadHex", "publicKeyHex", "path", and where needed "chainId" and
// "nearAccountId".
std::expected<std::string, std::string> show_review(std::string_view request);

std::string show(const keldo_decode::review::Review& review);

} // namespace test
