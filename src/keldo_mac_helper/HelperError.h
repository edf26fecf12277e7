#pragma once

#include "base/result.h"

#include <expected>
#include <functional>
#include <optional>
#include <string>
#include <string_view>

namespace keldo_mac_helper
{

// The one error of the helper: a text that its user can read.
struct HelperError {
    std::string message;
};

template<class T>
using Result = std::expected<T, HelperError>;

inline std::unexpected<HelperError> failure(std::string message)
{
    return std::unexpected(HelperError{std::move(message)});
}

// The text with which the system explains an error number.
std::string systemText(int errorNumber);

// Writes one line to standard error, at once. Everything that isn't payload goes this way.
void diagnostic(std::string_view text);

// Ends the process with a message on standard error, or without one. The way out of every running mode.
using Finish = std::function<void(std::optional<std::string> message, int status)>;

} // namespace keldo_mac_helper
